/** What came of a button, said beside it. */
import { plainWords } from '../../engine/failures.ts';

export interface Feedback {
  isFault: boolean;
  text: string;
}

export function FeedbackLine({ feedback }: { feedback: Feedback | null }) {
  if (!feedback) return null;
  const { isFault, text } = feedback;
  // A fault goes through plainWords and gets the alert role, which interrupts a screen reader;
  // other text is shown as given and waits its turn.
  return (
    <p className="tavren-feedback" data-fault={isFault || undefined} role={isFault ? 'alert' : 'status'}>
      {isFault ? plainWords(text) : text}
    </p>
  );
}
