/** What people look at all day: conversations in the real window, from a real server, with the keyboard alone. */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { Application } from '../tools/application.ts';
import type { MailServer } from '../tools/mailServer.ts';
import { designedLetter, filesLetter, invitationLetter, longConversation } from '../tools/letters.ts';
import { SAMPLE_OWNER } from '../tools/sampleMail.ts';
import { sampleAccount, startSampleMailbox } from '../tools/sampleMailbox.ts';
import { LAST_LINE, SLOW_STYLES, slowStylesLetter } from '../tools/slowStyles.ts';

/**
 * One server, one profile and one running application serve the whole file. Letters that a test
 * delivers stay in the mailbox for the tests after it, so each test finds its conversation by a
 * subject of its own. The tests act with keys and then look into the window by evaluating source
 * text there, mostly by waiting for a condition, because mail, frames and pictures arrive in their
 * own time.
 */
let server: MailServer;
let userData: string;
let application: Application;

beforeAll(async () => {
  server = await startSampleMailbox(mkdtempSync(join(tmpdir(), 'conversation-journey-server-')), 20);
  // The letters are on the server before the account is added below, so the first synchronisation
  // already finds them. The thirty messages of the long conversation are counted again in a later
  // test.
  for (const letter of [...longConversation(30), filesLetter(), invitationLetter(), designedLetter()]) {
    await server.deliver(SAMPLE_OWNER.email, letter);
  }
  userData = mkdtempSync(join(tmpdir(), 'conversation-journey-'));
  application = await Application.open({ userData });
  await application.ready();
  // Only source text reaches the window, so the account is written into the call as JSON, which is
  // also a valid JavaScript literal.
  await application.evaluate(`tavren.accounts.add(${JSON.stringify(sampleAccount(server))})`);
  await application.settled();
});
// When the setup stops half way, the application or the server is still undefined, hence the
// question marks. The application quits before its profile is deleted, so that it has no files
// open there.
afterAll(async () => {
  await application?.quit();
  await server?.remove();
  rmSync(userData, { recursive: true, force: true });
});

/**
 * This is source text, not a list: each script that contains it looks up the frames afresh in the
 * window, so a redrawn letter is found again.
 */
const letters = `[...document.querySelectorAll('article iframe')]`;
/**
 * It is enough that one of the open letters holds the text. A frame without a document yields
 * undefined, which counts as not yet. The text goes through JSON so that quotes in it cannot end
 * the script's string.
 */
const untilInLetter = (text: string) =>
  application.until(
    `${letters}.some((frame) => frame.contentDocument?.body.innerText.includes(${JSON.stringify(text)}))`,
  );

