/** Ties an answer to its conversation. An id that the answered letter lacks is not made up. */
import type { ComposeMode } from '../draft.ts';

export interface ThreadingHeaders {
  /** Empty when there is none. */
  inReplyTo: string;
  /** The oldest first. */
  references: string[];
}

export function threadingHeadersFor(mode: ComposeMode): ThreadingHeaders {
  if (mode.kind === 'draft') {
    const { inReplyTo = '', references } = mode.seed;
    return { inReplyTo, references: references ?? (inReplyTo ? [inReplyTo] : []) };
  }
  const parent = mode.kind === 'reply' || mode.kind === 'forward' ? mode.source.rfcMessageId : undefined;
  if (mode.kind === 'new' || mode.kind === 'mailto' || !parent?.trim()) return { inReplyTo: '', references: [] };
  const { rfcReferences: earlier = [] } = mode.source;
  return { inReplyTo: parent, references: earlier.at(-1) === parent ? [...earlier] : [...earlier, parent] };
}
