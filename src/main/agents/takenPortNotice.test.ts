/*
 * Checks when a start that missed its preferred port leads to a message box, and which port that
 * box names. Owners come from a stubbed `ofListener`, so no real port is read, and the fake
 * desktop collects the boxes. `watch` has to come before `tell`, which waits for what `watch`
 * began.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { AgentAccessLiveStatus } from '../../../bridge/agentAccess.ts';
import { createFakeDesktop } from '../../runtime/fakeDesktop.ts';
import type { PortOwner } from './portOwners.ts';
import { createTakenPortNotice } from './takenPortNotice.ts';

test('a start tells of a taken port, unless it is the same user’s', async () => {
  // 7326 is the preferred port throughout. Listening on 7327 means that just 7326 was passed over,
  // so its one owner decides.
  const cases: [listeningPort: number | null, owner: PortOwner, boxes: number][] = [
    [7327, 'somebody_else', 1],
    [7327, 'root', 1],
    [7327, 'nobody', 1],
    [7327, 'unknown', 1],
    [7327, 'this_user', 0],
    [7326, 'somebody_else', 0],
    [null, 'somebody_else', 0],
  ];
  for (const [listeningPort, owner, count] of cases) {
    const { desktop, boxes } = createFakeDesktop({ userData: '' });
    const notice = createTakenPortNotice({
      dialogs: desktop.dialogs,
      window: () => null,
      owners: { ofListener: async () => owner },
    });
    notice.watch(Promise.resolve({ port: 7326, listeningPort } as AgentAccessLiveStatus));
    await notice.tell();
    assert.equal(boxes.length, count, `${listeningPort} ${owner}`);
  }

  const { desktop, boxes } = createFakeDesktop({ userData: '' });
  // With 7328 in use, 7326 and 7327 were passed; the first is the user's own.
  const ofListener = async (port: number) => (port === 7327 ? 'somebody_else' : 'this_user');
  const notice = createTakenPortNotice({ dialogs: desktop.dialogs, window: () => null, owners: { ofListener } });
  notice.watch(Promise.resolve({ port: 7326, listeningPort: 7328 } as AgentAccessLiveStatus));
  await notice.tell();
  assert.match(boxes[0]?.detail ?? '', /has port 7327/, 'a second profile has the preferred port');
});
