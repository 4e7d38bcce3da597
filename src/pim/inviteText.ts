/** Finds the text of an invitation, without reading it. */

/** An invitation is a short text; whatever is larger is none. */
export const INVITE_PART_MAX_BYTES = 1_000_000;

/** The calendar object inside a text, with the line ends that it needs on its way. */
export function extractIcsText(text: string | null | undefined): string | null {
  const [found] = /BEGIN:VCALENDAR[^]*?END:VCALENDAR/i.exec(text ?? '') ?? [];
  return found?.replace(/\r\n?|\n/g, '\r\n') ?? null;
}
