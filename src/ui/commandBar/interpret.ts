/** Puts a request in the user's own words to the assistant. The last request wins, whatever the order of the answers. */
import { useCallback, useEffect, useRef, useState } from 'react';
import {
  asConfidence,
  type CommandInterpretResponse,
  type Confidence,
  type ConnectorError,
  type Result,
  type TavrenConnector,
} from '../../connector/connector.ts';

export type InterpretState =
  | { status: 'idle' }
  | { status: 'interpreting'; nlText: string }
  | { status: 'answer'; text: string; confidence: Confidence }
  | { status: 'previewed'; response: Extract<CommandInterpretResponse, { kind: 'previewed_action' }> }
  | { status: 'search'; threadIds: string[] }
  | { status: 'error'; error: ConnectorError };

export interface UseInterpret {
  state: InterpretState;
  interpret(nlText: string, appContext?: Record<string, string>): Promise<void>;
  reset(): void;
}

/** Nobody looks through more. */
const MOST_THREADS = 20;
const IDLE: InterpretState = { status: 'idle' };

function stateOf(result: Result<CommandInterpretResponse>): InterpretState {
  if (!result.ok) return { status: 'error', error: result.error };
  const response = result.value;
  switch (response.kind) {
    case 'answer':
      return { status: 'answer', text: response.text, confidence: asConfidence(response.confidence) };
    case 'previewed_action':
      return { status: 'previewed', response };
    case 'search_results':
      // Repeats go before the cut, so that they take none of the 20 places: 25 ids with 10 repeats
      // among them give 15 threads.
      return { status: 'search', threadIds: [...new Set(response.threadIds)].slice(0, MOST_THREADS) };
  }
}

export function useInterpret(connector: Pick<TavrenConnector, 'commandInterpret'>): UseInterpret {
  const [state, setState] = useState<InterpretState>(IDLE);
  // Counts requests, resets and the unmount. It is a ref so that a call that has waited reads the
  // latest number, not the one from its own render.
  const lastRequest = useRef(0);
  /** Its answer is there or on its way. Another may cost its user something, and a key that is held down asks often. */
  const answered = useRef<string>(undefined);

  const reset = useCallback(() => {
    // Makes an answer still on its way stale, so that it can't bring back what was cleared.
    lastRequest.current += 1;
    // Without this, the same words typed after a reset would count as answered and the bar would
    // stay idle.
    answered.current = undefined;
    setState(IDLE);
  }, []);

  const interpret = useCallback(
    async (text: string, appContext?: Record<string, string>) => {
      const nlText = text.trim();
      if (nlText === '') return reset();
      if (nlText === answered.current) return;
      // Set before the wait, so that a repeat during it is stopped as well as one after the
      // answer.
      answered.current = nlText;
      const request = ++lastRequest.current;
      setState({ status: 'interpreting', nlText });
      let next: InterpretState;
      // Catches a call that throws at once, a promise that rejects and a failure in `stateOf`, so
      // that none of them leaves the state on 'interpreting'.
      try {
        next = stateOf(await connector.commandInterpret({ nlText, ...(appContext && { appContext }) }));
      } catch {
        next = { status: 'error', error: { kind: 'upstream', message: 'Tavren couldn’t answer that.' } };
      }
      // Has to come before `answered` is touched: a late failure of 'one' must not forget 'two'
      // while that is on its way, or 'two' could be sent twice.
      if (request !== lastRequest.current) return;
      // Holds for an error that was returned as well as for one that was thrown: the same text may
      // then be sent again.
      if (next.status === 'error') answered.current = undefined;
      setState(next);
    },
    [connector, reset],
  );

  // The unmount takes a number too, so that an answer that arrives afterwards sets no state.
  useEffect(() => () => void (lastRequest.current += 1), []);
  return { state, interpret, reset };
}

export function interpretErrorMessage(error: ConnectorError): string {
  return error.kind === 'unauthorized'
    ? 'Tavren isn’t connected. Connect it in Settings › AI, or sign in to Tavren. Your instant results above still work.'
    : "Tavren couldn't interpret that. Your instant results above still work.";
}
