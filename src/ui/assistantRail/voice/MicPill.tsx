/** Speaks with Tavren: one holds the button, says what a letter is to say, and finds it in the composer. */
import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react';
import type { TavrenConnector } from '../../../connector/connector.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import { LAST_SAVE_EVENT, type LastSave } from '../../../shared/compose/lastSave.ts';
import { useAssistant } from '../../assistant/aiConnector.ts';
import { MicPillView } from './MicPillView.tsx';
import { portsOfPage } from './voicePorts.ts';
import { createVoiceTurn, type VoicePorts } from './voiceTurn.ts';

const NO_ACCOUNT = 'Voice needs a connected mail account.';
const NO_CLOUD = 'Voice needs the Tavren cloud. Sign in to Tavren to talk.';

export interface MicPillProps {
  connector: TavrenConnector;
  /** The mailbox that letters leave from. */
  accountId?: AccountId | undefined;
  /** What was said is kept as a draft, and not opened. */
  onDraftSaved?(): void;
  ports?: Omit<VoicePorts, 'onDraftSaved'>;
}

export function MicPill({ connector, accountId, onDraftSaved, ports = portsOfPage }: MicPillProps) {
  const { hasCloud } = useAssistant();
  const tellSaved = useEffectEvent(() => onDraftSaved?.());
  const [turn] = useState(() => createVoiceTurn({ ...ports, onDraftSaved: () => tellSaved() }));
  const state = useSyncExternalStore(turn.subscribe, turn.snapshot);
  useEffect(() => {
    const save = (event: Event) => (event as CustomEvent<LastSave>).detail(turn.saveRest());
    window.addEventListener(LAST_SAVE_EVENT, save);
    return () => {
      window.removeEventListener(LAST_SAVE_EVENT, save);
      turn.leave();
    };
  }, [turn]);

  // What was begun goes on all the same.
  const obstacle = state.phase === 'idle' && ((!accountId && NO_ACCOUNT) || (!hasCloud && NO_CLOUD));
  if (obstacle) {
    return (
      <div className="voice">
        <p className="voice-note" role="status">
          {obstacle}
        </p>
      </div>
    );
  }
  return (
    <MicPillView
      state={state}
      onPressStart={() => void turn.press({ connector, accountId: accountId ?? '' })}
      onPressEnd={turn.release}
      onConfirm={() => void turn.confirm()}
      onDecline={() => void turn.decline()}
      onReset={() => void turn.reset()}
    />
  );
}
