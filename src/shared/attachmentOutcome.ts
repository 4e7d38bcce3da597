/** What became of a file that someone wanted to open, in a sentence. */
import { fileFailureCause } from './fileFailure.ts';

export type AttachmentOutcomeKind =
  | 'opened'
  | 'saved-to-downloads'
  | 'blocked-dangerous'
  | 'quarantine-failed'
  | 'canceled'
  | 'failed';

export interface AttachmentDownloadOutcome {
  kind: AttachmentOutcomeKind;
  message: string;
}

/**
 * `opened` matters only when `ok` is true, `reason` and `typeLabel` only when it is false.
 */
export interface AttachmentOpenAnswer {
  ok: boolean;
  opened?: boolean;
  reason?: string;
  typeLabel?: string;
  filename?: string;
}

/**
 * Each answer gets exactly one kind and one sentence. Success is settled first, so a reason that
 * comes with `ok` is ignored.
 */
export function describeAttachmentDownloadOutcome(answer: AttachmentOpenAnswer): AttachmentDownloadOutcome {
  // A name of nothing but spaces counts as missing. Any other is shown untrimmed.
  const name = answer.filename?.trim() ? answer.filename : 'This attachment';
  if (answer.ok) {
    // A missing `opened` counts as not opened, so the message then says that the file was saved.
    if (answer.opened) return { kind: 'opened', message: `Opened ${name}.` };
    const message = `${name} was saved to Downloads and not opened. macOS Gatekeeper / Windows SmartScreen will still check this file.`;
    return { kind: 'saved-to-downloads', message };
  }
  switch (answer.reason) {
    case 'canceled':
      return { kind: 'canceled', message: `Opening ${name} was cancelled.` };
    case 'dangerous_type': {
      const label = answer.typeLabel?.trim() ? answer.typeLabel : 'dangerous file';
      const message = `${name} is a ${label} and was not opened. Tavren Mail will not launch this file type.`;
      return { kind: 'blocked-dangerous', message };
    }
    case 'quarantine_failed': {
      const message = `Could not mark ${name} as an internet download, so it was not opened.`;
      return { kind: 'quarantine-failed', message };
    }
    default: {
      // Reasons without a case of their own, and a missing one, end here. If no cause comes back,
      // the brackets are left out too.
      const cause = fileFailureCause(answer.reason?.trim() ?? '');
      return { kind: 'failed', message: `Couldn't open ${name}${cause ? ` (${cause})` : ''}.` };
    }
  }
}
