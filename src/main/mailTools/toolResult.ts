/** Makes of what a tool answers what leaves: fenced where others wrote it, and never more than there is room for. */
import { fieldsOf, isRecord } from '../../../bridge/values.ts';
import type { MailToolRequest, MailToolResult, ToolAnswer } from '../auth/toolRequest.ts';
import { jsonInPieces } from '../pace/longJson.ts';
import { fenceToolContent, holdsForeignWords } from './fence.ts';
import { failed, failureIn, type Failed } from './toolFailure.ts';

/** In characters of JSON. A model reads no more, and need not get more. */
export const TOOL_OUTPUT_MAX_CHARS = 80_000;

/** Half of a file is worth nothing: it comes whole or not at all. */
const FILE_TOOLS: ReadonlySet<string> = new Set(['mail_extract_attachment', 'mail_export_raw']);

/**
 * fileMaxChars limits the JSON text of the two file tools, not the size of the file itself. The
 * other tools are held to TOOL_OUTPUT_MAX_CHARS instead.
 */
export interface ResultRules {
  isFenced: boolean;
  fileMaxChars: number;
  audit(note: string): void;
}

const echoOf = ({ id, correlation_id, tool_use_id, tool }: MailToolRequest) => ({
  request_id: id,
  correlation_id,
  tool_use_id,
  tool,
});

/**
 * The error is given twice: as JSON in "output", for those who read only that, and as a plain text
 * in "error".
 */
export const failureOf = (request: MailToolRequest, { error }: Pick<Failed, 'error'>): MailToolResult => ({
  ...echoOf(request),
  success: false,
  output: JSON.stringify({ error }),
  error,
});

export async function resultOf(
  request: MailToolRequest,
  answer: ToolAnswer,
  rules: ResultRules,
): Promise<MailToolResult> {
  // Failures are sorted out before any fencing, so their words leave as they are. That is why they
  // must not quote mail.
  const failure = failureIn(fieldsOf(answer));
  if (failure) return failureOf(request, failure);
  const { tool } = request;
  // JSON.stringify(undefined) yields undefined, which the next line takes for a failure. Turned
  // into null, an empty answer leaves as the text "null" and counts as a success.
  const output = await textOf(tool, answer ?? null, rules);
  if (output === undefined) return failureOf(request, failed('tool result not JSON-serializable'));
  const isFile = FILE_TOOLS.has(tool);
  // Measured after fencing and serializing, so with a limit of 1000 a JSON text of 1001 characters
  // is refused whole. A file within its limit skips cut(), even when it is longer than 80,000
  // characters.
  if (isFile && output.length > rules.fileMaxChars) {
    const what = tool === 'mail_export_raw' ? 'message' : 'attachment';
    return failureOf(request, failed(`${tool}: the ${what} exceeds this surface's output budget`));
  }
  return { ...echoOf(request), success: true, output: isFile ? output : cut(output) };
}

async function textOf(
  tool: string,
  answer: ToolAnswer | null,
  { isFenced, audit }: ResultRules,
): Promise<string | undefined> {
  let data: unknown = answer;
  if (isFenced && holdsForeignWords(tool)) {
    const fenced = fenceToolContent(tool, answer);
    // The note holds the tool and a count only, so no words of a mail get into the audit.
    // Suspicion does not stop the answer.
    if (fenced.scan.suspectValues > 0) audit(`fence tool=${tool} suspected_instructions=${fenced.scan.suspectValues}`);
    ({ data } = fenced);
  }
  try {
    // Ordinary answers are turned into text in one go. File answers can be very long, so they are
    // built in pieces with an await between them.
    if (!FILE_TOOLS.has(tool) || !isRecord(data)) return JSON.stringify(data);
    const pieces: string[] = [];
    for await (const piece of jsonInPieces(data)) pieces.push(piece);
    return pieces.join('');
  } catch {
    // A value that JSON cannot hold, such as a cycle or a BigInt, throws. Undefined lets resultOf
    // answer with a failure instead of rejecting.
    return undefined;
  }
}

/**
 * JSON cut in the middle cannot be parsed, so the first 80,000 characters go as a string into a
 * new, valid object. A text of exactly 80,000 passes unchanged. The result still counts as a
 * success, and "truncated" is what tells the reader.
 */
const cut = (output: string) =>
  output.length <= TOOL_OUTPUT_MAX_CHARS
    ? output
    : JSON.stringify({
        truncated: true,
        error: 'tool output truncated for size/privacy budget',
        preview: output.slice(0, TOOL_OUTPUT_MAX_CHARS),
      });
