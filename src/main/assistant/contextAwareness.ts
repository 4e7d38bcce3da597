/** Tells the cloud which conversation the user looks at, so that it can prepare for that elsewhere. Nobody waits for it. */
import { fieldsOf, isNonEmptyText } from '../../../bridge/values.ts';
import { isSuccess } from '../auth/cloudRequests.ts';
import type { PlatformApiClient } from '../auth/platformApiClient.ts';

/**
 * A second report of the same conversation within these 5000 ms is dropped.
 */
const SAME_FOR_MS = 5000;
const MAX_SUBJECT_LENGTH = 200;

export function createContextAwareness(
  api: Pick<PlatformApiClient, 'postText'>,
  { getJwt, log, now = Date.now }: { getJwt(): string | null; log(line: string): void; now?(): number },
) {
  // Only the latest report is remembered, so going from one conversation to another and back
  // within the five seconds sends three reports.
  let last: { key: string; atMs: number } | undefined;

  async function tell(threadId: string, filename: string): Promise<void> {
    const body = JSON.stringify({ surface: 'mail', app: 'Tavren Mail', doc: { filename } });
    const answer = await api.postText('/api/v1/context/document-opened', body);
    if (!answer.ok) log(`[context-awareness] document-opened failed: ${answer.reason}`);
    else if (!isSuccess(answer.status)) {
      log(`[context-awareness] document-opened HTTP ${answer.status} for thread ${threadId.slice(0, 12)}`);
    }
  }

  return {
    reportThreadFocus(payload: unknown): void {
      const { threadId, subject, accountId } = fieldsOf(payload);
      // An outage of the sign-in is not worth a wait.
      if (!getJwt() || !isNonEmptyText(threadId)) return;
      const key = `${typeof accountId === 'string' ? accountId : ''}:${threadId}`;
      // A dropped report doesn't renew the time: one sent at 0 s silences a repeat at 4 s, but not
      // one at 6 s.
      if (last?.key === key && now() - last.atMs < SAME_FOR_MS) return;
      last = { key, atMs: now() };
      const name = typeof subject === 'string' ? subject.trim().slice(0, MAX_SUBJECT_LENGTH) : '';
      // A missing or blank subject gives way to a name made from the first 32 characters of the
      // thread's id, so the cloud never gets an empty filename.
      void tell(threadId, name || `thread-${threadId.slice(0, 32)}`);
    },
  };
}
