/** Says above the mailbox what is wrong with the mail engine, and offers to start it again. */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { getBridge } from '../bridge/bridge.ts';
import { Banner } from '../design/Banner.tsx';
import { Button } from '../design/Button.tsx';
import { createEngineHealthStore, type EngineHealthNotice, type EngineHealthStore } from './engineHealthStore.ts';

/** After a restart of the engine the mailboxes are back in less: that notice would only move the window down and up. */
export const PASSES_WITHIN_MS = 3000;

export interface EngineHealthBannerProps {
  store?: EngineHealthStore;
  /** Settles when the engine runs again. */
  restartEngine?(): Promise<unknown>;
}

export function EngineHealthBanner({ store, restartEngine }: EngineHealthBannerProps) {
  return store ? <CurrentNotice store={store} restartEngine={restartEngine} /> : <PageEngineHealthBanner />;
}

function PageEngineHealthBanner() {
  const [store, setStore] = useState<EngineHealthStore | null>(null);
  useEffect(() => {
    const own = createEngineHealthStore(getBridge().live);
    // oxlint-disable-next-line react/set-state-in-effect -- it listens from its first moment to its last, as the view does
    setStore(own);
    return own.dispose;
  }, []);
  return store && <CurrentNotice store={store} restartEngine={getBridge().live.engineRestart} />;
}

function CurrentNotice({ store, restartEngine }: { store: EngineHealthStore } & EngineHealthBannerProps) {
  const notice = useSyncExternalStore(store.subscribe, store.getNotice);
  const [lastingId, setLastingId] = useState<number | null>(null);
  const passingId = notice?.kind === 'replaying' ? notice.id : null;
  useEffect(() => {
    if (passingId === null) return undefined;
    const timer = setTimeout(setLastingId, PASSES_WITHIN_MS, passingId);
    return () => clearTimeout(timer);
  }, [passingId]);
  if (!notice || (passingId !== null && passingId !== lastingId)) return null;
  return <NoticeBar key={notice.id} notice={notice} onDismiss={store.dismiss} restartEngine={restartEngine} />;
}

interface NoticeBarProps extends Pick<EngineHealthBannerProps, 'restartEngine'> {
  notice: EngineHealthNotice;
  onDismiss(id: number): void;
}

function NoticeBar({ notice, onDismiss, restartEngine }: NoticeBarProps) {
  const { id, kind, fatal, tone, label, message, actionHint, detail } = notice;
  const [isDetailShown, setDetailShown] = useState(false);
  const [restart, setRestart] = useState<'idle' | 'running' | 'failed'>('idle');

  // Success shows itself: the main process then withdraws the notice.
  const startAgain = async () => {
    setRestart('running');
    try {
      await restartEngine?.();
      setRestart('idle');
    } catch {
      setRestart('failed');
    }
  };

  return (
    <Banner
      tone={fatal ? 'danger' : tone}
      role="alert"
      title={label}
      data-fatal={fatal}
      data-tone={tone}
      data-kind={kind}
      onDismiss={fatal ? undefined : () => onDismiss(id)}
      actions={
        <>
          {detail !== null && (
            <Button
              size="small"
              look="quiet"
              aria-expanded={isDetailShown}
              onClick={() => setDetailShown(!isDetailShown)}
            >
              Details
            </Button>
          )}
          {kind === 'stopped' && restartEngine && (
            <Button size="small" isBusy={restart === 'running'} onClick={() => void startAgain()}>
              Restart engine
            </Button>
          )}
        </>
      }
    >
      {message.replace(label, '').trim()} {actionHint && !message.endsWith(actionHint) && actionHint}
      {restart === 'failed' && <p>Restart failed — quit and reopen Tavren Mail.</p>}
      {isDetailShown && <code>{detail}</code>}
    </Banner>
  );
}
