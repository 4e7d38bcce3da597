/**
 * Reads what a calendar server says of many files at once, while it still arrives: an answer for 5,000 events, taken in one
 * piece, would hold up everything else.
 */
import { SaxesParser } from 'saxes';

export interface DavElement {
  /** Without its namespace: nothing that is read here bears the name of something else. */
  name: string;
  attributes: Record<string, string>;
  text: string;
  children: DavElement[];
}

/** What the server says of one file or folder. */
export interface DavResponse {
  href: string;
  status: number;
  /** It would give more at another time. */
  isIncomplete: boolean;
  /** Those that it could give. */
  properties: Map<string, DavElement>;
}

export interface Multistatus {
  /** Where the next answer goes on, once all of this one was read. */
  syncToken(): string | undefined;
  /** Whether it has begun and ended as such an answer does. */
  isWhole(): boolean;
  /** What this piece of text has completed. Throws when it would need more memory than any such answer. */
  take(text: string): DavResponse[];
}

/** Of one file: more than the longest list of rights has. A small packed answer can hold millions, which would end the engine. */
const MOST_ELEMENTS = 20_000;
const MOST_ATTRIBUTES = 100;
/** Of a whole answer. */
const MOST_FAULTS = 100_000;

export const childText = ({ children }: DavElement, name: string): string | undefined =>
  children.find((child) => child.name === name)?.text.trim();

const statusOf = (element: DavElement): number =>
  Number(/^\S+\s+(\d{3})\b/.exec(childText(element, 'status') ?? '')?.[1] ?? 200);

function toResponse(element: DavElement): DavResponse {
  const status = statusOf(element);
  const properties = new Map<string, DavElement>();
  let isIncomplete = status >= 500;
  for (const part of element.children) {
    if (part.name !== 'propstat') continue;
    const partStatus = statusOf(part);
    isIncomplete ||= partStatus >= 500;
    if (partStatus >= 300) continue;
    for (const { name, children } of part.children) {
      if (name === 'prop') for (const property of children) properties.set(property.name, property);
    }
  }
  return { href: childText(element, 'href') ?? '', status, isIncomplete, properties };
}

export function createMultistatus(): Multistatus {
  const parser = new SaxesParser();
  const open: DavElement[] = [];
  let responses: DavResponse[] = [];
  let syncToken: string | undefined;
  let isWhole = false;
  let elements = 0;
  let attributes = 0;
  const requireFew = (count: number, most: number) => {
    if (count > most) throw new Error('This answer is too large.');
  };

  let faults = 0;
  // Events hold characters that XML forbids, and servers pass them on. An answer that is none shows by its missing end.
  parser.on('error', () => requireFew(++faults, MOST_FAULTS));
  parser.on('attribute', () => requireFew(++attributes, MOST_ATTRIBUTES));
  parser.on('opentag', ({ name, attributes: own }) => {
    requireFew(++elements, MOST_ELEMENTS);
    attributes = 0;
    const local = name.slice(name.indexOf(':') + 1);
    open.push({ name: local, attributes: own, text: '', children: [] });
  });
  const addText = (text: string) => {
    const element = open.at(-1);
    if (element) element.text += text;
  };
  parser.on('text', addText);
  parser.on('cdata', addText);
  parser.on('closetag', () => {
    const element = open.pop()!;
    if (open.length === 0) isWhole = element.name === 'multistatus';
    else if (open.length > 1) open.at(-1)!.children.push(element);
    else {
      elements = 0;
      if (element.name === 'response') responses.push(toResponse(element));
      else if (element.name === 'sync-token') syncToken = element.text.trim();
    }
  });

  return {
    syncToken: () => syncToken,
    isWhole: () => isWhole,
    take(text) {
      parser.write(text);
      const taken = responses;
      responses = [];
      return taken;
    },
  };
}
