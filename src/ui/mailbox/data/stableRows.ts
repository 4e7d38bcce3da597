/** Makes rows of headers so that a conversation that did not change keeps its row, and is not drawn again. */
import { useMemo, useState } from 'react';
import type { ThreadHeader } from '../../../engine/mail.ts';
import { relativeTime, threadRowFromHeader, type ThreadRowVM } from '../../message/viewModels.ts';

/** Of every header that some list still holds: whoever comes back to one finds its rows made. */
type KnownRows = WeakMap<ThreadHeader, { row: ThreadRowVM; now: number | undefined }>;

type InBriefOf = (header: ThreadHeader) => boolean;
const NEVER: InBriefOf = () => false;

/** `known` may come from a mapper of an earlier time: a row whose time reads the same now serves on. */
export function makeStableRowMapper(now?: number, known: KnownRows = new WeakMap()) {
  return (headers: readonly ThreadHeader[], inBriefOf = NEVER): ThreadRowVM[] =>
    headers.map((header) => {
      const inBrief = inBriefOf(header);
      const before = known.get(header);
      const isSame =
        before?.row.inBrief === inBrief &&
        (before.now === now || before.row.time === relativeTime(header.last_message_at, now));
      const row = isSame ? before.row : threadRowFromHeader(header, { inBrief, ...(now !== undefined && { now }) });
      known.set(header, { row, now });
      return row;
    });
}

export function useStableRows(headers: readonly ThreadHeader[], now?: number, inBriefOf = NEVER): ThreadRowVM[] {
  const [known] = useState((): KnownRows => new WeakMap());
  const mapRows = useMemo(() => makeStableRowMapper(now, known), [now, known]);
  return useMemo(() => mapRows(headers, inBriefOf), [mapRows, headers, inBriefOf]);
}
