/** How far the letter that is read can be trusted not to steer the assistant. Each letter is scanned once, while this is shown. */
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import type { ScanInboundRequest, TavrenConnector } from '../../connector/connector.ts';
import { onceSomebodyIsHere } from '../attendance.ts';
import { VisuallyHidden } from '../design/VisuallyHidden.tsx';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { describeVerdict, SHIELD_LABEL, verdictFromScan, type ShieldVerdict } from './shield.ts';

export interface ShieldBadgeProps {
  connector: TavrenConnector;
  messageId: string;
  /** The letter as it is shown, never as it came. */
  purifiedHtml: string;
  onVerdict?: ((verdict: ShieldVerdict) => void) | undefined;
  /** "expanded" says below the badge what is wrong. */
  variant?: 'compact' | 'expanded';
}

/**
 * useScan yields a word while there is no verdict and an object once there is one. Both words
 * return early, so the code below them can rely on a verdict.
 */
export function ShieldBadge(props: ShieldBadgeProps) {
  const scan = useScan(props);
  if (scan === 'scanning') {
    return (
      <span className="shield-badge" role="status" data-level="scanning">
        Scanning…
        <VisuallyHidden> Tavren is scanning this message for hidden instructions.</VisuallyHidden>
      </span>
    );
  }
  if (scan === 'failed') {
    return (
      <span className="shield-badge" role="status" data-level="caution">
        <TavrenIcon name="status-warning" />
        Scan unavailable
      </span>
    );
  }
  const { level, sanitised } = scan;
  const [label, description] = [SHIELD_LABEL[level], describeVerdict(scan)];
  // Stands beside the badge in the compact form and inside the note in the expanded one, never in
  // both. Where it does not apply it is false, which React renders as nothing.
  const marker = level === 'danger' && sanitised && <strong>sanitized · instructions ignored</strong>;
  return (
    <>
      <span className="shield-badge" data-level={level} data-sanitised={sanitised}>
        <span role="img" aria-label={`Message trust: ${label}. ${description}`} title={description}>
          <TavrenIcon name={level === 'safe' ? 'trackers-clean' : 'injection-scan'} />
          {label}
        </span>
        {props.variant !== 'expanded' && marker}
      </span>
      {props.variant === 'expanded' && level !== 'safe' && (
        <p className="shield-note" role={level === 'danger' ? 'alert' : 'note'} data-level={level}>
          {marker}
          {description}
        </p>
      )}
    </>
  );
}

type Scan = 'scanning' | 'failed' | ShieldVerdict;

/**
 * Folds an error answer and a thrown error into 'failed', so the promise never rejects and its
 * users need no catch.
 */
async function scanned(connector: TavrenConnector, request: ScanInboundRequest): Promise<Scan> {
  const { bodyHtml } = request;
  try {
    const answer = await connector.scanInbound(request);
    return answer.ok ? verdictFromScan(answer.value, bodyHtml) : 'failed';
  } catch {
    return 'failed';
  }
}

/**
 * Counted for each connector separately.
 */
const MOST_KEPT = 50;
/**
 * Held weakly by connector, so that its scans can go when nothing else refers to it.
 */
const scans = new WeakMap<TavrenConnector, Map<string, Promise<Scan>>>();
/** The letters whose badge is there at this moment. */
const inView = new Set<string>();
/**
 * The array form keeps the two parts apart: plain joining would give "a" with "bc" and "ab" with
 * "c" the same name. The text belongs to it, so a letter whose text changes is scanned again.
 */
const nameOf = (messageId: string, bodyHtml: string) => JSON.stringify([messageId, bodyHtml]);

/** Each scan is paid and sends the letter away, so what was found once is kept while the badge comes and goes. */
function scannedOnce(connector: TavrenConnector, messageId: string, bodyHtml: string): Promise<Scan> {
  const kept = scans.get(connector) ?? new Map<string, Promise<Scan>>();
  scans.set(connector, kept);
  const letter = nameOf(messageId, bodyHtml);
  const before = kept.get(letter);
  // What is kept is the promise, so a second badge that comes while the scan is under way joins it
  // and starts none.
  if (before) return before;
  // isWanted looks at inView when the connector calls it, not now, and so turns false once the
  // badge has left.
  const scan = scanned(connector, { messageId, bodyHtml, isWanted: () => inView.has(letter) });
  kept.set(letter, scan);
  // A Map keeps the order of insertion, so the 51st scan pushes out the one added first. Being
  // read again does not make an entry younger.
  if (kept.size > MOST_KEPT) kept.delete(kept.keys().next().value!);
  void scan.then((found) => {
    // A failure is not kept, so the next badge for this letter asks again.
    if (found === 'failed') kept.delete(letter);
  });
  return scan;
}

function useScan({ connector, messageId, purifiedHtml, onVerdict }: ShieldBadgeProps): Scan {
  // Its identity stands for one connector, message and text. onVerdict is left out, so a new
  // listener does not run the effect again.
  const letter = useMemo(() => ({ connector, messageId, purifiedHtml }), [connector, messageId, purifiedHtml]);
  const [found, setFound] = useState<{ letter: object; scan: Scan }>();
  // Calls the listener of the latest render. Only a verdict is an object, so 'failed' changes the
  // badge but is not reported.
  const settle = useEffectEvent((scan: Scan) => {
    setFound({ letter, scan });
    if (typeof scan === 'object') onVerdict?.(scan);
  });
  // The letter as it was when this message was opened. It tells a newly opened message from a
  // change beneath the same one.
  const first = useRef(letter);
  useEffect(() => {
    let isShown = true;
    const name = nameOf(letter.messageId, letter.purifiedHtml);
    inView.add(name);
    const begin = () =>
      void scannedOnce(letter.connector, letter.messageId, letter.purifiedHtml).then((scan) => {
        if (isShown) settle(scan);
      });
    // Another message is scanned at once. With the same messageId but a new connector or text,
    // first stays behind and the scan waits until somebody is there.
    if (first.current.messageId !== letter.messageId) first.current = letter;
    // Another assistant took over by itself.
    const stop = first.current === letter ? begin() : onceSomebodyIsHere(begin);
    // Ignores a late answer, marks the letter as out of view and ends a wait that has not begun
    // its scan. After an immediate begin there is nothing to stop, hence the optional call.
    return () => {
      isShown = false;
      inView.delete(name);
      stop?.();
    };
  }, [letter]);
  // Until the new letter has its own result this says 'scanning', so no letter is shown with the
  // verdict of the one before.
  return found?.letter === letter ? found.scan : 'scanning';
}
