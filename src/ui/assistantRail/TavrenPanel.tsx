/** Signs in to Tavren, and then chats with its assistant. */
import { useEffect, useState } from 'react';
import { useTavrenSession } from '../tavrenSession/tavrenSession.ts';
import { TavrenAccount } from '../tavrenSession/TavrenAccount.tsx';
import { ChatView } from './ChatView.tsx';
import { goOnInRail } from './railPlace.ts';

export interface TavrenPanelProps {
  /** False while nobody knows whether the cloud would take the sign-in. */
  platformSessionUsable?: boolean;
  /** What one has typed to sign in doesn't wait for whoever opens it next. */
  isOpen?: boolean;
}

export function TavrenPanel({ platformSessionUsable = true, isOpen = true }: TavrenPanelProps) {
  const { signedIn, probed, probeFailed, sessionLapse, hasBeenSignedIn, isFormWanted } = useTavrenSession();
  const isKnown = signedIn || probed || probeFailed;
  useEffect(goOnInRail, [isKnown, signedIn]);
  // A session that ends by itself takes the field from nobody who is writing.
  const hasEnded = !signedIn && hasBeenSignedIn && sessionLapse !== null && !isFormWanted;
  const place = signedIn ? 'chat' : hasEnded ? 'ended chat' : 'form';
  const [typed, setTyped] = useState({ text: '', isLeft: false, place });
  if (typed.place !== place) {
    // What stood there when the session ended waits for the same person. A sign-out leaves nothing.
    const text = typed.place === 'chat' && place === 'form' ? '' : typed.text;
    setTyped({ text, isLeft: typed.isLeft || place === 'form', place });
  }
  if (signedIn || hasEnded) {
    return (
      <ChatView
        isSessionUsable={platformSessionUsable}
        hasEnded={hasEnded}
        typed={typed}
        onType={(text) => setTyped({ text, isLeft: false, place })}
      />
    );
  }
  // The form would be taken away again from whoever has just begun to type.
  if (!isKnown || !isOpen) return null;
  return (
    <div className="assistant-sign-in">
      <TavrenAccount />
    </div>
  );
}
