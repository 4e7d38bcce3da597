/** Fetches what this computer lacks of the open conversation, and says how that goes until there is something to read. */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { EnsureThreadBodiesResult } from '../../../../bridge/reader.ts';
import type { MessageModel } from '../../../engine/mail.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { useOnceConnected } from '../../onceConnected.ts';
import { readerMessageFromModel, type ReaderMessageVM } from '../../message/viewModels.ts';

export type BodyFetchFailure = Extract<EnsureThreadBodiesResult, { ok: false }>['reason'];
export type ReaderBodyFetchState =
  | { kind: 'idle' }
  | { kind: 'downloading' }
  | { kind: 'failed'; reason: BodyFetchFailure };

export const BODY_IDLE: ReaderBodyFetchState = { kind: 'idle' };
export const BODY_DOWNLOADING: ReaderBodyFetchState = { kind: 'downloading' };
const failed = (reason: BodyFetchFailure): ReaderBodyFetchState => ({ kind: 'failed', reason });

/** Whoever only passes by asks for nothing. */
const ENSURE_BODIES_DEBOUNCE_MS = 150;
const ENSURE_BODIES_POLL_MS = 2000;
const ENSURE_BODIES_MAX_POLLS = 15;

export const isBodyNotDownloaded = ({ bodyHtml, bodyText }: Pick<ReaderMessageVM, 'bodyHtml' | 'bodyText'>): boolean =>
  bodyHtml === null && bodyText === null;

/** Gmail messages that were stored before their separate parts were fetched may lack the HTML that they have. */
export const vmOwesHtmlRecheck = (threadId: string, { bodyHtml, bodyText, bodyRev }: ReaderMessageVM): boolean =>
  threadId.startsWith('gml/') && bodyHtml === null && bodyText !== null && bodyRev === 0;

export interface BodyDownloadBridge {
  ensureThreadBodies?(threadId: string): Promise<EnsureThreadBodiesResult>;
  getThreadMessages?(threadId: string): Promise<MessageModel[]>;
}

export const overlayKey = (accountId: string, messageId: string): string => JSON.stringify([accountId, messageId]);
export type BodyOverlays = ReadonlyMap<string, ReaderMessageVM>;
const NO_OVERLAYS: BodyOverlays = new Map();

interface DownloadRun {
  threadId: string;
  bridge: BodyDownloadBridge;
  /** Every body is there, and only a better one may exist: nobody is told of the search for it. */
  isSilent: boolean;
  shown(): readonly ReaderMessageVM[];
  onState(state: ReaderBodyFetchState): void;
  onRead(overlays: BodyOverlays): void;
  wait(ms: number): Promise<void>;
  isCancelled(): boolean;
}

export async function downloadThreadBodies(run: DownloadRun): Promise<void> {
  const { threadId, bridge, isSilent, shown, isCancelled } = run;
  const end = (state: ReaderBodyFetchState) => {
    if (!isCancelled() && !isSilent) run.onState(state);
  };
  await run.wait(ENSURE_BODIES_DEBOUNCE_MS);
  for (let poll = 0; !isCancelled(); poll++) {
    const answer = await bridge.ensureThreadBodies!(threadId).catch((): EnsureThreadBodiesResult => ({
      ok: false,
      reason: 'error',
      message: 'the mail engine did not answer',
    }));
    if (isCancelled()) return;
    if (!answer.ok) return end(failed(answer.reason));
    // With nothing left to fetch, what was missing a moment ago has come by itself.
    if (answer.fetched > 0 || answer.pending === 0 || isSilent) {
      const models = await bridge.getThreadMessages?.(threadId).catch(() => undefined);
      if (isCancelled()) return;
      if (!models) return end(failed('error'));
      const overlays = new Map(
        models.map((model) => [overlayKey(model.account_id, model.message_id), readerMessageFromModel(model)]),
      );
      const freshOf = ({ accountId, messageId }: ReaderMessageVM) => overlays.get(overlayKey(accountId, messageId));
      const hasBetter = shown().some((message) => {
        const fresh = freshOf(message);
        return vmOwesHtmlRecheck(threadId, message) && fresh && !vmOwesHtmlRecheck(threadId, fresh);
      });
      if (hasBetter || (!isSilent && overlays.size > 0)) run.onRead(overlays);
      if (isSilent) return;
      const isComplete = shown().every((message) => {
        const fresh = freshOf(message);
        return !isBodyNotDownloaded(message) || (fresh !== undefined && !isBodyNotDownloaded(fresh));
      });
      if (isComplete) return end(BODY_IDLE);
    }
    if (answer.pending === 0 || poll >= ENSURE_BODIES_MAX_POLLS) return end(failed('error'));
    await run.wait(ENSURE_BODIES_POLL_MS);
  }
}