test('a designed letter keeps its pictures’ colours in the dark, tells its trackers and lets go of its reader', async () => {
  await application.evaluate(`tavren.setThemePreference('dark')`);
  await application.openConversation('Tidewater Letter, October');
  await untilInLetter('The Marigold sails again');
  await application.untilShown('1 tracker blocked');
  const picture = `${letters}[0].contentDocument.querySelector('img[alt^="The Marigold"]')`;
  // A picture has a natural width of 0 until its data is there, so 1200 shows that the real
  // picture was loaded and not merely given room.
  await application.until(`${picture}?.naturalWidth === 1200`);
  // CSS paints positioned elements above those that are not. A picture that fell back to static
  // would lie under the layer that turns the letter dark and lose its colours.
  assert.equal(await application.evaluate(`getComputedStyle(${picture}).position`), 'relative');
  // The frame must show its page without a scroll bar of its own. Equal widths mean that no
  // upright bar takes room; the heights mean that nothing is cut off. A page 640 high in a frame
  // of 600 fails, for example.
  const isWhole = `(frame, page) => page.clientWidth === frame.clientWidth && page.scrollHeight <= page.clientHeight`;
  await application.until(`(${isWhole})(${letters}[0], ${letters}[0].contentDocument.documentElement)`);

  // Also in the answer: whatever is drawn by itself around a picture keeps it below what turns the letter dark.
  await application.press('r');
  // The quoted letter sits in a shadow root. The walk goes up from its first picture and ends at
  // the top of that root, where parentElement is null. As long as there is no picture the list
  // stays empty and the script returns false, so the wait goes on instead of passing with nothing
  // checked.
  const quoted = await application.until<string[]>(`(() => {
    const islands = [...document.querySelectorAll('[aria-label="Message body"] .letter-island')];
    let element = islands.map(({ shadowRoot }) => shadowRoot?.querySelector('img')).find(Boolean);
    const looks = [];
    while ((element = element?.parentElement)) {
      const { clipPath, opacity, filter } = getComputedStyle(element);
      looks.push([clipPath, opacity, filter].join());
    }
    return looks.length > 0 && looks;
  })()`);
  // Each of these three properties makes a stacking context as soon as it differs from its
  // default, which would hold the picture inside it. The set folds equal ancestors into one entry;
  // a single one at half opacity would add 'none,0.5,none' and fail.
  assert.deepEqual([...new Set(quoted)], ['none,1,none']);
  await application.press('Escape');
  // The answer has to be gone before the next steps, or their keys could still land in it.
  await application.until(`!document.querySelector('[aria-label="Message body"]')`);

  const link = `${letters}[0].contentDocument.querySelector('a')`;
  // The listener sits on a link inside the frame, but the function is made in the outer window, so
  // its globalThis is the outer one. That is where the wait below looks for the mark.
  await application.evaluate(`${link}.addEventListener('click', () => (globalThis.followed = true)), ${link}.focus()`);
  await application.press('Enter');
  await application.until('globalThis.followed');

  await application.evaluate(`document.querySelector('[role=listbox]').focus()`);
  await application.goTo('Show original');
  await application.press('Enter');
  // The button changes its words and must keep the focus. If it were replaced by a new element,
  // the focus would fall back to the page and someone using only the keyboard would lose their
  // place.
  await application.until(`document.activeElement.innerText === 'Dark view'`);
  await application.goTo('Unsubscribe from Ines Carvalho', 'Shift+Tab');
  await application.press('Enter');
  await application.untilShown('Unsubscribe');
  await application.press('Escape');

  await application.goTo('Details');
  await application.press('Enter');
  await application.goTo('View source');
  await application.press('Enter');
  // This header is part of the raw message, so seeing it proves that the source is shown and not
  // the drawn letter. Closing the source must then give the focus back to the button that opened
  // it.
  await application.untilShown('List-Unsubscribe-Post: List-Unsubscribe=One-Click');
  await application.press('Escape');
  await application.until(`document.activeElement.innerText === 'View source'`);
});

test('an invitation shows what it is about', async () => {
  await application.openConversation('Invitation: Launch of the Marigold');
  await application.untilShown('Quay 4');
  await application.untilShown('Ruth Salcedo');
});

test('a program that calls itself a bill is named, and not run', async () => {
  await application.openConversation('Papers for the yard');
  await application.goTo('Download invoice.pdf.exe, 15 B');
  await application.press('Enter');
  // In the pattern, [^]* also matches line breaks, which a dot does not, so the two sentences may
  // stand in different paragraphs of the question.
  assert.match(await application.untilAsked(/invoice/), /will not be opened[^]*Tavren Mail will not launch it/);
  await application.act({ do: 'answerDialog', button: 'Cancel' });
  // Cancelling is not silent: the window has to say afterwards what became of the file.
  await application.untilShown('and was not opened');
});

