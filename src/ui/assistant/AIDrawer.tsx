/** Tells what a conversation is about, and in which words its messages say so. The click that opens it asks for that. */
import { useEffect, useEffectEvent, useId, useRef, useState } from 'react';
import type { Citation, TavrenConnector, ThreadSummariseResponse } from '../../connector/connector.ts';
import { Button, IconButton } from '../design/Button.tsx';
import { moveFocus } from '../focus.ts';
import { useFocusTrap } from '../useFocusTrap.ts';
import { ConfidenceDots } from './ConfidenceDots.tsx';
import { SummaryBody } from './SummaryBody.tsx';
import { summarise, type Summary } from './threadSummary.ts';

export interface AIDrawerProps {
  connector: TavrenConnector;
  threadId: string;
  title: string;
  onClose(): void;
  /** Opens the message that the words are from, and without any the conversation. */
  onOpenSource?: ((citation?: Citation) => void) | undefined;
}

/**
 * useSummary decides which state is shown, and SummaryBody words it. Sources join only a ready
 * answer, and the retry button only a failure. Without onOpenSource the footer goes and the quotes
 * become plain text.
 */
export function AIDrawer({ connector, threadId, title, onClose, onOpenSource }: AIDrawerProps) {
  const drawerRef = useRef<HTMLElement>(null);
  const titleId = useId();
  const { summary, askAgain } = useSummary(connector, threadId);
  // The section itself takes the first focus, which its tabIndex of -1 permits without making it a
  // stop for the Tab key.
  useFocusTrap(drawerRef, { onClose, initialFocus: drawerRef });
  return (
    <section
      ref={drawerRef}
      className="ai-drawer"
      role="dialog"
      aria-modal="true"
      aria-labelledby={titleId}
      tabIndex={-1}
      data-state={summary.kind}
    >
      <header>
        <h2 id={titleId} dir="auto">
          {title}
        </h2>
        <IconButton icon="close" label="Close" shortcut="Esc" onClick={onClose} />
      </header>
      <div>
        <SummaryBody summary={summary} />
        {summary.kind === 'ready' && <Sources {...summary.answer} onOpenSource={onOpenSource} />}
        {summary.kind === 'error' && (
          <Button
            size="small"
            onClick={() => {
              // The button goes with the failure.
              moveFocus(drawerRef.current);
              // Raises the turn, so the next render shows 'loading' and unmounts this button.
              // Focus has to be moved before that, or it would be lost from the dialog.
              askAgain();
            }}
          >
            Try again
          </Button>
        )}
      </div>
      {onOpenSource && (
        <footer>
          <Button onClick={() => onOpenSource()}>Open the conversation</Button>
        </footer>
      )}
    </section>
  );
}

function Sources({
  citations,
  confidence,
  onOpenSource,
}: Omit<ThreadSummariseResponse, 'summary'> & Pick<AIDrawerProps, 'onOpenSource'>) {
  // Counts messages, not quotes: two citations from m1 and one from m2 read "From 2 messages"
  // above three quotes.
  const count = new Set(citations.map(({ messageId }) => messageId)).size;
  return (
    <>
      <p className="summary-sure">
        <ConfidenceDots level={confidence} />
        {count > 0 && (count === 1 ? 'From 1 message' : `From ${count} messages`)}
      </p>
      <section className="citations" aria-label="Citations">
        <h3>Sources</h3>
        {citations.map((citation, index) => {
          // Trimmed so that the quotation marks stand right against the words.
          const quote = `“${citation.quote.trim()}”`;
          return onOpenSource ? (
            // oxlint-disable-next-line react/no-array-index-key -- they never change their order
            <button key={index} type="button" dir="auto" onClick={() => onOpenSource(citation)}>
              {quote}
            </button>
          ) : (
            // oxlint-disable-next-line react/no-array-index-key -- the same
            <blockquote key={index} dir="auto">
              {quote}
            </blockquote>
          );
        })}
        {citations.length === 0 && <p>This summary names none.</p>}
        {citations.length > 0 && onOpenSource && <p>Open a source to check the summary against it.</p>}
      </section>
    </>
  );
}

/** An answer for another conversation is dropped. Another connector asks nothing anew, since nobody clicked. */
function useSummary(connector: TavrenConnector, threadId: string): { summary: Summary; askAgain(): void } {
  // Grows with each retry, so that the same thread makes a new question. A change of thread does
  // not reset it.
  const [turn, setTurn] = useState(0);
  // Thread t1 gives "0 t1" at first and "1 t1" after a retry. Either part changing runs the effect
  // again.
  const question = `${turn} ${threadId}`;
  // Kept together with its question, so that a render can tell whether the answer still belongs to
  // what is shown.
  const [answer, setAnswer] = useState<{ question: string; summary: Summary }>();
  // Reads the connector of the latest render without making it a dependency of the effect. A retry
  // therefore goes to the connector of that moment.
  const ask = useEffectEvent(() => summarise(connector, threadId));
  useEffect(() => {
    let isAwaited = true;
    void ask().then((summary) => {
      // Here, nothing else tells how to get its text.
      const shown = summary.kind === 'unavailable' ? { ...summary, kind: 'error' as const } : summary;
      // Once the thread or the turn has changed, or the drawer is gone, a late answer is ignored
      // here. The request itself is not cancelled.
      if (isAwaited) setAnswer({ question, summary: shown });
    });
    // void keeps the arrow function from returning the assigned false.
    return () => void (isAwaited = false);
  }, [question]);
  // Compared while rendering, so the first render after a change already says 'loading' and never
  // shows the old summary under the new title.
  const summary: Summary = answer?.question === question ? answer.summary : { kind: 'loading' };
  return { summary, askAgain: () => setTurn(turn + 1) };
}
