// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { createMailPeek } from './mailPeek.ts';

test('whoever writes beside a view goes on there when it closes, and whoever was in it goes back to the mail', () => {
  document.body.innerHTML = '<button></button><section class="tavren-peek" tabindex="-1"></section><input>';
  const [mail, , chat] = document.body.children as unknown as HTMLElement[];
  const peek = createMailPeek();
  // With undefined the focus stays in the section, so closing hands it back to the button; the
  // input lies outside the section, so closing leaves it there and the opener is not used.
  for (const beside of [undefined, chat]) {
    mail!.focus();
    peek.open('digest');
    assert.equal(document.activeElement?.className, 'tavren-peek');
    beside?.focus();
    peek.close();
    assert.equal(document.activeElement, beside ?? mail);
  }
});
