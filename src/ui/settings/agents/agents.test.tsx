// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import type { AgentAccessLiveStatus, AgentAuditEntry, AgentAuditLogResult } from '../../../../bridge/agentAccess.ts';
import { IPC } from '../../../../bridge/channels.ts';
import type { AgentAccessOutcome, SettingsPatch } from '../../../../bridge/settings.ts';
import { SETTINGS_DEFAULTS, type AgentAccessSettings } from '../../../shared/settings/settingsFields.ts';
import { settingsStore } from '../../settingsStore.ts';
import { installTestBridge } from '../../testBridge.ts';
import { AgentAccessPanel } from './AgentAccessPanel.tsx';
import { AgentAuditLogViewer } from './AgentAuditLogViewer.tsx';

// Unmounts what the last test rendered; otherwise the queries on `screen`, which search the whole
// body, would find two panels.
afterEach(cleanup);

/**
 * The async act waits for promises the click sets off, so a test can check the outcome on its next
 * line.
 */
const click = (element: HTMLElement) => act(async () => void fireEvent.click(element));
const control = () => screen.getByRole<HTMLInputElement>('switch', { name: 'Allow local agent access' });
const tokenField = () => screen.getByLabelText<HTMLInputElement>('Access token');
const portField = () => screen.getByLabelText<HTMLInputElement>('Port');
const button = (name: string) => screen.getByRole('button', { name });

const OFF: AgentAccessSettings = SETTINGS_DEFAULTS.agentAccess;
/**
 * Padded to sixteen digits, so `refOf(1)` ends in fifteen zeros and a 1. The form matters:
 * takeToken saves only a reference that isAgentTokenRef accepts.
 */
const refOf = (count: number) => `agent-token:${String(count).padStart(16, '0')}`;

/** A main process that listens on the preferred port, and tells of each write what it is told here. */
async function show(
  options: {
    stored?: AgentAccessSettings;
    outcome?: AgentAccessOutcome;
    /**
     * Left out, the tokens are numbered; an empty string is kept as it is and plays an answer
     * without a token.
     */
    token?: string;
    /**
     * Laid over the computed status at each call, so a test that changes it later changes the next
     * answer.
     */
    status?: Partial<AgentAccessLiveStatus>;
  } = {},
) {
  // The fake's own copy of the settings, which the handlers below share: each change made through
  // one shows in the next status.
  let stored = options.stored ?? OFF;
  let tokens = 0;
  // Holds settings writes and port changes in the order they came. Turning on, turning off and
  // regenerating show up only through the write that follows them.
  const asked: unknown[] = [];
  const status = (): AgentAccessLiveStatus => ({
    ...stored,
    listeningPort: stored.enabled ? stored.port : null,
    encryptionAvailable: true,
    collisionMessage: null,
    tokenExpiresAt: stored.tokenRef === null ? null : Date.now() + 60_000,
    logFault: null,
    ...options.status,
  });
  // Serves both turning on and regenerating. The count goes up before it is used, so the first
  // answer carries `token-1` and `refOf(1)`, and the second `token-2` and `refOf(2)`.
  const mint = () => {
    stored = { ...stored, enabled: true, tokenRef: refOf(++tokens) };
    return { ok: true, token: options.token ?? `token-${tokens}`, tokenRef: stored.tokenRef, status: status() };
  };
  installTestBridge({
    [IPC.settingsGetAll]: () => ({ ...SETTINGS_DEFAULTS, agentAccess: stored }),
    [IPC.settingsSet](patch: SettingsPatch) {
      asked.push(patch.agentAccess);
      // The patch is stored whatever outcome is told, so a test can have a setting saved as on
      // whose listener failed.
      stored = patch.agentAccess!;
      const agentAccessRuntime = options.outcome ?? { state: 'applied', listeningPort: stored.port };
      return { ...SETTINGS_DEFAULTS, ...patch, agentAccessRuntime };
    },
    [IPC.agentAccessStatus]: status,
    [IPC.agentAccessEnable]: mint,
    [IPC.agentAccessRegenerate]: mint,
    [IPC.agentAccessDisable]() {
      stored = { ...stored, enabled: false, tokenRef: null };
      return status();
    },
    [IPC.agentAccessSetPort](port: number) {
      asked.push(port);
      stored = { ...stored, port };
      return status();
    },
    [IPC.agentAccessNewLog]() {
      // Drops the overrides, so the status sent back has no log fault any more.
      options.status = {};
      return status();
    },
    [IPC.agentAccessAuditLog]: () => ({ ok: true, entries: [], integrity: [] }),
  });
  // The store is shared by all tests here, so it has to take up this test's settings before the
  // panel renders.
  await settingsStore.readAgain();
  render(<AgentAccessPanel />);
  // Lets the first status arrive: regenerateToken does nothing while the status is still
  // undefined.
  await act(async () => {});
  // The same array the handlers go on filling, so later writes can be read from it too.
  return asked;
}