/** The message with its text, fetched if need be. Undefined where it can't be had, or nobody waits for it any more. */
export async function withBody(
  threadId: string,
  message: ReaderMessageVM,
  bridge: BodyDownloadBridge,
  isCancelled: () => boolean = () => false,
): Promise<ReaderMessageVM | undefined> {
  if (!isBodyNotDownloaded(message)) return message;
  let read: ReaderMessageVM | undefined;
  await downloadThreadBodies({
    threadId,
    bridge,
    isSilent: false,
    shown: () => [message],
    onState: () => {},
    onRead: (overlays) => (read = overlays.get(overlayKey(message.accountId, message.messageId))),
    wait: (ms) => new Promise((resolve) => setTimeout(resolve, ms)),
    isCancelled,
  });
  return read && !isBodyNotDownloaded(read) ? read : undefined;
}

function withOverlays(threadId: string, messages: readonly ReaderMessageVM[], overlays: BodyOverlays) {
  if (overlays.size === 0) return messages;
  return messages.map((message) => {
    const fresh = overlays.get(overlayKey(message.accountId, message.messageId));
    const isWanting = isBodyNotDownloaded(message) || vmOwesHtmlRecheck(threadId, message);
    return fresh && isWanting
      ? { ...message, ...fresh, accountEmail: message.accountEmail, time: message.time }
      : message;
  });
}

export interface ThreadBodyDownload {
  messages: readonly ReaderMessageVM[];
  state: ReaderBodyFetchState;
  retry(): void;
}

export function useThreadBodyDownload(
  rawThreadId: string | undefined,
  given: readonly ReaderMessageVM[],
  onBodiesDownloaded?: () => void,
): ThreadBodyDownload {
  const threadId = rawThreadId ?? '';
  const [attempt, setAttempt] = useState(0);
  const [stored, setStored] = useState({ threadId, overlays: NO_OVERLAYS });
  const [status, setStatus] = useState<{ key: string; state: ReaderBodyFetchState }>();
  const overlays = stored.threadId === threadId ? stored.overlays : NO_OVERLAYS;
  const messages = useMemo(() => withOverlays(threadId, given, overlays), [threadId, given, overlays]);

  const bridge = getBridge().live as BodyDownloadBridge;
  // One that joins is asked for anew: what was said of the others is not said of it.
  const [wanted, setWanted] = useState<ReadonlySet<string>>(new Set());
  const missing = messages.filter(isBodyNotDownloaded).map(({ messageId }) => messageId);
  if (missing.some((messageId) => !wanted.has(messageId))) setWanted(new Set([...wanted, ...missing]));
  const isMissing = missing.length > 0;
  const key = `${threadId}\0${attempt}\0${wanted.size}`;
  const owesRecheck = messages.some((message) => vmOwesHtmlRecheck(threadId, message));
  const isAvailable = threadId !== '' && typeof bridge.ensureThreadBodies === 'function';

  const latest = useRef({ messages, onBodiesDownloaded });
  useEffect(() => {
    latest.current = { messages, onBodiesDownloaded };
  });

  useEffect(() => {
    if (!isAvailable || !(isMissing || owesRecheck)) return undefined;
    const cancelled = new AbortController();
    void downloadThreadBodies({
      threadId,
      bridge: getBridge().live,
      isSilent: !isMissing,
      shown: () => latest.current.messages,
      onState: (state) => setStatus({ key, state }),
      onRead(read) {
        setStored((before) => ({
          threadId,
          overlays: before.threadId === threadId ? new Map([...before.overlays, ...read]) : read,
        }));
        latest.current.onBodiesDownloaded?.();
      },
      wait: (ms) => waitFor(ms, cancelled.signal),
      isCancelled: () => cancelled.signal.aborted,
    });
    return () => cancelled.abort();
  }, [threadId, key, isMissing, owesRecheck, isAvailable]);

  const state = shownState({ isMissing, isAvailable, status: status?.key === key ? status.state : undefined });
  const retry = useCallback(() => setAttempt((number) => number + 1), []);
  const isOffline = state.kind === 'failed' && state.reason === 'offline';
  useOnceConnected(messages[0]?.accountId, isOffline ? state : undefined, retry);
  return { messages, state, retry };
}

interface StateFacts {
  isMissing: boolean;
  isAvailable: boolean;
  status: ReaderBodyFetchState | undefined;
}

function shownState({ isMissing, isAvailable, status }: StateFacts): ReaderBodyFetchState {
  if (!isMissing) return BODY_IDLE;
  if (!isAvailable) return failed('unsupported');
  // Said to be done, and still nothing to read
  if (status?.kind === 'idle') return failed('error');
  return status ?? BODY_DOWNLOADING;
}

/** Never ends once the run is over: its timer goes with it. */
const waitFor = (ms: number, signal: AbortSignal): Promise<void> =>
  new Promise((resolve) => {
    const timer = setTimeout(resolve, ms);
    signal.addEventListener('abort', () => clearTimeout(timer));
  });
