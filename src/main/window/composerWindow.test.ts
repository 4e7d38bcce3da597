/*
 * Opens composer windows on a fake desktop and checks what came of it. `setUp` joins the real link
 * routing and page check to fake windows, and writes each window, address, routed link and closing
 * into one list, in the order they happen. The tests compare that list with the answer of `open`,
 * so a refusal must leave it empty. The last test needs no window and checks how a draft's id is
 * read from an address.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { NavigationPolicy } from '../../runtime/desktop.ts';
import { createFakeDesktop, createFakeWindow } from '../../runtime/fakeDesktop.ts';
import {
  composerPopoutUrl,
  draftIdFromPopoutUrl,
  POPOUT_BAD_ID,
  POPOUT_NO_ACCOUNT,
  POPOUT_NO_SNAPSHOT,
  POPOUT_OPEN_FAILED,
} from '../../shared/compose/popout.ts';
import { draftOf } from '../drafts/sampleDraft.ts';
import { createComposerWindows, type ComposerWindowPorts } from './composerWindow.ts';
import { createExternalLinks } from './externalLinks.ts';
import { isAppDocumentUrl } from './rendererEntry.ts';

const PAGE = 'file:///opt/tavren/index.html';
const entry = { kind: 'file', path: '/opt/tavren/index.html' } as const;
/**
 * The platform is fixed, so the answer doesn't depend on the machine that runs the test.
 */
const isAppDocument = (url: string) => isAppDocumentUrl(url, entry, 'linux');

/**
 * `ports` is spread last and so replaces any default below. `load` decides how loading the page
 * ends.
 */
function setUp(ports: Partial<ComposerWindowPorts> = {}, load = async () => {}) {
  const { desktop } = createFakeDesktop({ userData: '/nowhere' });
  const happened: string[] = [];
  // It is set when `guardAppPage` runs for a new window, so `policy()` gives nothing useful before
  // a successful `open`.
  let policy: NavigationPolicy | undefined;
  const links = createExternalLinks({
    openExternal: async (url) => void happened.push(`outside ${url}`),
    composeTo: (url) => happened.push(`compose ${url}`),
  });
  const windows = createComposerWindows({
    desktop: {
      ...desktop,
      async createWindow({ title, size }) {
        const { window } = createFakeWindow();
        happened.push(`${title} ${size?.width}x${size?.height}`);
        window.contents.setNavigationPolicy = (chosen) => (policy = chosen);
        return Object.assign(window, {
          loadUrl: (url: string) => (happened.push(url), load()),
          close: () => happened.push('closed'),
        });
      },
    },
    // The old draft id and the fragment must both be gone from the address that the window loads.
    appEntryHref: () => `${PAGE}?tavrenComposer=old#mail`,
    isAppDocument,
    routeLink: links.route,
    mayClose: async () => true,
    theme: () => 'dark',
    findDraft: async (draftId) => (draftId === 'd-1' ? draftOf(draftId) : null),
    giveDraftTo: () => () => {},
    hasAccount: () => true,
    onClosed: () => {},
    publishTo: () => () => {},
    ...ports,
  });
  return { windows, happened, policy: () => policy! };
}

test('a kept draft gets a window, from which no link leads anywhere by itself', async () => {
  const { windows, happened, policy } = setUp();
  assert.deepEqual(await windows.open('d-1'), { ok: true });
  // `splice(0)` also empties the list, so that the check at the end sees only what the links did.
  assert.deepEqual(happened.splice(0), ['New message 760x720', `${PAGE}?tavrenComposer=d-1`]);
  for (const [url, mayNavigate] of [
    [`${PAGE}?tavrenComposer=d-1`, true],
    ['https://x.example/?tavrenComposer=d-1', false],
    ['file:///etc/passwd', false],
  ] as const) {
    assert.equal(policy().mayNavigate(url), mayNavigate, url);
  }
  // Only the first two lead to anything. The script, the local file and even the application's own
  // page are dropped without a trace.
  const asked = ['mailto:ann@x.example', 'https://x.example/', 'javascript:alert(1)', 'file:///etc/passwd', PAGE];
  for (const url of asked) policy().refused(url);
  assert.deepEqual(happened, ['compose mailto:ann@x.example', 'outside https://x.example/']);
});

const gone = () => {
  throw new Error('gone');
};
/**
 * The rows follow the order of the checks in `open`: the id, the address, the draft, the account.
 * As all of them come before `createWindow`, not even a title may be recorded.
 */
const REFUSALS: [what: string, draftId: unknown, reason: string, ports?: Partial<ComposerWindowPorts>][] = [
  ['a path', '../etc/passwd', POPOUT_BAD_ID],
  ['no text', 7, POPOUT_BAD_ID],
  ['no page', 'd-1', POPOUT_OPEN_FAILED, { appEntryHref: gone }],
  ['a page that is a script', 'd-1', POPOUT_OPEN_FAILED, { appEntryHref: () => 'javascript:alert(1)' }],
  ['a foreign page', 'd-1', POPOUT_OPEN_FAILED, { appEntryHref: () => 'https://x.example/' }],
  ['a draft that nobody kept', 'd-2', POPOUT_NO_SNAPSHOT],
  ['unreadable drafts', 'd-1', POPOUT_OPEN_FAILED, { findDraft: async () => gone() }],
  ['a mailbox that is gone', 'd-1', POPOUT_NO_ACCOUNT, { hasAccount: () => false }],
];

test('no window opens for anything else, and none stays that could not load', async () => {
  for (const [what, draftId, reason, ports] of REFUSALS) {
    const { windows, happened } = setUp(ports);
    assert.deepEqual([await windows.open(draftId), happened], [{ ok: false, reason }, []], what);
  }
  // Here the window exists before loading fails. `show` closes it and throws the error on, which
  // `open` turns into the refusal.
  const { windows, happened } = setUp({}, async () => gone());
  assert.deepEqual(await windows.open('d-1'), { ok: false, reason: POPOUT_OPEN_FAILED });
  assert.equal(happened.at(-1), 'closed');
});

test('only the address of such a window names a draft', () => {
  // In a query a bare plus sign stands for a space, so the second id comes back whole only if it
  // was escaped.
  for (const draftId of ['d-1', 'a:b+c.d']) {
    assert.equal(draftIdFromPopoutUrl(composerPopoutUrl('http://localhost:5173/', draftId)!), draftId);
  }
  // An address without a draft, an id that isn't one, and text that is no address all give null
  // rather than an error.
  for (const url of [PAGE, `${PAGE}?tavrenComposer=../x`, 'no address']) assert.equal(draftIdFromPopoutUrl(url), null);
});
