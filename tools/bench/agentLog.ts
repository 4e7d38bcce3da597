/** What agents did, opened in the settings while both files of the log are full. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { AGENT_AUDIT_MAX_BYTES } from '../../src/main/agents/actionJournal.ts';
import { Application } from '../application.ts';
import { buildApplication } from '../build.ts';
import { BenchedWindow } from './benchedWindow.ts';
import { figure, percentile, type Figure } from './figure.ts';

/**
 * Writes two journal files filled close to AGENT_AUDIT_MAX_BYTES into a fresh user folder, then
 * starts the application on it and moves by keyboard between the settings' Agent access page and
 * its neighbour. The same pass runs twice, before and after agent access is enabled. Each pass
 * yields two figures from the same key presses, one for the wait until the page is painted and one
 * for the longest block.
 */
const TIMES = 20;
const REST_MS = 400;

export async function benchAgentLog(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  const userData = mkdtempSync(join(tmpdir(), 'tavren-agent-log-'));
  const file = join(userData, 'tavren-mail-agent-sends.jsonl.actions');
  // Both files are in place before the application opens, so it starts with the history already
  // there. The name given to fullLog becomes the prefix of the ids, which keeps those of the two
  // files apart.
  writeFileSync(`${file}.1`, fullLog('earlier'), { mode: 0o600 });
  writeFileSync(file, fullLog('later'), { mode: 0o600 });
  const application = await Application.open({ userData });
  try {
    await application.ready();
    const window = new BenchedWindow(application);
    await window.prepare();
    await application.press('Ctrl+,');
    await application.untilFocusOn('Appearance');
    await application.goTo('Agent access', 'ArrowDown');
    await application.settled();
    const off = await openLog(window, 'off');
    // The first pass ended with ArrowDown, so the selection is back on this page when the second
    // one begins with ArrowUp.
    await application.evaluate('tavren.settings.agentAccess.enable()');
    return [...off, ...(await openLog(window, 'on'))];
  } finally {
    await application.quit();
    rmSync(userData, { recursive: true, force: true });
  }
}

async function openLog(window: BenchedWindow, access: string): Promise<Figure[]> {
  const { application } = window;
  const times: number[] = [];
  let longestMs = 0;
  for (let round = 0; round < TIMES; round++) {
    // Leaves the page, so that the ArrowDown below has to open it anew. The rest keeps the work of
    // leaving out of the measured time.
    await application.press('ArrowUp');
    await sleep(REST_MS);
    // The answer is dropped here; what counts is the one read after the key press.
    await application.act({ do: 'longestBlock' });
    times.push(await window.time('keydown', 'agentLog', () => application.press('ArrowDown')));
    longestMs = Math.max(longestMs, (await application.act({ do: 'longestBlock' })) as number);
  }
  return [
    figure(`full log of agents, access ${access}, 95th percentile`, percentile(times, 0.95), 'ms', 100),
    figure(`full log of agents, access ${access}, longest block`, longestMs, 'ms', 16),
  ];
}

/** What calls leave: a start, its outcome and the request. */
function fullLog(name: string): string {
  const actor = 'agent-token:0123456789abcdef';
  const caller = { scope: 'user', sessionId: 'a81bc81b-dead-4e5d-abff-90865d1e13b1' };
  const rows: string[] = [];
  let sizeBytes = 0;
  for (let call = 0; ; call++) {
    const at = Date.UTC(2030, 0, 7) + call * 1000;
    // Padding to 28 digits keeps the rows equally long from call to call, however high the number
    // climbs.
    const id = `${name}-${String(call).padStart(28, '0')}`;
    const targetId = `<${id}@quay.example>`;
    const action = { id, at, actor, tool: 'mail_move', accountId: 'ada', targetId };
    const args = { account_id: 'ada', message_id: targetId, folder: '[not recorded]' };
    const request = {
      kind: 'request',
      id: `r-${id}`,
      at,
      method: 'POST',
      path: '/mail/move',
      tool: 'mail_move',
      actor,
    };
    const lines = [
      { ...action, outcome: 'started', ...caller, args },
      { ...action, outcome: 'ok', ...caller },
      { ...request, ...caller, outcome: 'ok', status: 200, actionId: id },
    ].map((row) => `${JSON.stringify(row)}\n`);
    // The rows hold ASCII characters alone, so the length of the strings is also their size in
    // bytes.
    sizeBytes += lines.join('').length;
    // Checked before the rows are added: a call that would pass the limit is left out with its
    // three rows, and the file ends on a whole call at or just below the limit.
    if (sizeBytes > AGENT_AUDIT_MAX_BYTES) return rows.join('');
    rows.push(...lines);
  }
}
