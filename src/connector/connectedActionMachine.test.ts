/*
 * Drives the machine from proposal to its end against a scripted connector and main-process rail,
 * so no window opens and nothing is booked. `scene` builds one machine and returns the log of the
 * calls it caused; the tests override parts of the preview or the rail and then compare phase,
 * message and log. The log is the main evidence: its length shows how far an action got before it
 * stopped. The last test leaves the machine aside and checks the autonomy gate alone.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { IntentPreviewGate } from '../shared/sending/intentPreview.ts';
import type { ActionPreview, ActionSpec } from './actions.ts';
import { autonomyAllowsCommit, type DialStop, evaluateAutonomyGate } from './autonomyGate.ts';
import { ConnectedActionMachine, type ConnectedActionMainRail } from './connectedActionMachine.ts';
import type { ConnectorError } from './connector.ts';

const spec: ActionSpec = {
  sourceMessageId: 'm1',
  action: { kind: 'kelvo_lead_draft', contactEmail: 'a@b.example', note: '' },
};
const receipt = { recordId: 'r1', verifyLink: 'https://x', committedAt: '' };

/**
 * Only the built-in functions write to `calls`. An override from `rail` replaces one of them and
 * logs nothing, so a scene with its own commit counts preview and confirm, which makes 2. `rail:
 * null` differs from leaving it out: it builds a machine without a rail.
 */
function scene({
  preview = {},
  rail = {},
  fault,
}: {
  preview?: Partial<ActionPreview>;
  rail?: Partial<ConnectedActionMainRail> | null;
  fault?: ConnectorError;
} = {}) {
  const calls: string[] = [];
  // The spaces around the intent are there on purpose: trimming it anywhere on the way would
  // change the logged confirm line.
  const value: ActionPreview = {
    intent: ' i ',
    intentExpiresAt: new Date(Date.now() + 60_000).toISOString(),
    humanSummary: 'A lead',
    steps: [],
    reversibility: { kind: 'irreversible' },
    requiredEntitlement: 'kelvo',
    ...preview,
  };
  const own: ConnectedActionMainRail = {
    async confirmConnectedAction({ intent, requiredEntitlement }) {
      calls.push(`confirm ${intent} ${requiredEntitlement}`);
      return { ok: true, token: 't' };
    },
    async commitConnectedAction({ intentToken }) {
      calls.push(`commit ${intentToken}`);
      return { ok: true, receipt };
    },
    ...rail,
  };
  const connector = {
    async actionPreview() {
      calls.push('preview');
      // The log has just grown by one, so a length of 1 means this is the first call of the scene.
      // `fault` therefore hits once, and a later preview succeeds.
      return fault && calls.length === 1 ? ({ ok: false, error: fault } as const) : ({ ok: true, value } as const);
    },
  };
  return { calls, machine: new ConnectedActionMachine(spec, connector, new IntentPreviewGate(), rail && own) };
}

test('an action is shown, confirmed and committed once', async () => {
  const { calls, machine } = scene();
  // Without a preview there is nothing to confirm: the phase stays as it was, and the log compared
  // below shows that the rail was not asked.
  assert.equal((await machine.confirmAndCommit()).phase, 'proposed');
  await machine.preview();
  const seen: string[] = [];
  assert.equal((await machine.confirmAndCommit(() => seen.push(machine.current().phase))).phase, 'verified');
  // The callback runs once, after the yes and before the commit has answered, so it sees
  // `committing` and not `verified`.
  assert.deepEqual(seen, ['committing']);
  // A second confirmation of a verified action returns at once. Had it reached the rail, the log
  // below would hold a second confirm or commit.
  await machine.confirmAndCommit();
  assert.equal(machine.reset().phase, 'verified');
  assert.deepEqual(calls, ['preview', 'confirm  i  kelvo', 'commit t']);
});

test('whatever goes wrong is told, and where it may have been booked all the same, that too', async () => {
  const fails = (reason: string) => ({ commitConnectedAction: async () => ({ ok: false, reason }) as const });
  // Each row holds the scene, the message expected, whether the action may have been booked all
  // the same, and the number of logged calls. A 1 means it ended without a logged confirm, a 2
  // that the user was asked and said yes.
  const cases: [Parameters<typeof scene>[0], RegExp, boolean, number][] = [
    [{ preview: { intentExpiresAt: '2020-01-01T00:00:00Z' } }, /^confirmation expired — preview again$/, false, 1],
    [{ preview: { intentExpiresAt: '' } }, /^commit failed: server_intent:intent_malformed$/, false, 1],
    [{ rail: null }, /Nothing was committed/, false, 1],
    [{ rail: { confirmConnectedAction: async () => ({ ok: false }) } }, /Nothing was committed/, false, 1],
    [{ rail: fails('server_intent:intent_expired') }, /^confirmation expired — preview again$/, false, 2],
    [{ rail: fails('network:sign-in') }, /^commit failed: network:sign-in$/, false, 2],
    [{ rail: fails('http_400') }, /^commit failed: http_400$/, false, 2],
    [{ rail: fails('network:ECONNRESET') }, /^commit failed: network:ECONNRESET$/, true, 2],
    [{ rail: fails('http_503') }, /^commit failed: http_503$/, true, 2],
    [{ rail: { commitConnectedAction: () => Promise.reject(new Error('gone')) } }, /^commit failed/, true, 2],
    [
      { rail: { commitConnectedAction: async () => ({ ok: true, receipt: { ...receipt, recordId: '' } }) } },
      /no_receipt/,
      true,
      2,
    ],
  ];
  for (const [options, message, isUncertain, calls] of cases) {
    const { machine, ...scenery } = scene(options);
    await machine.preview();
    const end = await machine.confirmAndCommit();
    // The check for `message` also narrows the type, as not every kind of connector error carries
    // one.
    assert.ok(end.phase === 'failed' && 'message' in end.error);
    assert.match(end.error.message, message);
    assert.deepEqual([end.isUncertain === true, scenery.calls.length], [isUncertain, calls], String(message));
  }
});

test('after a failure the preview is asked for anew', async () => {
  const { calls, machine } = scene({ fault: { kind: 'upstream', message: 'busy' } });
  assert.equal((await machine.preview()).phase, 'failed');
  assert.equal(machine.reset().phase, 'proposed');
  assert.equal((await machine.preview()).phase, 'previewed');
  // This reset leaves a good preview, not a failure. The next preview has to ask the connector
  // again, which gives three calls: the failed one, the one dropped here and the last.
  machine.reset();
  await machine.preview();
  assert.equal(calls.length, 3);
});

test('only Confirm and Auto let the assistant be asked to act', () => {
  // `other` is no level of the dial; the cast lets it through to reach the general refusal text.
  const stops = ['observe', 'propose', 'confirm', 'auto', 'other'] as DialStop[];
  assert.deepEqual(stops.map(autonomyAllowsCommit), [false, false, true, true, false]);
  // The pattern follows the order of `stops`: two refusals with their own text, two stops not
  // blocked, then the general refusal.
  assert.match(JSON.stringify(stops.map(evaluateAutonomyGate)), /Observe —.*Propose —.*false.*false.*does not permit/);
});
