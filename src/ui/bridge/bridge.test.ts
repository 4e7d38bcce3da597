// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { beforeEach, test, vi } from 'vitest';
import { createBridge } from '../../../bridge/bridge.ts';
import type { ExportMessage } from '../../../bridge/export.ts';
import { getBridge, type TavrenBridge } from './bridge.ts';
import { createFakeBridge } from './developmentBridge.ts';
import { EXPORT_FAILED_REASON, formatExportOutcome, resolveExportToolbarHandlers } from './exportHandlers.ts';
import { createRequestIds } from './requestIds.ts';

/**
 * The same two globals that getBridge reads, optional here so that they can be deleted.
 */
const page = globalThis as { tavren?: TavrenBridge; __tavrenFake?: TavrenBridge | null };

beforeEach(() => {
  delete page.tavren;
  delete page.__tavrenFake;
});

test('a page gets the real bridge, else one stand-in that can be replaced', () => {
  const standIn = getBridge();
  assert.equal(getBridge(), standIn);
  page.__tavrenFake = null;
  assert.notEqual(getBridge(), standIn);
  const real = createFakeBridge();
  page.tavren = real;
  assert.equal(getBridge(), real);
});

test('the stand-in has the same members as the real bridge, at each level', () => {
  // Replaces each member by its type and goes down into groups, so { a: { b() {} } } becomes { a:
  // { b: 'function' } }. Two bridges are then equal when they have the same names and types at
  // each level, whatever the functions do. A member that is null would throw here, as its typeof
  // is 'object' too.
  const members = (group: object): object =>
    Object.fromEntries(
      Object.entries(group).map(([key, member]) => [key, typeof member === 'object' ? members(member) : typeof member]),
    );
  const real = createBridge({
    platform: 'linux',
    invoke: async () => null,
    send() {},
    on: () => () => {},
    readSnapshot: () => null,
    pathForFile: () => '',
  });
  assert.deepEqual(members(createFakeBridge()), members(real));
});

test('without a main process nothing pretends to have worked', async () => {
  const { live, settings, compose, accounts, sendDraft, claude } = createFakeBridge();
  assert.equal(await live.getInitialPage(), null);
  // These three calls have no entry among the answers, so invoke throws. Both patterns match parts
  // of the same message, which names the channel and the app process.
  await assert.rejects(live.search({ accountId: 'a', query: 'x' }), /no live source/);
  await assert.rejects(live.engineRestart(), /app process/);
  await assert.rejects(settings.crashReporting.setOptIn(true), /app process/);
  // Null is what a picker gives when the user has cancelled.
  assert.equal(await compose.pickAttachment(), null);
  assert.deepEqual(await compose.openPopout('d'), { ok: false, reason: '' });
  assert.deepEqual(await live.platformCalendar({}), { ok: false, reason: 'not_live' });
  assert.equal((await accounts.startImport('a', '/mail')).accepted, false);
  const sent = await sendDraft({ operationId: 'o', accountId: 'a', draftId: 'd', intentToken: 't' });
  assert.deepEqual(sent, { ok: false, rejectedReason: 'engine_unavailable' });
  assert.deepEqual(await claude.getStatus(), { state: 'absent', hasRefreshToken: false, scopeCount: 0 });

  // The switch turns on although no model is there, and the status says so beside it. Of the error
  // only the type is checked, so its wording may change.
  const { enabled, modelStatus, lastError } = await settings.semanticSearch.enable();
  assert.deepEqual([enabled, modelStatus, typeof lastError], [true, 'model_unavailable', 'string']);
  // Read back from the same bridge, since another one would have a switch of its own that is still
  // off.
  assert.equal((await settings.getAll())['semanticSearch'], true);
});

test('the stand-in keeps the appearance and refuses what the main process would refuse', async () => {
  const { setThemePreference, settings, getAppearanceSync } = createFakeBridge();
  const light = await setThemePreference('light');
  // The density, motion and direction were not touched and have their defaults. Reduced motion is
  // false because the page of this test has no media queries to ask.
  assert.deepEqual(light, {
    theme: 'light',
    themePreference: 'light',
    density: 'comfortable',
    platform: 'darwin',
    reducedMotion: false,
    motion: 'system',
    direction: 'ltr',
  });
  // The cast gets a value past the compiler that the types forbid, so that the check at run time
  // is reached.
  await assert.rejects(settings.appearance.setDirection('auto' as never), /invalid direction/);
  // The value is checked before it is assigned, so a refusal leaves the whole appearance as it
  // was.
  assert.deepEqual(getAppearanceSync(), light);
});

