/** Makes the few plain lines of release notes that the question about a restart has room for. */

export const UPDATE_PROMPT_DETAIL_MAX_CHARS = 400;
export const UPDATE_PROMPT_DETAIL_MAX_LINES = 6;

export type ReleaseNotes = string | { note?: string | null }[] | null | undefined;

/** Behind the last ">" no tag ends. Each "<" there would have the whole rest read again, and a feed can send thousands. */
function withoutTags(text: string): string {
  const end = text.lastIndexOf('>') + 1;
  return (text.slice(0, end).replaceAll(/<[^>]*>/g, '') + text.slice(end)).trim();
}

export function formatReleaseNotes(notes: ReleaseNotes): string {
  if (!notes) return '';
  if (typeof notes === 'string') return withoutTags(notes);
  return notes
    .map(({ note }) => withoutTags(note ?? ''))
    .filter(Boolean)
    .join('\n\n');
}

function withoutMarks(line: string): string {
  return line
    .replace(/^#{1,6}\s+/, '')
    .replace(/^[-*]\s+/, '')
    .replaceAll(/\*\*(.*?)\*\*/g, '$1')
    .replaceAll(/_(.*?)_/g, '$1');
}

/** From the first line that says something, up to the most that are shown. */
function firstLines(lines: string[]): string {
  const kept: string[] = [];
  let filled = 0;
  for (const line of lines) {
    if (line.trim()) filled += 1;
    if (filled > UPDATE_PROMPT_DETAIL_MAX_LINES) break;
    if (filled > 0) kept.push(line);
  }
  return kept.join('\n').trim();
}

export function formatUpdatePromptDetail(notes: ReleaseNotes, fallback: string): string {
  const lines = formatReleaseNotes(notes).split(/\r?\n/).map(withoutMarks);
  const firstBlank = lines.findIndex((line) => !line.trim());
  const detail = firstLines(firstBlank > 0 ? lines.slice(0, firstBlank) : lines);
  if (!detail) return fallback;
  if (detail.length <= UPDATE_PROMPT_DETAIL_MAX_CHARS) return detail;
  return `${detail.slice(0, UPDATE_PROMPT_DETAIL_MAX_CHARS - 1)}…`;
}
