/*
 * Drives the calendar channels against spawned engines and two local CalDAV servers, with the same
 * run for each server. An account is added, its writing is switched on, and each change carries a
 * token minted just before. The engine is killed three times, to see that the next one knows the
 * account, its switch and its events from the profile folder alone. The list of engine events is
 * emptied before each kill, so that only the next engine can end the wait. Last, the account is
 * removed, and the log and the files are searched for traces of it.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import type {
  CalendarAccountAnswer,
  CalendarAccountsAnswer,
  CalendarChangeAnswer,
  LocalEventsAnswer,
} from '../../../bridge/calendar.ts';
import { CALENDAR_IPC } from '../../../bridge/channels.ts';
import { type CalendarServers, startCalendarServers } from '../../../tools/calendarServers.ts';
import { until } from '../../../tools/until.ts';
import { type CalendarAccountWire, CALENDAR_REFUSALS } from '../../engine/calendar.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { plainWords } from '../../engine/failures.ts';
import { encodeJsonFrame } from '../../engine/frames.ts';
import { createFakeDesktop } from '../../runtime/fakeDesktop.ts';
import { type CalendarOperation, canonicalCalendarWrite } from '../../shared/sending/calendarWrite.ts';
import { spawnEngine } from '../engine/childProcess.ts';
import { EngineSupervisor } from '../engine/supervisor.ts';
import { createFakeCipher } from '../secrets/fakeCipher.ts';
import { calendarWriteBind } from '../sending/digests.ts';
import { IntentNonceStore } from '../sending/intentNonceStore.ts';
import { createCalendars } from './calendars.ts';

const ENGINE = new URL('../../../engine/main.ts', import.meta.url).pathname;
/** The servers know alice without the rest. */
const EMAIL = 'alice@harbour.example';
/**
 * Made here from provider and address, not read from the answer to the add, so a change in how ids
 * are formed fails this test.
 */
const ID = `cal:caldav:${EMAIL}`;
const PASSWORD = 'lantern-4471-quay';

let servers: CalendarServers;

// Node reads NODE_EXTRA_CA_CERTS only while a process starts. It has to be set before the first
// engine is spawned, and it does nothing for the test's own process.
beforeAll(async () => {
  servers = await startCalendarServers(mkdtempSync(join(tmpdir(), 'calendar-servers-')), { password: PASSWORD });
  // For the engines that this process starts.
  process.env['NODE_EXTRA_CA_CERTS'] = servers.environment['NODE_EXTRA_CA_CERTS'];
});

afterAll(() => servers.remove());