test('shows a token once, then only the new one, and none after it is off', async () => {
  const asked = await show();
  assert.equal(control().checked, false);
  await click(control());
  assert.deepEqual([control().checked, tokenField().value], [true, 'token-1']);
  assert.equal(screen.queryByRole('alert'), null);
  await click(button('Regenerate token'));
  assert.equal(tokenField().value, 'token-2');
  await click(control());
  assert.deepEqual([control().checked, screen.queryByLabelText('Access token')], [false, null]);
  // One write for each click. Turning off keeps the port but gives up the token's reference.
  assert.deepEqual(asked, [
    { enabled: true, port: 7326, tokenRef: refOf(1) },
    { enabled: true, port: 7326, tokenRef: refOf(2) },
    { enabled: false, port: 7326, tokenRef: null },
  ]);
});

test('who turns it off while a new token is made has it off', async () => {
  await show({ stored: { enabled: true, port: 7326, tokenRef: refOf(9) } });
  // Both clicks fall into one act, so the switch is clicked while the token is still being made. A
  // click on the switch isn't dropped for work under way; it waits its turn, and its write comes
  // last.
  await act(async () => {
    fireEvent.click(button('Regenerate token'));
    fireEvent.click(control());
  });
  assert.deepEqual([control().checked, settingsStore.snapshot().settings.agentAccess.enabled], [false, false]);
});

test('an answer without a token leaves no old one in sight', async () => {
  await show({ stored: { enabled: true, port: 7326, tokenRef: refOf(9) }, token: '' });
  await click(button('Regenerate token'));
  // The panel must clear the token it held even though the new answer has none, since the old one
  // is no longer the current one.
  assert.equal(tokenField().value, '');
});

test('says when nothing listens though the setting is on', async () => {
  // The write itself succeeds here and only the listener fails, so the message says the setting is
  // saved as on.
  await show({ outcome: { state: 'failed', error: 'port 7326 is in use by another app.' } });
  await click(control());
  assert.equal(
    screen.getByRole('alert').textContent,
    'Agent access is saved as on, but Tavren Mail isn’t listening for agents: port 7326 is in use by another app. Turn it off and on again, or change the port.',
  );
});

test('a token that has run out is told as a fault, and so is a log that can’t be used, until a new one begins', async () => {
  // Months count from zero, so this is 7 May 2020, noon UTC. Far from a turn of the year, it shows
  // 2020 in any time zone.
  const status = { tokenExpiresAt: Date.UTC(2020, 4, 7, 12), logFault: 'it has an orphan outcome' };
  await show({ stored: { enabled: true, port: 7326, tokenRef: refOf(9) }, status });
  assert.match(document.body.textContent, /The token ended on .*2020.*, so agents are turned away/);
  assert.doesNotMatch(document.body.textContent, /This one ends on/);
  assert.match(document.body.textContent, /can’t be used\. *It says: it has an orphan outcome\./);
  await click(button('Begin a new log'));
  assert.equal(screen.queryByRole('button', { name: 'Begin a new log' }), null);
});

test('a token that can’t be read any more, as after a lost keychain, is told as a fault until there is a new one', async () => {
  // A reference without an expiry is how the status tells of a token that can't be read.
  const options = { stored: { enabled: true, port: 7326, tokenRef: refOf(9) }, status: { tokenExpiresAt: null } };
  await show(options);
  assert.match(screen.getByRole('alert').textContent, /can’t be read any more, so agents are turned away/);
  // Changes the very object that `show` still reads. It has to come before the click, because the
  // answer with the new token carries the status along.
  Object.assign(options, { status: {} });
  await click(button('Regenerate token'));
  assert.equal(screen.queryByRole('alert'), null);
});

