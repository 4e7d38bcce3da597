/** Leaves a mailing list, where the list offers a way. Says only what really happened. */
import { useMemo, useState } from 'react';
import { ONE_CLICK_BODY, resolveUnsubscribe, type UnsubscribeResult } from '../../../shared/unsubscribe.ts';
import { TavrenIcon } from '../../graphics/TavrenIcon.tsx';
import { usePlace } from '../../place.ts';
import { toasts } from '../../toast/toasts.ts';

export const PRIVACY_TOOLTIP = 'Nothing is sent before you click. The list then learns that you want to leave it.';
export const OUTCOME_FAILED = 'The list didn’t confirm this. You are probably still subscribed.';

export interface UnsubscribeOutcome {
  kind: 'submitted' | 'handed-on' | 'failed';
  message: string;
}

export interface UnsubscribeActionDeps {
  openExternal(uri: string): Promise<boolean>;
  postOneClick?: ((uri: string) => Promise<boolean>) | undefined;
}

const SUBMITTED: UnsubscribeOutcome = { kind: 'submitted', message: 'The list accepted your request to leave it.' };
const FAILED: UnsubscribeOutcome = { kind: 'failed', message: OUTCOME_FAILED };

export async function performUnsubscribe(
  resolution: UnsubscribeResult,
  { openExternal, postOneClick = postFromPage }: UnsubscribeActionDeps,
): Promise<UnsubscribeOutcome> {
  try {
    if (resolution.method === 'https-oneclick') return (await postOneClick(resolution.target)) ? SUBMITTED : FAILED;
    if (resolution.method === 'mailto' && (await openExternal(resolution.target))) {
      return { kind: 'handed-on', message: 'Your mail program has the request. Send it to leave the list.' };
    }
  } catch {
    // The same to the user
  }
  return FAILED;
}

/** Only an answer that can be read counts. */
async function postFromPage(uri: string): Promise<boolean> {
  const answer = await fetch(uri, {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
    body: ONE_CLICK_BODY,
    credentials: 'omit',
  });
  return answer.ok;
}

export interface UnsubscribeChipProps extends UnsubscribeActionDeps {
  listUnsubscribe?: string | null | undefined;
  listUnsubscribePost?: string | null | undefined;
  fromName: string;
  className?: string;
}

export function UnsubscribeChip(props: UnsubscribeChipProps) {
  const { listUnsubscribe, listUnsubscribePost, fromName, className } = props;
  const resolution = useMemo(
    () => resolveUnsubscribe({ listUnsubscribe, listUnsubscribePost }),
    [listUnsubscribe, listUnsubscribePost],
  );
  const [isBusy, setBusy] = useState(false);
  const [outcome, setOutcome] = useState<UnsubscribeOutcome>();
  const beginHere = usePlace(fromName);
  if (resolution.method === 'none') return null;

  async function unsubscribe(): Promise<void> {
    if (isBusy) return;
    setBusy(true);
    const isStillHere = beginHere();
    const ended = await performUnsubscribe(resolution, props);
    setOutcome(ended);
    setBusy(false);
    if (isStillHere()) return;
    toasts[ended.kind === 'failed' ? 'danger' : 'info'](`${fromName}: ${ended.message}`);
  }

  return (
    <span className={['unsubscribe', className].filter(Boolean).join(' ')} data-tavren-unsub={resolution.method}>
      <button
        type="button"
        className="text-button"
        aria-label={`Unsubscribe from ${fromName}`}
        title={[PRIVACY_TOOLTIP, outcome?.message].filter(Boolean).join(' ')}
        aria-disabled={isBusy}
        aria-busy={isBusy}
        onClick={() => void unsubscribe()}
      >
        <TavrenIcon name="unsubscribe" />
        {isBusy ? 'Unsubscribing…' : 'Unsubscribe'}
      </button>
      {outcome && (
        <span role="status" aria-live="polite" className={outcome.kind === 'failed' ? 'unsubscribe-failed' : undefined}>
          {outcome.message}
        </span>
      )}
    </span>
  );
}
