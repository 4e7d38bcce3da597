/** Writes what the assistant does into the log that also has what agents did, and whatever else comes by its executor. */
import { fieldsOf } from '../../../bridge/values.ts';
import { failureText } from '../../shared/failureText.ts';
import type { MailToolRequest, MailToolResult } from '../auth/toolRequest.ts';
import { READ_TOOLS } from '../mailTools/toolClasses.ts';
import { failed } from '../mailTools/toolFailure.ts';
import { failureOf } from '../mailTools/toolResult.ts';
import type { AgentJournals } from './agentJournals.ts';
import { keepOutcome, outcomeOf } from './toolCalls.ts';

/** Requests for diagnostics are named so. */
const whoAsks = ({ id }: MailToolRequest) => (id.startsWith('diag-') ? 'diagnostics' : 'assistant');

export const createAssistantRecord =
  (journals: Pick<AgentJournals, 'open'>, log: (line: string) => void) =>
  async (request: MailToolRequest, run: () => Promise<MailToolResult>): Promise<MailToolResult> => {
    const { tool, args } = request;
    // It reads so much that nothing else would be left in the log.
    if (READ_TOOLS.has(tool)) return run();
    const { actions } = await journals.open();
    const actor = whoAsks(request);
    let actionId: string;
    try {
      if (!actions) throw new Error('it is not available');
      actionId = actions.begin(actor, tool, fieldsOf(args), { scope: actor, sessionId: null });
    } catch (error) {
      log(`action of ${actor} not begun: ${failureText(error, 'unknown')}`);
      return failureOf(request, failed(`${tool}: the log of what agents do can’t be written; nothing was done`));
    }
    const result = await run();
    keepOutcome(actions, actionId, outcomeOf(result), result, log);
    return result;
  };
