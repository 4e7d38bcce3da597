/** Shows the window as it is: its picture, its console, what is open, and, where that was asked for, the answers of code in it. */
import { fieldsOf, isNonEmptyText } from '../../../../bridge/values.ts';
import { failureText } from '../../../shared/failureText.ts';
import type { ConsoleLine } from '../../logs/consoleBuffer.ts';
import type { DiagHandler } from '../diagContext.ts';
import { json } from '../router.ts';
import type { DiagUiStateSnapshot } from '../uiStateSnapshot.ts';
import { parseJson, tailOf } from './requestBody.ts';

export interface DebugSeam {
  saveScreenshot(): Promise<{ path: string; bytes: number; width: number; height: number }>;
  screenshotDataUrl(): Promise<object>;
  /** The newest, the oldest of them first. */
  consoleTail(count: number): ConsoleLine[];
  mainLogTail(count: number): ConsoleLine[];
  uiState(): DiagUiStateSnapshot | null;
  openDevTools(): void;
  closeDevTools(): void;
  /** Absent unless code in the window was allowed. */
  evalJs?(code: string): Promise<unknown>;
}

export const DIAG_EVAL_RESULT_MAX_CHARS = 16_384;
export const MAX_EVAL_CODE_BYTES = 65_536;
const MAX_TAIL = 2000;
const LONGEST_DETAIL = 2000;

/** What leaves the program is never more than somebody can read. */
export function capDiagEvalResult(raw: unknown): unknown {
  if (raw === null || raw === undefined) return raw;
  const cut = (text: string) => ({
    truncated: true,
    error: 'eval_result_truncated',
    preview: text.slice(0, DIAG_EVAL_RESULT_MAX_CHARS),
    original_chars: text.length,
  });
  if (typeof raw === 'string') return raw.length > DIAG_EVAL_RESULT_MAX_CHARS ? cut(raw) : raw;
  let text: string | undefined;
  try {
    text = JSON.stringify(raw);
  } catch {
    // Told below.
  }
  if (text === undefined) return { error: 'eval_result_unserializable' };
  return text.length > DIAG_EVAL_RESULT_MAX_CHARS ? cut(text) : raw;
}

const bounded = (text: string) => (text.length > LONGEST_DETAIL ? `${text.slice(0, LONGEST_DETAIL)}…` : text);

export const makeRegisterDebug =
  (seam: DebugSeam | null): DiagHandler =>
  (router) => {
    type Response = Parameters<typeof json>[0];
    const refuse = (response: Response, status: number, error: string, detail?: string) =>
      json(response, status, { ok: false, error, ...(detail !== undefined && { detail }) });
    const off = (response: Response) =>
      refuse(response, 403, 'capability_disabled', 'set TAVREN_MAIL_DIAG_ALLOW_DEBUG=1 to enable the debug routes');

    router.add('GET', '/debug/screenshot', async (_request, response, { query }) => {
      if (!seam) return off(response);
      try {
        const isInline = query.get('format') === 'base64';
        const shot = await (isInline ? seam.screenshotDataUrl() : seam.saveScreenshot());
        return await json(response, 200, { ok: true, ...shot });
      } catch (error) {
        return refuse(response, 503, 'screenshot_unavailable', failureText(error, 'no picture could be taken'));
      }
    });

    const addTail = (path: string, read: (own: DebugSeam, count: number) => ConsoleLine[]) =>
      router.add('GET', path, (_request, response, { query }) => {
        if (!seam) return off(response);
        const lines = read(seam, tailOf(query.get('tail'), MAX_TAIL));
        return json(response, 200, { ok: true, count: lines.length, lines });
      });
    addTail('/debug/console', (own, count) => own.consoleTail(count));
    addTail('/debug/mainlog', (own, count) => own.mainLogTail(count));

    router.add('GET', '/ui/state', (_request, response) => {
      if (!seam) return off(response);
      const state = seam.uiState();
      return json(response, 200, { ok: true, state: state && { ...state, overlay: state.overlay ?? null } });
    });

    router.add('POST', '/debug/devtools', (_request, response, { body }) => {
      if (!seam) return off(response);
      const { action } = fieldsOf(parseJson(body));
      if (action === 'open') seam.openDevTools();
      else if (action === 'close') seam.closeDevTools();
      else return refuse(response, 400, 'bad_action', "action must be 'open' or 'close'");
      return json(response, 200, { ok: true, action });
    });

    router.add('POST', '/debug/eval', async (_request, response, { body }) => {
      if (!seam) return off(response);
      if (!seam.evalJs) {
        const detail =
          'set TAVREN_MAIL_DIAG_ALLOW_EVAL=1 to enable running code in the window; a packaged program needs TAVREN_MAIL_DIAG_ALLOW_EVAL_PACKAGED=1 as well';
        return refuse(response, 403, 'eval_disabled', detail);
      }
      const parsed = parseJson(body);
      if (parsed === undefined) return refuse(response, 400, 'bad_json');
      const { code } = fieldsOf(parsed);
      if (!isNonEmptyText(code)) return refuse(response, 400, 'bad_code', 'body.code (non-empty string) required');
      if (Buffer.byteLength(code) > MAX_EVAL_CODE_BYTES) return refuse(response, 413, 'code_too_large');
      try {
        return await json(response, 200, { ok: true, result: (await seam.evalJs(code)) ?? null });
      } catch (error) {
        return refuse(response, 200, 'eval_threw', bounded(failureText(error, 'the script failed')));
      }
    });
  };