test('of thirty messages the new words show, what they quote is folded, and any word is found', async () => {
  await application.openConversation('Boat house key');
  await application.untilShown('Not me. That was answer number 29.');
  // Folded messages count too: all thirty must be in the document, whether or not their text is
  // unfolded.
  assert.equal(await application.evaluate(`document.querySelectorAll('[data-message-id]').length`), 30);
  // innerText leaves out what is not displayed, so folded quotations are missing from it;
  // textContent would contain them and the check would fail. The text is also the failure message,
  // to show what was visible.
  const shown = await application.evaluate<string>(`document.querySelector('article').innerText`);
  assert.ok(!shown.includes('somebody wrote'), shown);

  await application.press('Ctrl+F');
  // Without this wait the first letters could be typed before the field has the focus, and be
  // taken as shortcuts of the list.
  await application.until(`document.activeElement.matches('input')`);
  await application.type('number 29');
  // Number 29 is the newest message, so no later one repeats it in a quotation and there is
  // exactly one place to find.
  await application.untilShown('1 of 1');
  await application.press('Escape');
  await application.until(`document.activeElement.matches('[role=listbox]')`);

  await application.goTo('Collapse message from Tom Achterberg');
  await application.press('Enter');
  // The same button now offers the opposite, and still has the focus after folding its message.
  await application.until(`document.activeElement.ariaLabel?.startsWith('Expand message from Tom Achterberg')`);
});

test('a result opens at the message that holds the words, and the list leads to the newest as ever', async () => {
  // Unfolded, and whole.
  const shown = `(() => {
    const pane = document.querySelector('article').getBoundingClientRect();
    const isRead = (message) => {
      const { top, bottom } = message.getBoundingClientRect();
      return top >= pane.top - 1 && bottom <= pane.bottom + 1 && !message.querySelector('.msg-summary');
    };
    return [...document.querySelectorAll('[data-message-id]')].filter(isRead).map(({ innerText }) => innerText).join();
  })()`;
  const untilRead = (words: string) => application.until(`${shown}.includes(${JSON.stringify(words)})`);
  await application.press('/');
  await application.type('"answer number 3"');
  await application.untilShown('Search results');
  // The results have to be at rest, or Enter could meet a list that is still changing.
  await application.settled();
  await application.press('Enter', 'Enter');
  // The full stop belongs to the check: it ends the number, so no longer number beginning with 3
  // would do.
  await untilRead('That was answer number 3.');
  await application.press('Ctrl+K');
  await application.type('number 17');
  await application.settled();
  await application.press('Enter');
  await untilRead('That was answer number 17.');
  await application.press('g', 'i');
  await application.openConversation('Boat house key');
  // Number 17 was the last one read, yet opening from the list must not return to it.
  await untilRead('That was answer number 29.');
});

test('an Arabic row begins with its subject, and a letter that is dark already is not turned round', async () => {
  const subject = 'جدول العبارات الجديد';
  const words = 'هذا هو الجدول الجديد للعبارات في فصل الشتاء مع الرحلات الإضافية في عطلة نهاية الأسبوع '.repeat(3);
  await server.deliver(
    SAMPLE_OWNER.email,
    `From: port@far.example\nSubject: ${subject}\nMIME-Version: 1.0\nContent-Type: text/html; charset=utf-8\n\n` +
      `<div style="background:#101018;color:#eee">${words}</div>`,
  );
  await application.openConversation(subject);
  // Measures the first character of the subject by a range over it alone. Arabic runs from the
  // right, so this character belongs at the right end of the line and is the first to be lost if
  // the line is laid out from the left and cut. In a box from 300 to 700, a right edge of 700
  // passes and 720 fails.
  const [start, left, right] = await application.evaluate<number[]>(`(() => {
    const line = document.querySelector('[role=option][aria-current] .thread-subject');
    const first = document.createRange();
    first.setStart(line.firstChild.firstChild, 0);
    first.setEnd(line.firstChild.firstChild, 1);
    const box = line.getBoundingClientRect();
    return [first.getBoundingClientRect().right, box.left, box.right];
  })()`);
  assert.ok(left! < start! && start! <= right!, `${start} lies outside of ${left} to ${right}`);
  await application.evaluate(`tavren.setThemePreference('dark')`);
  await untilInLetter('الجدول');
  // A letter is darkened through a box generated before its root element; 'none' means that this
  // box does not exist. The letter brings its own dark ground and light text, which turning would
  // make light.
  await application.until(
    `getComputedStyle(${letters}[0].contentDocument.documentElement, '::before').content === 'none'`,
  );
});

