/** Makes markup safe to edit and to send. What it names elsewhere stays named, and is not fetched. */
import { MessageRenderer } from '../../data/render/messageRenderer.ts';
import { withoutTrackers } from '../../data/render/remoteImages.ts';
import { heldInPlace } from './heldInPlace.ts';
import { withInlineStyles } from './inlineStyles.ts';

let renderer: MessageRenderer | undefined;

/** A long letter takes a tenth of a second, so whoever reads it has it cleaned ahead of its answer. */
const cleaned = new Map<string, string>();
const MOST_KEPT = 4;

export function cleanForSending(html: string): string {
  const known = cleaned.get(html);
  const clean = known ?? cleanOnce(html);
  // The one that is asked for again is the last to be forgotten.
  cleaned.delete(html);
  cleaned.set(html, clean);
  for (const oldest of cleaned.keys()) {
    if (cleaned.size <= MOST_KEPT) break;
    cleaned.delete(oldest);
  }
  return clean;
}

function cleanOnce(html: string): string {
  renderer ??= new MessageRenderer(window);
  const { html: safe } = renderer.render(withInlineStyles(html), { allowRemoteImages: true });
  return heldInPlace(withoutLinkNotes(withoutFormControls(withoutTrackers(safe))));
}

const TAG = /<\/?([a-z][\w:-]*)(?:[^>"']|"[^"]*"|'[^']*')*>/gi;
const FORM_CONTROLS = /^(?:button|datalist|fieldset|form|input|legend|optgroup|option|select|textarea)$/i;

/** In a letter they do nothing good, and what is typed into one would not be part of it. Their words stay. */
const withoutFormControls = (html: string) =>
  html.replace(TAG, (tag, name: string) => (FORM_CONTROLS.test(name) ? '' : tag));

/** They tell a reader of this program where a link leads, and are not for the recipient. */
const withoutLinkNotes = (html: string) => html.replace(/(<a\b[^<>]*?) title="[^"]*"/g, '$1');