test('a port is taken as it may be, once, and keeps no click on the switch waiting for another', async () => {
  const asked = await show();
  const type = async (value: string) => {
    fireEvent.change(portField(), { target: { value } });
    await act(async () => void fireEvent.keyDown(portField(), { key: 'Enter' }));
    return portField().value;
  };
  // The array is filled from left to right, so the count is taken after both entries. 7326 is the
  // port already and ends early; 80 falls back to 7326, which is nothing new, so there is a
  // message but no write.
  assert.deepEqual([await type('7326'), await type('80'), asked.length], ['7326', '7326', 0]);
  const replaced = 'Only a port from 1024 to 65535 can be used, so it is 7326 now.';
  assert.equal(screen.getByRole('alert').textContent, replaced);
  assert.equal(await type('65535'), '65535');
  assert.equal(screen.queryByRole('alert'), null);
  // The port is moved first and saved second, hence a bare number followed by the settings.
  assert.deepEqual(asked, [65_535, { ...OFF, port: 65_535 }]);
  fireEvent.change(portField(), { target: { value: '1024' } });
  // Leaving the field and clicking the switch happen together, as with one real click. The port
  // goes first in the queue, and turning on reads the stored port only when its turn comes, so it
  // gets 1024.
  await act(async () => {
    fireEvent.blur(portField());
    fireEvent.click(control());
  });
  assert.deepEqual(asked.at(-1), { enabled: true, port: 1024, tokenRef: refOf(1) });
  // Escape closes the settings from within the field.
  fireEvent.change(portField(), { target: { value: '2048' } });
  // Unmounting stands for the closing here; the act lets the port change and its write finish
  // after the panel is gone.
  await act(async () => cleanup());
  assert.deepEqual(asked.at(-1), { enabled: true, port: 2048, tokenRef: refOf(1) });
});

const request: AgentAuditEntry = {
  kind: 'request',
  id: 'r',
  at: 1,
  method: 'GET',
  path: '/accounts/list',
  tool: null,
  actor: refOf(1),
  scope: null,
  sessionId: null,
  outcome: 'unauthorized',
  status: 401,
  actionId: null,
};
/**
 * Like the request above, it carries a token's reference as its actor, so the check for
 * `agent-token` has something to find if a row ever shows it.
 */
const action = { id: 'a', at: 2, actor: refOf(1), tool: 'mail_move', accountId: 'ada', targetId: 'm1' };
const sha256 = 'a'.repeat(64);
const envelope = { messageId: null, sha256, sizeBytes: 9, recipients: 1, attachments: [] };
/**
 * `as const` keeps the kind and the issue as literal types, so the one object fits both the
 * entries and the integrity list.
 */
const damage = { kind: 'integrity', id: 'i', at: 4, issue: 'torn_tail', line: 12, bytes: 5, sha256 } as const;

test('the log has the newest first, names its damage, and no token’s reference', async () => {
  const load = async (): Promise<AgentAuditLogResult> => ({
    ok: true,
    entries: [
      request,
      { kind: 'action', ...action, outcome: 'ok' },
      { ...request, id: 's', scope: 'user', sessionId: '0123456789', outcome: 'ok', status: 200 },
      { kind: 'envelope', id: 'e', at: 3, actionId: 'a', envelope },
      damage,
    ],
    integrity: [damage],
  });
  render(<AgentAuditLogViewer load={load} refreshSignal={0} />);
  const list = await screen.findByRole('list', { name: 'Agent audit log' });
  // The entries are loaded oldest first and expected in reverse. The last child of a row is its
  // summary, which leaves out the time, whose text depends on where the test runs.
  assert.deepEqual(
    Array.from(list.children, (row) => row.lastChild!.textContent),
    [
      'Damaged log line 12 · torn tail',
      `Sent envelope · 1 recipient · 0 attachments · sha256 ${'a'.repeat(12)}…`,
      'GET /accounts/list · 200 ok · session 01234567',
      'mail_move · ok · ada / m1',
      'GET /accounts/list · 401 unauthorized · not signed in',
    ],
  );
  assert.match(screen.getByRole('alert').textContent, /line 12/);
  assert.doesNotMatch(document.body.innerHTML, /agent-token/);
});

test('a log that can’t be read is no empty one, and is read again when asked for', async () => {
  let reads = 0;
  const load = async (): Promise<AgentAuditLogResult> => {
    // Compares the count before raising it, so only the first read fails.
    if (reads++ === 0) throw new Error('EACCES: permission denied');
    return { ok: true, entries: [], integrity: [] };
  };
  const { rerender } = render(<AgentAuditLogViewer load={load} refreshSignal={0} />);
  assert.match((await screen.findByRole('alert')).textContent, /permission denied/);
  assert.equal(screen.queryByText(/No agent activity/), null);
  await click(button('Refresh audit log'));
  assert.ok(screen.getByText('No agent activity has been recorded on this computer.'));
  await act(async () => rerender(<AgentAuditLogViewer load={load} refreshSignal={1} />));
  // One read each for the mount, the button and the changed signal; `load` stayed the same
  // function, so the signal alone caused the third.
  assert.equal(reads, 3);
});