test('a long address breaks wherever it stands, and only a layout that is really wider is made smaller', async () => {
  // 29 characters and then 240 more without a blank, 269 in all. The long tail is one single word
  // to the check below.
  const address = `https://shop.example/confirm/${'Zx9aQ7bT2kLm'.repeat(20)}`;
  const words = 'Please confirm your reservation of the morning ferry within twenty-four hours. '.repeat(4);
  const table = (width: number, direction = 'ltr') =>
    `<div dir="${direction}"><table width="${width}"><tr><td style="font-size:14px">${words}<p>${address}</p></td></tr></table></div>`;
  // Each case names the subject, the body and the look expected of it. Long text alone must wrap
  // at full size; only a table with a fixed width may shrink the letter. At 650 shrinking is
  // enough, at 1400 it is not, and the rest has to be scrolled to, from either side.
  const cases: [subject: string, html: string, look: { isSmaller: boolean; scrolls: boolean }][] = [
    ['In a line', `<p>${words}</p><p>${address}</p>`, { isSmaller: false, scrolls: false }],
    ['Without blanks', `<pre>${words}${address}</pre>`, { isSmaller: false, scrolls: false }],
    [
      'Beside narrow columns',
      `<table><tr><td>Administration</td><td>${words}</td><td>${address}</td></tr></table>`,
      { isSmaller: false, scrolls: false },
    ],
    ['A little wider', table(650), { isSmaller: true, scrolls: false }],
    ['Far wider', table(1400), { isSmaller: true, scrolls: true }],
    ['Written from the right', table(1400, 'rtl'), { isSmaller: true, scrolls: true }],
  ];
  for (const [subject, html] of cases) {
    const head = `From: port@far.example\nSubject: ${subject}\nMIME-Version: 1.0\nContent-Type: text/html`;
    await server.deliver(SAMPLE_OWNER.email, `${head}\n\n${html}`);
  }
  await application.settled();
  for (const [subject, , look] of cases) {
    await application.openConversation(subject);
    await untilInLetter('shop.example');
    // Looks for words broken over two lines: a range around a whole word has more than one
    // rectangle when it is torn. Words of 20 characters or more are exempt, as the address has to
    // break. Without a zoom of its own the letter counts as 1. Text of 14 px must stay at 10 px or
    // more, so the zoom may not fall below about 0.71; a table of 1400 is then still about 1000
    // wide.
    const shown = await application.evaluate(`(() => {
      const { documentElement: page, body } = ${letters}[0].contentDocument;
      const zoom = Number(body.firstElementChild.style.zoom || 1);
      const word = new Range();
      const texts = document.createTreeWalker(body, NodeFilter.SHOW_TEXT);
      const torn = [];
      while (texts.nextNode()) {
        for (const { 0: { length }, index } of texts.currentNode.data.matchAll(/\\w+/g)) {
          word.setStart(texts.currentNode, index);
          word.setEnd(texts.currentNode, index + length);
          if (length < 20 && word.getClientRects().length > 1) torn.push(String(word));
        }
      }
      return { isSmaller: zoom < 1, isReadable: 14 * zoom >= 10, scrolls: page.scrollWidth > page.clientWidth, torn };
    })()`);
    assert.deepEqual(shown, { ...look, isReadable: true, torn: [] }, subject);
  }
});

