/** The summary of the conversation that is read: a chip that asks for it, and the panel that it opens. */
import { useId, useRef, useState, type ReactElement } from 'react';
import type { TavrenConnector } from '../../connector/connector.ts';
import { IconButton } from '../design/Button.tsx';
import { leaveFocus } from '../focus.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { usePlace } from '../place.ts';
import { AiGatedInline } from './AiGatedState.tsx';
import { ConfidenceDots } from './ConfidenceDots.tsx';
import { SummaryBody } from './SummaryBody.tsx';
import { beginSummarise, resetSummaryState, summarise } from './threadSummary.ts';

export const GATED_LABEL = 'AI isn’t connected — connect it in Settings › AI to summarise this thread';

export interface ThreadSummaryPanelProps {
  /** Absent while no assistant is connected. */
  connector?: TavrenConnector | null | undefined;
  threadId: string;
  title: string;
  /** Of the conversation's newest message. */
  newestId?: string | undefined;
}

export interface ThreadSummaryParts {
  chip: ReactElement;
  /** Null until the chip has opened it. */
  panel: ReactElement | null;
}

export function useThreadSummary({
  connector,
  threadId,
  title,
  newestId,
}: ThreadSummaryPanelProps): ThreadSummaryParts {
  const panelId = useId();
  const chipRef = useRef<HTMLButtonElement>(null);
  const panelRef = useRef<HTMLElement>(null);
  const [{ of, ...state }, setState] = useState(() => ({ of: threadId, ...resetSummaryState() }));
  if (of !== threadId) setState({ of: threadId, ...resetSummaryState() });
  const beginHere = usePlace(threadId);
  const [summedUpTo, setSummedUpTo] = useState<string>();
  const { summary } = state;
  // Once an assistant is connected, the panel that asked for one has had its time.
  const isOpen = state.isOpen && (summary !== null || !connector);

  async function ask(): Promise<void> {
    if (!connector) return;
    const isStillHere = beginHere();
    setSummedUpTo(newestId);
    setState((before) => ({ ...before, ...beginSummarise(before) }));
    const answer = await summarise(connector, threadId, summary?.kind === 'ready');
    if (!isStillHere()) return;
    holdHeight(panelRef.current);
    setState((before) => ({ ...before, summary: answer }));
  }
  const show = (isShown: boolean) => setState((before) => ({ ...before, isOpen: isShown }));
  const press = () => {
    if (isOpen) show(false);
    // Why there was none a while ago may no longer be true.
    else if ((summary && summary.kind !== 'error') || !connector) show(true);
    else void ask();
  };

  const chip = (
    <button
      ref={chipRef}
      type="button"
      className={isOpen ? 'msg-chip msg-chip--on' : 'msg-chip'}
      aria-label={`Summarise thread: ${title}`}
      aria-expanded={isOpen}
      aria-controls={panelId}
      // Whoever clicks twice has asked for a summary, and not closed it.
      data-acts-on={isOpen ? 'summary' : 'conversation'}
      onClick={press}
    >
      <TavrenIcon name="ai-marker" />
      <span className="msg-chip-word">Summarise</span>
    </button>
  );
  if (!isOpen) return { chip, panel: null };
  return {
    chip,
    panel: (
      <section
        ref={panelRef}
        id={panelId}
        className="summary-panel"
        aria-label="Summary of this thread"
        data-state={summary?.kind ?? 'gated'}
        data-in-passing
      >
        <header>
          {summary?.kind === 'ready' && (
            <>
              <h3>Summary</h3>
              <ConfidenceDots level={summary.answer.confidence} />
            </>
          )}
          {connector && summary && (
            <IconButton
              icon="refresh"
              size="small"
              isBusy={summary.kind === 'loading'}
              label={`Re-summarise thread: ${title}`}
              onClick={() => void ask()}
            />
          )}
          <IconButton
            icon="close"
            size="small"
            label="Close summary"
            onClick={() => {
              leaveFocus(panelRef.current, chipRef.current);
              show(false);
            }}
          />
        </header>
        {summary?.kind === 'ready' && summedUpTo !== newestId && (
          <p className="summary-state" role="status">
            A message has come since that isn’t in it.
          </p>
        )}
        {summary ? <SummaryBody summary={summary} /> : <AiGatedInline>{GATED_LABEL}</AiGatedInline>}
      </section>
    ),
  };
}

/** For as long as the pointer is on the mail below, that stays where it is: a click must meet what it was meant for. */
function holdHeight(panel: HTMLElement | null): void {
  const below = panel?.nextElementSibling;
  if (!below?.matches(':hover')) return;
  panel!.style.height = `${panel!.offsetHeight}px`;
  below.addEventListener('pointerleave', () => panel!.style.removeProperty('height'), { once: true });
}

export function ThreadSummaryPanel(props: ThreadSummaryPanelProps) {
  const { chip, panel } = useThreadSummary(props);
  return (
    <>
      {chip}
      <div>{panel}</div>
    </>
  );
}
