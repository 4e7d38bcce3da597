/** What the mail engine says to a question, and why it isn't asked. */
import type { ClientCommand } from '../../../engine/commands.ts';
import type { EngineEvent } from '../../../engine/events.ts';
import { failureText } from '../../../shared/failureText.ts';
import type { DiagContext } from '../diagContext.ts';
import { json, sendError } from '../router.ts';

export const WHILE_ERASING = 'all local mail is being erased; nothing was done';

/** Answers with what the engine says. */
export async function forwardToEngine(
  { supervisor }: Pick<DiagContext, 'supervisor'>,
  response: Parameters<typeof json>[0],
  command: ClientCommand,
): Promise<void> {
  let event: EngineEvent;
  try {
    event = await supervisor.sendCommand(command);
  } catch (error) {
    return sendError(response, 502, 'engine_error', failureText(error, 'the engine did not answer'));
  }
  return json(response, 200, { command: command.command, event });
}