test('a very long newsletter has its size from the start', async () => {
  const rows = '<tr><td><b>Ferry</b> at noon</td></tr>'.repeat(1000);
  const head = 'From: port@far.example\nSubject: All ferries\nMIME-Version: 1.0\nContent-Type: text/html';
  await server.deliver(SAMPLE_OWNER.email, `${head}\n\n<table width="700">${rows}</table>`);
  await application.untilShown('All ferries');
  // The recorder runs before the letter is opened, so it catches the very first frame in which the
  // table exists. It notes one width per animation frame and stops at exactly 60, which is why the
  // wait below can compare for equality. The label in the selector keeps out a letter opened
  // earlier.
  await application.evaluate(`(() => {
    globalThis.widths = [];
    const look = () => {
      const table = document.querySelector('article[aria-label$="All ferries"] iframe')?.contentDocument.querySelector('table');
      if (table) widths.push(Math.round(table.getBoundingClientRect().width));
      if (widths.length < 60) requestAnimationFrame(look);
    };
    look();
  })()`);
  await application.openConversation('All ferries');
  // The set keeps each width once. Sixty times 560 leaves [560]; a letter drawn at 700 first and
  // shrunk afterwards leaves [700, 560], and the second value fails the test.
  const [width, ...others] = await application.until<number[]>('widths.length === 60 && [...new Set(widths)]');
  assert.ok(width! < 600, `${width} px`);
  assert.deepEqual(others, []);
});

test('pictures that fail are told of beside what was blocked, and move no line of the letter', async () => {
  const head = 'From: port@far.example\nSubject: Lost pictures\nMIME-Version: 1.0\nContent-Type: text/html';
  const pictures = [1, 2, 3].map((at) => `<img src="https://pics.example/${at}.png" width="90" height="60">`);
  const tracker = '<img src="https://pics.example/open.gif" width="1" height="1">';
  await server.deliver(SAMPLE_OWNER.email, `${head}\n\n<p>Three views of the quay</p>${tracker}${pictures.join('')}`);
  await application.untilShown('Lost pictures');
  // Notes the top edge of the letter in each frame, from the first notice above it until the one
  // about failed pictures appears. The place is noted before looking for that last notice, so the
  // frame in which it appears is measured as well.
  await application.evaluate(`(() => {
    globalThis.places = new Set();
    const note = () => document.querySelector('article[aria-label$="Lost pictures"] [data-tavren-security]');
    const look = () => {
      const frame = note() && ${letters}[0];
      if (frame) places.add(frame.getBoundingClientRect().top);
      if (!document.querySelector('[data-tavren-security=remote-load-failed]')) requestAnimationFrame(look);
    };
    look();
  })()`);
  await application.openConversation('Lost pictures');
  await application.untilShown('remote images couldn’t be loaded');
  const notes = `[...document.querySelectorAll('[data-tavren-security]')].map(({ innerText }) => innerText.replace(/\\s+/g, ' '))`;
  // Four pictures are in the letter, but the tracker is counted only as blocked and not among the
  // three that failed.
  assert.deepEqual(await application.evaluate(notes), [
    '1 tracker blocked',
    '3 remote images couldn’t be loaded Try again',
  ]);
  // One place in the set means that the second notice did not push the letter down.
  assert.equal(await application.evaluate('places.size'), 1);
});

test('styles that would hold up the window for minutes cost a moment, and the space bar reads on', async () => {
  await server.deliver(SAMPLE_OWNER.email, slowStylesLetter());
  await application.openConversation(SLOW_STYLES);
  await untilInLetter(LAST_LINE);
  // Its answer is made ready meanwhile.
  await application.settled();
  const heading = `${letters}[0].contentDocument.querySelector('h1')`;
  // So unusual a colour has to come from the letter's own styles: they were applied, not dropped
  // to save time.
  assert.equal(await application.evaluate(`getComputedStyle(${heading}).color`), 'rgb(1, 2, 3)');

  // Tells for the list and for the letter, in this order, whether each is scrolled away from its
  // top. The space bar must move only the second, and PageUp must bring it back.
  const places = () =>
    application.evaluate(`['[role=listbox]', 'article'].map((one) => document.querySelector(one).scrollTop > 0)`);
  await application.press('Space');
  assert.deepEqual(await places(), [false, true]);
  await application.press('PageUp');
  assert.deepEqual(await places(), [false, false]);

  // Also right after a start, when nothing was made ready.
  await application.evaluate('globalThis.isLeft = true');
  await application.press('F5');
  await application.until(`!globalThis.isLeft && !!document.querySelector('[role=listbox]')`);
  await application.openConversation(SLOW_STYLES);
  await untilInLetter(LAST_LINE);
});