test.for(['radicale', 'xandikos'] as const)(
  'a calendar on %s is checked, changed after a yes, and there again with the next engine',
  async (name) => {
    // A new profile for each server, so neither case finds the accounts or events of the other.
    const userData = mkdtempSync(join(tmpdir(), 'calendars-profile-'));
    const { desktop, call } = createFakeDesktop({ userData });
    const events: EngineEvent[] = [];
    const log: string[] = [];
    const supervisor = new EngineSupervisor({
      binaryPath: () => ENGINE,
      dbPath: join(userData, 'mail.sqlite'),
      // The engine's entry is a source file, so the Node that runs the test is the program and the
      // entry its first argument.
      spawn: (program, args) => spawnEngine(process.execPath, [program, ...args]),
      log: { note: (line) => log.push(line), write: (bytes) => log.push(Buffer.from(bytes).toString()) },
      storeKey: {
        load: () => ({ ok: true }),
        bootstrapFrame: () => encodeJsonFrame({ store_key: 'ab'.repeat(32) }),
      },
      backoffBaseMs: 10,
      // Names `calendars` before its declaration, which works because this runs only after
      // `start()`. It holds for the engines after a kill too: none may refuse a stored account.
      onSpawned: async () => assert.deepEqual(await calendars.replay(), []),
    });
    const calendars = createCalendars({
      desktop: { ...desktop, keychain: { ...createFakeCipher(), backend: () => 'key_file' } },
      supervisor,
      publish: () => {},
    });
    const gate = new IntentNonceStore();
    calendars.registerChannels(desktop.channels, {
      gate,
      cloudCalendars: { list: async () => ({ ok: false, reason: 'no_jwt' }) },
    });
    supervisor.onEvent((event) => events.push(event));
    // Looks at all events gathered so far; an old `ok` counts until the list is emptied.
    const isSynced = () => events.some((event) => event.event === 'calendar_sync_status' && event.state === 'ok');
    const add = (credential: string) => {
      const request = { provider: 'caldav', email: EMAIL, calendarUrl: servers[name].calendarUrl, credential };
      return call(CALENDAR_IPC.addAccount, request) as Promise<CalendarAccountAnswer>;
    };
    // Stands in for the user's yes. The bind is taken from the request before the token joins it,
    // and the token is minted for exactly those fields, a new one for each change.
    const change = (op: CalendarOperation, channel: string, fields: object) => {
      const request = { accountId: ID, operationId: 'op', ...fields };
      const bind = calendarWriteBind(canonicalCalendarWrite(op, request)!);
      const { token } = gate.mint({ operationId: 'op', kind: 'send', bind });
      return call(channel, { ...request, intentToken: token }) as Promise<CalendarChangeAnswer>;
    };
    const create = (event: object) => change('create', CALENDAR_IPC.createEvent, { event });
    const titles = async () => {
      const period = { since: '2027-03-01T00:00:00Z', until: '2027-03-08T00:00:00Z' };
      const read = (await call(CALENDAR_IPC.listLocalEvents, period)) as LocalEventsAnswer;
      assert.ok(read.ok);
      return read.events.map(({ subject }) => subject);
    };
    // The offset matters: 13:00 at +01:00 is 12:00 in UTC, which is how the created event comes
    // back. The id is given here so that later steps can name the event.
    const lunch = {
      eventId: 'lunch',
      subject: 'Lunch',
      start: '2027-03-02T13:00:00+01:00',
      end: '2027-03-02T14:00:00+01:00',
      attendees: [{ email: EMAIL, name: 'Alice' }],
    };

    supervisor.start();
    try {
      // A refused sign-in must leave no account behind, hence the empty list right after it.
      const refused = await add('wrong');
      assert.ok(!refused.ok);
      assert.equal(plainWords(refused.reason), 'localhost does not accept this sign-in');
      assert.deepEqual(await call(CALENDAR_IPC.listAccounts), { ok: true, accounts: [] });

      // A new account starts with writing off. The first create is refused even with a valid
      // token, and the single Lunch found later shows that it stored nothing.
      const added = await add(PASSWORD);
      assert.ok(added.ok && !added.account.writeEnabled);
      assert.deepEqual(await create(lunch), { ok: false, reason: 'write_disabled' });
      await call(CALENDAR_IPC.setWriteEnabled, { accountId: ID, writeEnabled: true });
      const created = await create(lunch);
      assert.ok(created.ok && created.event?.start === '2027-03-02T12:00:00.000Z');
      assert.deepEqual(await titles(), ['Lunch']);
      // The request names no attendee, so the account's own address picks the guest. Her name
      // stays and only the status changes.
      const accepted = await change('rsvp', CALENDAR_IPC.rsvp, { eventId: 'lunch', response: 'accept' });
      assert.deepEqual(accepted.ok && accepted.event?.attendees, [{ email: EMAIL, name: 'Alice', status: 'ACCEPTED' }]);
      // This etag dates from before the answer to the invitation, which changed the event. The
      // delete is refused, and Lunch is still there after the restart.
      const outdated = await change('delete', CALENDAR_IPC.deleteEvent, { eventId: 'lunch', etag: created.event.etag });
      assert.deepEqual(outdated, { ok: false, reason: CALENDAR_REFUSALS.changed });

      // A password that was mistyped takes nothing away.
      assert.equal((await add('wrong')).ok, false);
      events.length = 0;
      supervisor.killChild();
      await until('the next engine has synchronised it', isSynced);
      // Needs both the password and the write switch from the profile: neither the failed add nor
      // the kill may have lost them.
      assert.equal((await create({ ...lunch, eventId: 'tea', subject: 'Tea' })).ok, true);
      assert.deepEqual((await titles()).sort(), ['Lunch', 'Tea']);

      // The opposite switch has to outlast a kill as well, or the next engine would take changes
      // again.
      await call(CALENDAR_IPC.setWriteEnabled, { accountId: ID, writeEnabled: false });
      events.length = 0;
      supervisor.killChild();
      await until('the next engine has synchronised it', isSynced);
      assert.deepEqual(await create({ ...lunch, eventId: 'cake' }), { ok: false, reason: 'write_disabled' });

      // Of one whose removal was cut short only the engine knows.
      const half = { account_id: 'half', provider: 'caldav', write_enabled: true, email: null, display_name: null };
      const config_json = '{"calendar_url":"https://harbour.example/"}';
      // Goes straight to the engine, past the channel for adding, so the credential store has no
      // entry for it. `replay` finishes removals before it tells the engine its accounts, and the
      // list afterwards holds only `ID`.
      await supervisor.sendCommand({
        command: 'upsert_calendar_account',
        request_id: supervisor.nextRequestId(),
        account: half as CalendarAccountWire,
        config_json,
      });
      events.length = 0;
      supervisor.killChild();
      await until('the next engine has synchronised it', isSynced);
      const left = (await call(CALENDAR_IPC.listAccounts)) as CalendarAccountsAnswer;
      assert.deepEqual(left.ok && left.accounts.map(({ accountId }) => accountId), [ID]);

      assert.deepEqual(await call(CALENDAR_IPC.removeAccount, { accountId: ID }), { ok: true, accountId: ID });
      // The events go with their account, not just its row.
      assert.deepEqual([await titles(), await call(CALENDAR_IPC.listAccounts)], [[], { ok: true, accounts: [] }]);
      const files = readdirSync(userData, { recursive: true, encoding: 'utf8' }).map((file) => join(userData, file));
      // Strings and buffers both have `includes`, so one check serves log lines and raw file
      // bytes. The word `harbour` covers the address and the URL of the half-removed account.
      const isTold = (text: string | Buffer) => [PASSWORD, 'harbour'].some((word) => text.includes(word));
      assert.deepEqual(log.filter(isTold), []);
      assert.deepEqual(
        files.filter((file) => statSync(file).isFile() && isTold(readFileSync(file))),
        [],
      );
    } finally {
      supervisor.stop();
      // Waits for the process to be gone, so that it does not outlive its test case.
      await until('the engine has ended', () => supervisor.status().pid === undefined);
    }
  },
);
