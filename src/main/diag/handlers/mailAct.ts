/** Runs one tool of the assistant's that sends nothing, through the same executor, with all its questions and limits. */
import { isNonEmptyText, isRecord } from '../../../../bridge/values.ts';
import type { MailToolRunner } from '../../auth/toolRequest.ts';
import type { DiagHandler } from '../diagContext.ts';
import { json } from '../router.ts';
import { parseJson } from './requestBody.ts';

export type MailActSeam = MailToolRunner;

const READS = [
  'mail_list_threads',
  'mail_get_thread',
  'mail_search',
  'mail_search_messages',
  'mail_get_message',
  'mail_list_accounts',
  'settings_get',
  'cal_list_events',
  'cal_get_event',
  'cal_meeting_brief',
];
const REVERSIBLE_WRITES = ['mail_compose_draft', 'mail_reply', 'mail_forward', 'mail_mark_read', 'mail_flag'];
/** The user is asked before each. */
const CONFIRMED_WRITES = [
  'mail_archive',
  'mail_move',
  'mail_label',
  'mail_create_folder',
  'mail_rename_folder',
  'mail_delete_folder',
];
/**
 * Nothing outside this list is run. A tool that needs the user's yes belongs in CONFIRMED_WRITES,
 * since that list also turns on the guard against duplicates.
 */
export const ALLOWED_TOOLS: readonly string[] = [...READS, ...REVERSIBLE_WRITES, ...CONFIRMED_WRITES];

/**
 * Checked before ALLOWED_TOOLS, to answer 403 'blocked_tool' where an unknown name gets a 400.
 */
export const BLOCKED_TOOLS: readonly string[] = [
  'mail_send_draft',
  'mail_rsvp',
  'account_add',
  'account_remove',
  'cal_create_event',
  'cal_update_event',
  'cal_delete_event',
];

/**
 * Measured over the whole body in bytes, not characters: 131072 still passes, 131073 is a 413.
 */
export const MOST_ARGUMENT_BYTES = 131_072;
const EXPIRES_AFTER_MS = 60_000;

/**
 * Shared by all requests of the process. It keeps the ids of two calls in the same millisecond
 * apart.
 */
let requests = 0;
/** Those that wait for the user's yes. */
const inFlight = new Set<string>();

export const makeRegisterMailAct =
  (seam: MailActSeam | null): DiagHandler =>
  (router) => {
    router.add('POST', '/mail/act', async (_request, response, { body }) => {
      const refuse = (status: number, error: string, detail?: string) =>
        json(response, status, { ok: false, error, ...(detail !== undefined && { detail }) });
      // Without a seam the route still exists and says why it does nothing, before it looks at the
      // body.
      if (!seam) {
        const detail = 'set TAVREN_MAIL_DIAG_ALLOW_WRITES=1 to enable agentic mail actions';
        return refuse(403, 'capability_disabled', detail);
      }
      if (Buffer.byteLength(body) > MOST_ARGUMENT_BYTES) return refuse(413, 'body_too_large');
      // Broken JSON and a literal `null` both end as 'bad_json'. An empty body parses as {} and
      // fails later as 'bad_tool'.
      const parsed = parseJson(body) ?? null;
      if (parsed === null) return refuse(400, 'bad_json');
      // The default fills in only for a missing `args`; an explicit null goes on to the record
      // check.
      const { tool, args = {} } = isRecord(parsed) ? parsed : {};
      if (!isNonEmptyText(tool)) return refuse(400, 'bad_tool', 'body.tool (string) required');
      if (!isRecord(args)) return refuse(400, 'bad_args', 'body.args must be an object');
      if (BLOCKED_TOOLS.includes(tool)) {
        const detail = `${tool} is not permitted on the diagnostic surface (send / account / calendar-write are structurally excluded)`;
        return refuse(403, 'blocked_tool', detail);
      }
      if (!ALLOWED_TOOLS.includes(tool)) {
        return refuse(400, 'unknown_or_unsupported_tool', `tool must be one of: ${ALLOWED_TOOLS.join(', ')}`);
      }

      const now = Date.now();
      requests += 1;
      // Only tools that ask the user get a key, for example `mail_archive:{}` when no arguments
      // came. Reads and reversible writes may run side by side with identical arguments.
      const key = CONFIRMED_WRITES.includes(tool) ? `${tool}:${JSON.stringify(args)}` : null;
      if (key !== null && inFlight.has(key)) {
        const detail = 'an identical confirm-gated action is already awaiting confirmation';
        return refuse(409, 'duplicate_in_flight', detail);
      }
      // No await lies between the lookup and this line, so two identical requests can't both get
      // past it.
      if (key !== null) inFlight.add(key);
      const asking = new AbortController();
      // Nobody would hear what came of it, and the user would be asked for nothing.
      response.once('close', () => asking.abort());
      try {
        const {
          success,
          output,
          error = null,
        } = await seam.execute({
          id: `diag-${requests}`,
          correlation_id: `diag-mail-act-${now}`,
          tool_use_id: `diag-${now}-${requests}`,
          tool,
          surface: 'mail',
          args,
          expires_at: new Date(now + EXPIRES_AFTER_MS).toISOString(),
          signal: asking.signal,
        });
        // The await keeps the key taken until the answer is written. A tool that fails in an
        // orderly way is still a 200, with `ok` false.
        return await json(response, 200, { ok: success, tool, output, error });
      } finally {
        // Runs after a throw too; a key left behind would refuse the same action with 409 until
        // the program starts again.
        if (key !== null) inFlight.delete(key);
      }
    });
  };