test('the stand-in keeps accounts without their passwords, and none without encryption', async () => {
  const { accounts } = createFakeBridge();
  const server = { host: 'mail.b.example', port: 993, security: 'tls', username: 'ada', password: 'secret' } as const;
  const config = { account_id: 'acc:ada', email: 'ada@b.example', display_name: null, imap: server, smtp: server };
  // Only smtp is without encryption, so imap passes the check and the error has to name smtp.
  const open = { ...config, account_id: 'acc:open', smtp: { ...server, security: 'none' } } as const;
  assert.equal((await accounts.add(config)).ok, true);
  assert.equal((await accounts.add(open)).ok, false);
  // The refusal of the settings comes before the answer that no engine is available, so the caller
  // learns of the fault that can be mended.
  assert.deepEqual(await accounts.test(open), {
    ok: false,
    error: "smtp security 'none' is rejected — plaintext credentials are not configurable",
  });
  // An exact comparison: it would fail if a server or password were kept in the row, or if the
  // refused account had entered the list.
  assert.deepEqual(await accounts.list(), {
    accounts: [{ account_id: 'acc:ada', email: 'ada@b.example', display_name: null }],
  });
});

const MESSAGE: ExportMessage = {
  accountId: 'acc:ada',
  messageId: 'm',
  subject: null,
  from: { email: 'ada@b.example' },
  to: [],
  date: '2030-01-07T12:00:00.000Z',
  messageIdHeader: null,
  inReplyTo: null,
  bodyHtml: null,
  bodyText: '',
  attachments: [{ attachmentId: 'a1', filename: 'plan.pdf', mime: 'application/pdf' }],
};

test('the toolbar offers the exports that exist, and shows no text of an error', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  // The message holds a path of the user's, so a result that passed it on would differ from the
  // fixed reason expected below.
  const broken = async () => Promise.reject(new Error("ENOENT: open '/Users/ada/secret.eml'"));
  const requests: unknown[] = [];
  // The rest gathers handlers for exports that the given object lacks; it has to be empty, so that
  // no button stands there without a function.
  const { onPrint, onSaveAsEml, onSaveAllAttachments, ...others } = resolveExportToolbarHandlers(
    {
      printMessage: async () => ({ ok: false, reason: 'print_failed' }),
      saveMessageAsEml: broken,
      async saveAllMessageAttachments(request) {
        requests.push(request);
        return broken();
      },
    },
    MESSAGE,
  );
  assert.deepEqual(others, {});
  // A reason that the bridge returned is passed on unchanged, while an error that was thrown is
  // replaced by the fixed reason.
  assert.deepEqual(await onPrint?.(), { ok: false, reason: 'print_failed' });
  assert.deepEqual(await onSaveAsEml?.(), { ok: false, reason: EXPORT_FAILED_REASON });
  assert.deepEqual(await onSaveAllAttachments?.(), {
    ok: false,
    saved: [],
    failed: [{ filename: '', reason: EXPORT_FAILED_REASON }],
  });
  // The mime type of the attachment and the text of the message are left out of the request.
  assert.deepEqual(requests, [
    { accountId: 'acc:ada', messageId: 'm', attachments: [{ attachmentId: 'a1', filename: 'plan.pdf' }] },
  ]);
  // Only the first argument of each log call is compared. Printing is not among them, since it
  // returned its failure and threw nothing.
  assert.deepEqual(
    log.mock.calls.map(([line]) => line),
    ['[export] saveMessageAsEml threw:', '[export] saveAllMessageAttachments threw:'],
  );
  log.mockRestore();

  assert.deepEqual(resolveExportToolbarHandlers(null, MESSAGE), {});
  assert.deepEqual(resolveExportToolbarHandlers(createFakeBridge().live, null), {});
});

test('an export ends with its place or its reason', () => {
  const saved = [{ path: '/d/plan.pdf', filename: 'plan.pdf' }];
  const failed = [{ filename: 'photo.jpg', reason: 'too_large' }];
  // The last case has both kinds: failures are told before places, though saved stands first in
  // the argument.
  const lines = [
    formatExportOutcome({ ok: true }),
    formatExportOutcome({ ok: true, path: '/d/mail.eml' }),
    formatExportOutcome({ ok: false, reason: 'print_failed' }),
    formatExportOutcome({ ok: true, saved, failed: [] }),
    formatExportOutcome({ ok: false, saved: [], failed }),
    formatExportOutcome({ ok: false, saved: [], failed: [] }),
    formatExportOutcome({ ok: false, saved, failed }),
  ];
  assert.deepEqual(lines, [
    '',
    '/d/mail.eml',
    'print_failed',
    '/d/plan.pdf',
    'photo.jpg: too_large',
    '',
    'photo.jpg: too_large; /d/plan.pdf',
  ]);
});

test('request ids stay exact and apart from small counters, wherever a page starts', () => {
  // The two ends of what Math.random can give: 0, and a number just below 1.
  for (const random of [0, 1 - Number.EPSILON]) {
    const next = createRequestIds(() => random);
    const [first, second] = [next(), next()];
    // Ids lie above 2 ** 52, far from counters that start at 0 or 1. Above 2 ** 53 adding 1 could
    // be lost in rounding, so the second id must still be a safe integer and exactly one more.
    assert.ok(first > 2 ** 52 && second === first + 1 && Number.isSafeInteger(second));
  }
});
