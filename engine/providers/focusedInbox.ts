/** Microsoft divides an Inbox into what matters and the rest. A sender can be put into one of them for all mail to come. */
import type { MailTask } from '../../src/engine/tasks.ts';
import { ServerFailure, type AccountSession } from '../types.ts';
import { graphOf } from './graph.ts';
import { ANYTHING, openRoad } from './road.ts';

const WORK_MS = 15_000;

/** Rejects when it is not done. What was said of the same sender before is replaced. */
export async function setFocusedOverride(
  session: AccountSession,
  { sender_address: address, focused }: MailTask<'set_focused_override'>,
): Promise<void> {
  const road = openRoad(session, WORK_MS);
  if (road?.provider !== 'm365') {
    throw new ServerFailure('refused', 'unsupported: this provider has no Focused Inbox');
  }
  await road.ask(`${graphOf(road)}/inferenceClassification/overrides`, ANYTHING, {
    method: 'POST',
    body: { classifyAs: focused ? 'focused' : 'other', senderEmailAddress: { name: address, address } },
  });
}
