// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import { CLAUDE_IPC, IPC } from '../../../bridge/channels.ts';
import type { ClaudeAccountStatus, ClaudeSetTokenRequest, ClaudeSetTokenResult } from '../../../bridge/claude.ts';
import type { NotificationPrefs } from '../../../bridge/notifications.ts';
import { SETTINGS_DEFAULTS } from '../../shared/settings/settingsFields.ts';
import { installTestBridge } from '../testBridge.ts';
import { claudeAccountStore } from '../assistant/claudeAccount.ts';
import { ClaudeSection } from './ClaudeSection.tsx';
import { NotificationsSection } from './NotificationsSection.tsx';
import { TavrenSection } from './TavrenSection.tsx';

afterEach(cleanup);

/**
 * An empty async `act` lets pending promises and the renders they cause finish.
 */
const settle = () => act(async () => {});
const click = (element: HTMLElement) => act(async () => fireEvent.click(element));
const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name });

test('each mailbox has its level, and the section shows what was stored of a choice', async () => {
  let prefs: NotificationPrefs = {
    notificationsEnabled: true,
    soundEnabled: true,
    dndEnabled: false,
    quietStart: 0,
    quietEnd: 0,
    accountLevels: { b: 'none' },
  };
  const asked: unknown[] = [];
  installTestBridge({
    [IPC.accountsList]: () => ({
      accounts: [
        { account_id: 'a', email: 'ada@x.example', display_name: 'Ada' },
        { account_id: 'b', email: 'bo@x.example', display_name: 'bo@x.example' },
      ],
    }),
    [IPC.accountsGetDisplayNameOverrides]: () => ({}),
    [IPC.notificationsGetAll]: () => prefs,
    [IPC.notificationsSet]: (patch: object) => {
      // Recorded before the throw, so `asked` also holds the change that is refused.
      asked.push(patch);
      if ('soundEnabled' in patch) throw new Error('disk full');
      return (prefs = { ...prefs, ...patch });
    },
    // Answers without a level for any mailbox, although “all” was asked for. The section must show
    // this answer, and a mailbox without a level reads as “All”.
    [IPC.notificationsSetAccountLevel]: (...choice: unknown[]) => {
      asked.push(choice);
      return { ...prefs, accountLevels: {} };
    },
  });
  render(<NotificationsSection />);
  await settle();
  // Ada has no stored level and gets the default text, while the stored “none” of the other
  // mailbox reads as silent except for VIPs.
  assert.ok(screen.getByText('ada@x.example — Every new message'));
  assert.ok(screen.getByText('Silent, except for VIPs'));
  const bo = within(screen.getByRole('radiogroup', { name: 'bo@x.example' }));
  await click(bo.getByLabelText('All'));
  assert.equal(bo.getByLabelText<HTMLInputElement>('All').checked, true);

  // Switching quiet hours on has to fill in a usable span: both ends go out in one patch, from 22
  // to 7.
  await click(screen.getByLabelText('Quiet hours'));
  assert.equal(screen.getByLabelText<HTMLSelectElement>('From').value, '22');
  await click(screen.getByLabelText('Play a sound'));
  assert.match(screen.getByRole('alert').textContent, /Couldn’t save that change \(disk full\)/);
  // The sound was on and the write failed, so the box must show the stored value again and not the
  // click.
  assert.equal(screen.getByLabelText<HTMLInputElement>('Play a sound').checked, true);
  // The order of the clicks is kept, and each click makes exactly one request, the refused one
  // included.
  assert.deepEqual(asked, [['b', 'all'], { quietStart: 22, quietEnd: 7 }, { soundEnabled: false }]);
});

test('a Claude credential leaves the page, and the model changes only when it is another one', async () => {
  let status: ClaudeAccountStatus = { state: 'absent', hasRefreshToken: false, scopeCount: 0 };
  const sent: ClaudeSetTokenRequest[] = [];
  installTestBridge({
    [IPC.settingsGetAll]: () => SETTINGS_DEFAULTS,
    [CLAUDE_IPC.claudeGetStatus]: () => status,
    [CLAUDE_IPC.claudeClearToken]: () => (status = { state: 'absent', hasRefreshToken: false, scopeCount: 0 }),
    // Stands in for the main process: it keeps each request, refuses the key “wrong”, and
    // otherwise stores a new status. A request without a kind keeps the one from before.
    [CLAUDE_IPC.claudeSetToken]: (request: ClaudeSetTokenRequest): ClaudeSetTokenResult => {
      sent.push(request);
      if (request.accessToken === 'wrong') return { ok: false, reason: 'auth', message: 'The key was refused.' };
      const { accessToken, kind = status.kind, model } = request;
      status = { ...status, state: 'present', kind, model: accessToken === '' ? model : 'opus' };
      return { ok: true, status };
    },
  });
  // This store is shared by the whole module, so it is loaded after the bridge is installed and
  // before the sections read it.
  await claudeAccountStore.load();
  render(
    <>
      <ClaudeSection />
      <TavrenSection />
    </>,
  );
  await settle();
  assert.ok(screen.getByText(/thinks on Tavren’s servers/));
  assert.equal(screen.getByLabelText<HTMLInputElement>(/^Confirm/).checked, true);
  assert.equal(screen.getByLabelText<HTMLInputElement>(/^Show Tavren-linked/).checked, false);

  const paste = async (key: string) => {
    // The choice between kinds of credential has a radio button labelled “API key” as well; the
    // selector leaves it out and finds the text field.
    fireEvent.change(screen.getByLabelText('API key', { selector: 'input:not([type=radio])' }), {
      target: { value: key },
    });
    await click(button('Connect'));
  };
  await paste('wrong');
  assert.ok(screen.getByText('The key was refused.'));
  // The spaces around the key must be cut off before it is sent; the list of requests below
  // expects “right”.
  await paste(' right ');
  assert.ok(screen.getByText(/^Connected/));
  assert.ok(screen.getByText(/straight to Anthropic, not to Tavren’s servers/));
  // Once connected, the key as it was pasted must not remain in the markup of the page.
  assert.equal(document.body.innerHTML.includes('right '), false);

  // The model is untouched at this press, so nothing may be sent. The three recorded requests are
  // the two keys and the one change of model that follows.
  await click(button('Save model'));
  fireEvent.change(screen.getByLabelText('Model'), { target: { value: ' ' } });
  await click(button('Save model'));
  assert.deepEqual(sent, [
    { accessToken: 'wrong', kind: 'api_key' },
    { accessToken: 'right', kind: 'api_key' },
    { accessToken: '', model: '' },
  ]);
  await click(button('Disconnect'));
  assert.ok(button('Connect'));
});

test('whoever turns the cloud’s mailboxes on has them in the list', async () => {
  let settings = SETTINGS_DEFAULTS;
  let listed = 0;
  installTestBridge({
    [IPC.settingsGetAll]: () => settings,
    // Stores the merged settings and returns them, so the later assertion can read the new value
    // from `settings`.
    [IPC.settingsSet]: (patch: object) => (settings = { ...settings, ...patch }),
    [IPC.accountsGetDisplayNameOverrides]: () => ({}),
    [IPC.accountsList]: () => {
      listed++;
      return { accounts: [], engineRead: 'ok', platformRead: 'ok' };
    },
  });
  render(<TavrenSection />);
  await settle();
  // Counted after the section has settled, so listings made while opening do not blur the result.
  // Turning the switch on must cause exactly one more.
  const before = listed;
  await click(screen.getByLabelText(/^Show Tavren-linked/));
  assert.deepEqual([settings.ingestionAutoPopulate, listed], [true, before + 1]);
});
