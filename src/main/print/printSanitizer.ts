/** Cleans the mail that is printed, as the reader does; where that cannot be had, as for files that leave. */
import { PLACEHOLDER_PIXEL } from '../../data/render/markup.ts';
import { MessageRenderer, type DOMWindow } from '../../data/render/messageRenderer.ts';
import { renderBlockedImagePlaceholders } from '../../data/render/remoteImages.ts';
import { pureSanitizeEmailHtml } from '../../shared/export/sanitizeExportHtml.ts';
import type { PrintSanitizer } from './printDocument.ts';

export interface PrintSanitizerPorts {
  openWindow(): DOMWindow;
  /** Keeps a sender's style sheet to the sender's own letter. Without it there are none. */
  confineStyles?: (css: string) => string;
}

const STYLE_BLOCK = /(<style\b[^>]*>)([^]*?)(?=<\/style>)/gi;

/** A letter that the reader has shown comes without the marks of what is missing. */
const MISSING = ` src="${PLACEHOLDER_PIXEL}"`;
const MARKED_MISSING = `${MISSING} data-tavren-blocked-src="#"`;

export function createPrintSanitizer({ openWindow, confineStyles }: PrintSanitizerPorts): PrintSanitizer {
  let renderer: MessageRenderer | undefined;
  let isBuilt = false;

  function rendererOnce(): MessageRenderer | undefined {
    if (isBuilt) return renderer;
    isBuilt = true;
    try {
      renderer = new MessageRenderer(openWindow());
    } catch {
      // The other sanitiser takes over for good.
    }
    return renderer;
  }

  return (html) => {
    try {
      const rendered = rendererOnce()?.render(html, { allowStyleBlocks: confineStyles !== undefined }).html;
      if (rendered === undefined) return pureSanitizeEmailHtml(html);
      const confined = rendered.replace(STYLE_BLOCK, (_, tag: string, css: string) => tag + confineStyles!(css));
      return renderBlockedImagePlaceholders(confined.replaceAll(MISSING, MARKED_MISSING), { state: () => 'blocked' });
    } catch {
      return pureSanitizeEmailHtml(html);
    }
  };
}
