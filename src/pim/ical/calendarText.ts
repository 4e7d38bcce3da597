/** Takes a calendar file apart into its lines and puts it together again. What nobody changes stays as it was written. */
import ICAL from 'ical.js';

export interface CalendarLine {
  /** In capitals; empty where the line makes no sense. */
  name: string;
  /** As it stands in the file, in as many lines as there. */
  text: string;
}

/** A calendar, or what lies in one: events, their alarms, time zones. */
export interface CalendarPart {
  name: string;
  lines: CalendarLine[];
  parts: CalendarPart[];
}

export interface CalendarProperty {
  params: Record<string, string | string[] | undefined>;
  /** In the library's form. A period is a list of its two ends. */
  values: (string | number | string[])[];
}

type LibraryProperty = [
  name: string,
  params: CalendarProperty['params'],
  type: string,
  ...values: CalendarProperty['values'],
];

const NAME = /^([A-Za-z\d-]+)[;:]/;
const FOLD = /\r?\n[ \t]/g;
/** Nothing that is shown takes more, and the library may read a hundred times as long for ten times as much. */
const LONGEST_SHOWN = 100_000;

/** Throws when the text is no calendar, or only the beginning of one. */
export function parseCalendar(text: string): CalendarPart {
  const file: CalendarPart = { name: '', lines: [], parts: [] };
  const open = [file];
  for (const line of linesOf(text)) {
    const part = open.at(-1)!;
    const name = NAME.exec(line)?.[1]?.toUpperCase() ?? '';
    if (name === 'BEGIN') {
      const inner: CalendarPart = { name: partNameIn(line), lines: [], parts: [] };
      part.parts.push(inner);
      open.push(inner);
    } else if (name !== 'END') {
      part.lines.push({ name, text: line });
    } else if (part === file || part.name !== partNameIn(line)) {
      throw new Error('This calendar file is damaged.');
    } else {
      open.pop();
    }
  }
  const calendars = file.parts.filter(({ name }) => name === 'VCALENDAR');
  if (!calendars[0]) throw new Error('This is no calendar file.');
  if (open.length > 1) throw new Error('This calendar file is not complete.');
  // Some programs write a calendar of its own for each event.
  return { ...calendars[0], parts: calendars.flatMap(({ parts }) => parts) };
}

const partNameIn = (line: string): string =>
  line
    .slice(line.indexOf(':') + 1)
    .trim()
    .toUpperCase();

function* linesOf(text: string): Generator<string> {
  for (let start = text.startsWith('\u{feff}') ? 1 : 0; start < text.length;) {
    let end = text.indexOf('\n', start);
    while (end !== -1 && (text[end + 1] === ' ' || text[end + 1] === '\t')) end = text.indexOf('\n', end + 1);
    if (end === -1) end = text.length;
    const line = text.slice(start, text[end - 1] === '\r' ? end - 1 : end);
    if (line) yield line;
    start = end + 1;
  }
}

export const partText = (part: CalendarPart): string => textLines(part).join('').replace(/\r?\n/g, '\r\n');

const textLines = ({ name, lines, parts }: CalendarPart): string[] => [
  `BEGIN:${name}\n`,
  ...lines.map(({ text }) => `${text}\n`),
  ...parts.flatMap(textLines),
  `END:${name}\n`,
];

export const linesNamed = (part: CalendarPart, name: string): CalendarLine[] =>
  part.lines.filter((line) => line.name === name);

/** Those that can be read. */
export const propertiesOf = (part: CalendarPart, name: string): CalendarProperty[] =>
  linesNamed(part, name).flatMap((line) => readLine(line) ?? []);

/** Undefined where there is none, or none that can be read. */
export function propertyOf(part: CalendarPart, name: string, most?: number): CalendarProperty | undefined {
  const line = part.lines.find((each) => each.name === name);
  return line && readLine(line, most);
}

/** Of a line that is longer than `most`, only the beginning is read. */
export function readLine({ text }: CalendarLine, most = LONGEST_SHOWN): CalendarProperty | undefined {
  try {
    const line = text.slice(0, most).replace(FOLD, '');
    const [, params, , ...values] = ICAL.parse.property(line) as LibraryProperty;
    return { params, values };
  } catch {
    return undefined;
  }
}

export const textOf = (part: CalendarPart, name: string, most?: number): string =>
  String(propertyOf(part, name, most)?.values[0] ?? '');

/** `type` is the kind of value, such as "text" or "date-time". */
export function newLine(
  name: string,
  type: string,
  value: string | number,
  params: CalendarProperty['params'] = {},
): CalendarLine {
  const property = [name.toLowerCase(), params, type, value];
  return { name, text: ICAL.stringify.property(property, ICAL.design.icalendar, false) };
}

/** Puts it where the first of its name stood, in place of all of them. */
export function replaceLine(part: CalendarPart, name: string, line: CalendarLine | null): void {
  const place = part.lines.findIndex((each) => each.name === name);
  const others = part.lines.filter((each) => each.name !== name);
  if (line) others.splice(place === -1 ? others.length : place, 0, line);
  part.lines = others;
}
