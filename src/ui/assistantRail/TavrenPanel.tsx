/** Signs in to Tavren, and then chats with its assistant. */
import { useEffect } from 'react';
import { useTavrenSession } from '../tavrenSession/tavrenSession.ts';
import { TavrenAccount } from '../tavrenSession/TavrenAccount.tsx';
import { ChatView } from './ChatView.tsx';
import { goOnInRail } from './railPlace.ts';

export interface TavrenPanelProps {
  /** False while nobody knows whether the cloud would take the sign-in. */
  platformSessionUsable?: boolean;
}

export function TavrenPanel({ platformSessionUsable = true }: TavrenPanelProps) {
  const { signedIn, probed, probeFailed, sessionLapse, hasBeenSignedIn } = useTavrenSession();
  const isKnown = signedIn || probed || probeFailed;
  useEffect(goOnInRail, [isKnown, signedIn]);
  // A session that ends by itself takes the field from nobody who is writing.
  const hasEnded = !signedIn && hasBeenSignedIn && sessionLapse !== null;
  if (signedIn || hasEnded) return <ChatView isSessionUsable={platformSessionUsable} hasEnded={hasEnded} />;
  // The form would be taken away again from whoever has just begun to type.
  if (!isKnown) return null;
  return (
    <div className="assistant-sign-in">
      <TavrenAccount />
    </div>
  );
}
