/** The page of a window that holds one letter and nothing else. */
import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { getBridge } from '../bridge/bridge.ts';
import { Button } from '../design/Button.tsx';
import { ErrorBoundary } from '../design/ErrorBoundary.tsx';
import { createMailTasks } from '../mailTasks.ts';
import { mountOneReplayer } from '../outbox/replayer.ts';
import { Composer } from '../composer/Composer.tsx';
import { useComposerHostHotkeys } from '../composer/composerHost.ts';
import { typedAhead } from '../composer/typedAhead.ts';
import { useLetterDesk } from '../composer/useLetterDesk.ts';
import { OpenTavrenAccount } from '../tavrenSession/OpenTavrenAccount.tsx';

export interface ComposerWindowRootProps {
  draftId: string;
}

const closeWindow = () => window.close();

export function ComposerWindowRoot({ draftId }: ComposerWindowRootProps) {
  // The initializer runs once per mount, so the tasks keep their identity and the effects and the
  // desk that depend on them are not set up again with each render.
  const [tasks] = useState(() => {
    const { executeTask, onEngineEvent } = getBridge().live;
    return createMailTasks({ onCommand: executeTask, onEngineEvent });
  });
  useEffect(() => tasks.follow(), [tasks]);
  useEffect(() => mountOneReplayer(getBridge()), []);
  // Nothing of the letter: the browser writes down what its windows are called.
  useEffect(() => void (document.title = 'New message'), []);
  useComposerHostHotkeys();
  const { accounts, accountStatuses } = useAccounts();
  // The desk works without a mailbox in view, and the window closes as soon as the desk reports
  // that it is cleared.
  const desk = useLetterDesk({ tasks, mailboxInView: () => null, isAlone: true, onCleared: closeWindow });
  const letter = useSyncExternalStore(desk.subscribe, () => desk.snapshot().unfolded);
  /** Once it is on its way nothing in it has the focus. */
  const closeByKey = useEffectEvent(({ key, target, defaultPrevented }: KeyboardEvent) => {
    // The key counts only when nothing has the focus, which makes the body its target, and when no
    // other handler has already used it. With a letter in hand and the cursor in a field, Escape
    // does nothing here.
    if (letter && key === 'Escape' && target === document.body && !defaultPrevented) void desk.close(letter);
  });
  // Registered once for the life of the window; the effect event still sees the letter of the
  // latest render, so no new listener is needed when it changes.
  useEffect(() => {
    const press = (event: KeyboardEvent) => closeByKey(event);
    document.addEventListener('keydown', press);
    return () => document.removeEventListener('keydown', press);
  }, []);
  // Tells "not looked yet" from "nothing found". Without it the notice about an empty window would
  // show while the drafts are still being read.
  const [isSearched, setSearched] = useState(false);
  useEffect(() => {
    const look = async () => {
      // A failed read is turned into the same shape as a refusal, so it ends in the notice instead
      // of a page that stays blank.
      const kept = await getBridge()
        .compose.keptDrafts()
        .catch(() => ({ ok: false }) as const);
      const draft = kept.ok ? kept.drafts.find((one) => one.draftId === draftId) : undefined;
      // A letter that the desk has unfolded in the meantime is not replaced by the stored draft.
      if (draft && !desk.snapshot().unfolded) desk.takeOver(draft);
      setSearched(true);
    };
    void look();
  }, [desk, draftId]);

  return (
    <>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- hears when the cursor stands in the letter */}
      <main className="composer-window" onFocus={typedAhead.deliver}>
        {letter ? (
          <ErrorBoundary label="Composer" draftText={letter.session.text}>
            <Composer letter={letter} accounts={accounts} statuses={accountStatuses} desk={desk} />
          </ErrorBoundary>
        ) : (
          isSearched && (
            <div className="composer-window-empty">
              <p role="status">No draft is open in this window.</p>
              <Button onClick={closeWindow}>Close window</Button>
            </div>
          )
        )}
      </main>
      <OpenTavrenAccount />
    </>
  );
}
