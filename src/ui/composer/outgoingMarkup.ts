/** Makes markup safe to edit and to send. What it names elsewhere stays named, and is not fetched. */
import { MessageRenderer } from '../../data/render/messageRenderer.ts';
import { withoutTrackers } from '../../data/render/remoteImages.ts';
import { withInlineStyles } from './inlineStyles.ts';

let renderer: MessageRenderer | undefined;

/** A long letter takes a tenth of a second, so whoever reads it has it cleaned ahead of its answer. */
const cleaned = new Map<string, string>();
const MOST_KEPT = 4;

export function cleanForSending(html: string): string {
  const known = cleaned.get(html);
  if (known !== undefined) return known;
  renderer ??= new MessageRenderer(window);
  const { html: safe } = renderer.render(withInlineStyles(html), { allowRemoteImages: true });
  const clean = withoutLinkNotes(withoutTrackers(safe));
  cleaned.set(html, clean);
  for (const oldest of cleaned.keys()) {
    if (cleaned.size <= MOST_KEPT) break;
    cleaned.delete(oldest);
  }
  return clean;
}

/** They tell a reader of this program where a link leads, and are not for the recipient. */
const withoutLinkNotes = (html: string) => html.replace(/(<a\b[^<>]*?) title="[^"]*"/g, '$1');
