/** Ties this window's letters to what the page knows of mailboxes and settings, and to the main process. */
import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import { KEEP_AGAIN_EVENT, type KeepAgainEvent } from '../../../bridge/compose.ts';
import { isPlatformShapedAccountId } from '../../engine/accounts.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { getBridge } from '../bridge/bridge.ts';
import { onMailboxRemoved } from '../mailboxRemovals.ts';
import { LAST_SAVE_EVENT, type LastSave } from '../../shared/compose/lastSave.ts';
import { UNSAVED_WORK_EVENT, type NameUnsaved } from '../../shared/unsavedWork.ts';
import type { MailTasks } from '../mailTasks.ts';
import { settingsStore, useSettings } from '../settingsStore.ts';
import { readAccountComposeFormat, readUndoSendDelayMs } from './composePrefs.ts';
import type { ComposerFacts } from './composerSession.ts';
import { createLetterDesk, type LetterDesk, type LetterDeskPorts } from './letterDesk.ts';
import { cleanForSending } from './outgoingMarkup.ts';
import { typedAhead } from './typedAhead.ts';

/** Tells this window's versions of a letter from another's. */
const WRITER_ID = crypto.randomUUID();

/**
 * `tasks`, `isAlone` and `offerUndo` are read once, when the desk is made. The two mailbox lookups
 * and `onCleared` are taken from the latest render instead.
 */
export interface LetterDeskOptions {
  tasks: Pick<MailTasks, 'run'>;
  /** The one that the user looks at alone, if there is one: a new letter leaves from there. */
  mailboxInView(): string | null;
  /** And from there where all are in view. */
  mailboxOfOpenMail?(): string | undefined;
  /** Nothing but the letter is in this window. */
  isAlone?: boolean;
  offerUndo?: LetterDeskPorts['offerUndo'];
  onCleared(isByItself: boolean): void;
}

/**
 * One desk is made in the first render and kept, and later renders reach it in two ways: `know`
 * brings it new facts, and effect events look up the current options. The effects below pass on
 * what the bridge, the mailbox removals and the window report.
 */
export function useLetterDesk(options: LetterDeskOptions): LetterDesk {
  const { accounts, activeAccountId } = useAccounts();
  const { settings, isStored } = useSettings();
  const { signatures, lastIdentity } = settings;
  // A new object only when one of the listed values changes, since each new one makes the effect
  // below call `desk.know` again.
  const facts = useMemo(
    (): ComposerFacts => ({
      accounts,
      signatures,
      lastIdentity: isStored ? lastIdentity : undefined,
      // Looked up at each call, so the memo holds no format that could grow old.
      formatOf: (accountId) => readAccountComposeFormat(accountId).format,
    }),
    [accounts, signatures, lastIdentity, isStored],
  );
  const mailboxOfNewLetter = useEffectEvent(() => {
    // The last one in there was written from last.
    const lastWriter = Object.keys(lastIdentity).findLast((id) => accounts.some(({ accountId }) => accountId === id));
    const openId = options.mailboxOfOpenMail?.();
    // Only an explicit `false` rules a mailbox out; one without a word on `writable` will do.
    const reader = accounts.find(({ accountId, writable }) => accountId === openId && writable !== false);
    // The mailbox in view goes first, then that of the open mail, then the last writer that still
    // has an account, then the active account. With the keys a, b, c in `lastIdentity` and c no
    // longer among the accounts, the last writer is b.
    return options.mailboxInView() ?? reader?.accountId ?? lastWriter ?? activeAccountId;
  });
  const onCleared = useEffectEvent(options.onCleared);
  const [desk] = useState(() => {
    const bridge = getBridge();
    return createLetterDesk(
      {
        bridge,
        desk: bridge.compose,
        marks: bridge.compose,
        undoWindowMs: readUndoSendDelayMs,
        runTask: options.tasks.run,
        sanitize: cleanForSending,
        writerId: WRITER_ID,
        activeAccountId: () => mailboxOfNewLetter(),
        canFold: options.isAlone !== true,
        offerUndo: options.offerUndo,
        onCleared: (isByItself) => onCleared(isByItself),
        typedAhead,
        isPlatformSend: isPlatformShapedAccountId,
        // The account is taken out before it is added, because a key that is merely overwritten
        // keeps its old place and `findLast` above would then find another. From a, b a letter
        // sent from a leaves b, a.
        rememberSender: (accountId, address) =>
          void settingsStore.update(({ lastIdentity }) => {
            // The latest one stands last.
            const others = Object.entries(lastIdentity).filter(([id]) => id !== accountId);
            return { lastIdentity: Object.fromEntries([...others, [accountId, address]]) };
          }),
      },
      facts,
    );
  });
  useEffect(() => desk.know(facts), [desk, facts]);
  // `hear` is handed over without its object, and what `onDraftNews` returns serves as the
  // cleanup.
  useEffect(() => getBridge().compose.onDraftNews(desk.hear), [desk]);
  useEffect(
    () =>
      getBridge().live.onEngineEvent((event) => {
        if (event.event === 'draft_gone') desk.noteGone(event.account_id, event.draft_id);
      }),
    [desk],
  );
  // Without a `movedTo` there is no mailbox to follow, and the desk is not told.
  useEffect(
    () => onMailboxRemoved((accountId, movedTo) => movedTo !== undefined && desk.followMailbox(accountId, movedTo)),
    [desk],
  );
  useEffect(() => {
    const keep = () => desk.keepLastWords();
    // Cancelling `beforeunload` holds up the closing, so it is done only while the desk is holding
    // something or has unsaved work.
    const askToStay = (event: Event) => (desk.isHolding() || desk.hasUnsaved()) && event.preventDefault();
    // The event carries a function as its `detail`. It is called during the dispatch, so whoever
    // sent the event has the result as soon as `dispatchEvent` returns.
    const save = (event: Event) => (event as CustomEvent<LastSave>).detail(desk.saveRest());
    const name = (event: Event) => (event as CustomEvent<NameUnsaved>).detail(desk.unsavable());
    // Here `detail` is a list, to which each listener can add its own answer.
    const keepAgain = (event: Event) => void (event as KeepAgainEvent).detail.push(desk.keepAgain());
    // The letter may be open in the window that comes next.
    window.addEventListener('blur', keep);
    window.addEventListener('pagehide', keep);
    window.addEventListener(LAST_SAVE_EVENT, save);
    window.addEventListener(UNSAVED_WORK_EVENT, name);
    window.addEventListener(KEEP_AGAIN_EVENT, keepAgain);
    window.addEventListener('beforeunload', askToStay);
    // Removal works only with the very functions that were added, hence the constants above.
    return () => {
      window.removeEventListener('blur', keep);
      window.removeEventListener('pagehide', keep);
      window.removeEventListener(LAST_SAVE_EVENT, save);
      window.removeEventListener(UNSAVED_WORK_EVENT, name);
      window.removeEventListener(KEEP_AGAIN_EVENT, keepAgain);
      window.removeEventListener('beforeunload', askToStay);
    };
  }, [desk]);
  return desk;
}
