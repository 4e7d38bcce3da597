/** A message as it travelled, for whoever wants to know exactly. */
import { useEffect, useId, useRef, useState } from 'react';
import { Button } from '../../design/Button.tsx';
import { useFocusTrap } from '../../useFocusTrap.ts';
import { partsOf } from './longText.ts';

export const RECONSTRUCTED_SOURCE_LABEL =
  'The original source is unavailable. This is a reconstruction from what Tavren Mail has stored.';

const COPIED_MS = 1500;

export const writeClipboardText = (text: string): Promise<void> => navigator.clipboard.writeText(text);

export interface MessageSourceViewProps {
  sourceText: string;
  rawText?: string | undefined;
  /** Until then there is nothing to read or copy. */
  isComing?: boolean;
  onClose(): void;
  copyText?(text: string): Promise<unknown>;
}

export function MessageSourceView({
  sourceText,
  rawText,
  isComing = false,
  onClose,
  copyText = writeClipboardText,
}: MessageSourceViewProps) {
  const dialogRef = useRef<HTMLDivElement>(null);
  const closeRef = useRef<HTMLButtonElement>(null);
  const headingId = useId();
  const [isCopied, setCopied] = useState(false);
  const [error, setError] = useState('');
  useFocusTrap(dialogRef, { onClose, initialFocus: closeRef });
  useEffect(() => {
    if (!isCopied) return undefined;
    const timer = setTimeout(() => setCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);

  const text = rawText || sourceText;
  async function copy(): Promise<void> {
    setError('');
    try {
      await copyText(text);
      setCopied(true);
    } catch (failure) {
      setError((failure instanceof Error && failure.message) || 'Could not copy to clipboard');
    }
  }

  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- Escape does the same
    <div className="msg-source-overlay" onMouseDown={(event) => event.target === event.currentTarget && onClose()}>
      <div
        ref={dialogRef}
        className="msg-source"
        role="dialog"
        aria-modal="true"
        aria-labelledby={headingId}
        aria-busy={isComing}
      >
        <header>
          <h2 id={headingId}>Message source</h2>
          <Button
            look="quiet"
            aria-label={isCopied ? 'Copied to clipboard' : 'Copy to clipboard'}
            disabled={isComing}
            onClick={() => void copy()}
          >
            {isCopied ? 'Copied' : 'Copy'}
          </Button>
          <Button ref={closeRef} look="quiet" aria-label="Close message source" onClick={onClose}>
            Close
          </Button>
        </header>
        {error && (
          <p className="msg-source-copy-error" role="status">
            {error}
          </p>
        )}
        {isComing && <p role="status">Getting the source from the mail server…</p>}
        {!isComing && !rawText && (
          <p className="msg-source-reconstruction" role="status">
            {RECONSTRUCTED_SOURCE_LABEL}
          </p>
        )}
        {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the keyboard scrolls it */}
        <pre aria-label="Raw message source" tabIndex={0}>
          {partsOf(isComing ? '' : text).map((part, index) => (
            // oxlint-disable-next-line react/no-array-index-key -- they never change their order
            <span key={index} className="text-part">
              {part}
            </span>
          ))}
        </pre>
      </div>
    </div>
  );
}
