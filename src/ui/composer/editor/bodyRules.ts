/** What the text of a letter may carry beside words: two alignments, a few colours, and pictures that travel with it. */
import { maxAttachmentSizeLabel } from '../../../shared/compose/attachmentBudget.ts';
import { base64Length, MAX_ATTACHMENT_B64_BYTES } from '../../../shared/compose/stagedFiles.ts';

export interface TextColour {
  id: string;
  label: string;
  value: string;
}

/** Dark enough for the white page that most recipients read on. */
export const COMPOSE_TEXT_COLOURS: readonly TextColour[] = [
  { id: 'accent', label: 'Purple', value: '#7C3AED' },
  { id: 'danger', label: 'Red', value: '#DC2626' },
  { id: 'warning', label: 'Orange', value: '#B45309' },
  { id: 'success', label: 'Green', value: '#15803D' },
  { id: 'info', label: 'Blue', value: '#1D4ED8' },
  { id: 'muted', label: 'Grey', value: '#6B7280' },
];

export type TextAlign = 'center' | 'right';

/** Left is how text stands anyway, so it is stored as nothing. */
export const canonicalTextAlign = (value: string | null | undefined): TextAlign | null =>
  value === 'center' || value === 'right' ? value : null;

export function canonicalTextColour(value: string | null | undefined): string | null {
  const text = (value ?? '').trim();
  const parts = /^rgb\(\s*(\d{1,3})\s*,\s*(\d{1,3})\s*,\s*(\d{1,3})\s*\)$/i.exec(text)?.slice(1);
  const hex = parts ? `#${parts.map((part) => Number(part).toString(16).padStart(2, '0')).join('')}` : text;
  return COMPOSE_TEXT_COLOURS.find((colour) => colour.value === hex.toUpperCase())?.value ?? null;
}

export const PICTURE_TYPES: readonly string[] = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'];
const DATA_PICTURE = /^data:image\/(?:png|jpe?g|gif|webp);base64,/i;

function refusalOf(isPicture: boolean, b64Length: number, name: string): string | null {
  const what = name.trim() ? `“${name.trim()}”` : 'This picture';
  if (!isPicture)
    return `${what} can’t stand in the text: only PNG, JPEG, GIF and WebP pictures from this computer can.`;
  if (b64Length <= MAX_ATTACHMENT_B64_BYTES) return null;
  return `${what} is too large: a picture can have ${maxAttachmentSizeLabel()} at most.`;
}

/** Null for a picture that may be inserted. Nothing is ever fetched for a letter, so an address elsewhere is none. */
export function refuseInlineImage(src: string, name: string): string | null {
  const start = DATA_PICTURE.exec(src)?.[0];
  return refusalOf(start !== undefined, src.length - (start?.length ?? 0), name);
}

export const refusePictureFile = ({ type, size, name }: Pick<File, 'type' | 'size' | 'name'>): string | null =>
  refusalOf(PICTURE_TYPES.includes(type), base64Length(size), name);
