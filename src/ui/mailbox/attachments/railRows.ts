/** Every file of a conversation in one list, and where that list has room. */
import { unshownInlineParts } from '../../message/inlineImages.ts';
import { relativeTime, type ReaderMessageVM } from '../../message/viewModels.ts';

export interface RailRow {
  messageId: string;
  attachmentId: string;
  filename: string;
  sizeBytes: number;
  mime: string;
  time: string;
  iso: string;
  monogram: string;
}

/** The newest message's files come first. */
export function railRowsFromMessages(messages: readonly ReaderMessageVM[], now = Date.now()): RailRow[] {
  // The copy is needed because `sort` reorders in place and the caller's list is readonly. A date
  // that doesn't parse gives NaN, which `|| 0` turns into 1970, so such a message lands after
  // those of later years instead of upsetting the comparison.
  const newestFirst = [...messages].sort((a, b) => (Date.parse(b.iso) || 0) - (Date.parse(a.iso) || 0));
  return newestFirst.flatMap((message) => {
    const time = relativeTime(message.iso, now);
    // Rows of one message stay together, its attachments before its unshown inline parts, and
    // share one `time`, `iso` and `monogram`.
    return [...message.attachments, ...unshownInlineParts(message)].map((file) => ({
      messageId: message.messageId,
      attachmentId: file.id,
      filename: file.name,
      sizeBytes: file.sizeBytes,
      mime: file.mime,
      time,
      iso: message.iso,
      monogram: message.monogram,
    }));
  });
}

/** Closed, beside the message, or over it. */
export type RailMode = 'collapsed' | 'expanded' | 'overlay';

export const RAIL_AUTO_EXPAND_THRESHOLD = 3;
export const ATT_RAIL_EXPANDED_W_PX = 220;
const READER_MIN_MESSAGE_COLUMN_PX = 400;

export interface RailFacts {
  /** Undefined before anything was laid out. */
  widthPx: number | undefined;
  isOpenByDefault: boolean;
  /** Null: the user has not chosen. */
  userChoice: boolean | null;
  opensOverMessage: boolean;
}

export function decideRailMode({ widthPx, isOpenByDefault, userChoice, opensOverMessage }: RailFacts): RailMode {
  const isKnown = widthPx !== undefined && widthPx > 0;
  // The rail and the smallest message column together need 220 + 400 = 620 px: a width of 620
  // fits, 619 does not.
  const fits = isKnown && widthPx >= ATT_RAIL_EXPANDED_W_PX + READER_MIN_MESSAGE_COLUMN_PX;
  if (userChoice === false) return 'collapsed';
  if (userChoice === true) return opensOverMessage || !fits ? 'overlay' : 'expanded';
  // An unknown width counts as room here, so a rail that is open by default starts expanded before
  // layout. An explicit `true` treats the same unknown width as no room and gives 'overlay'.
  return isOpenByDefault && (fits || !isKnown) ? 'expanded' : 'collapsed';
}

export const showAttachmentsLabel = (count: number): string =>
  count === 1 ? 'Show 1 attachment' : `Show ${count} attachments`;
