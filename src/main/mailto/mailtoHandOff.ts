/** Takes mail links from the operating system to the composer. Nothing is ever sent: the page opens a draft. */
import { type ContractPushes, MAILTO_CHANNELS } from '../../../bridge/channels.ts';
import type { PageContents } from '../../runtime/desktop.ts';
import { isMailtoUrl, parseMailto } from '../../shared/mailto.ts';
import type { MailtoDraft } from '../../shared/mailto.ts';

export interface MailtoPorts {
  send(channel: typeof MAILTO_CHANNELS.openCompose, draft: MailtoDraft): void;
  focusWindow?(): void;
}

export function openMailtoUrl(url: string, { send, focusWindow }: MailtoPorts): MailtoDraft {
  const draft = parseMailto(url);
  // A window that does not come to the front still gets its letter, and one that is gone gets none later.
  for (const step of [() => focusWindow?.(), () => send(MAILTO_CHANNELS.openCompose, draft)]) {
    try {
      step();
    } catch (error) {
      console.warn('[tavren-mail][mailto] a mail link did not reach its window', error);
    }
  }
  return draft;
}

export interface MailtoHandOffPorts {
  /** The main window's page, or null while there is none. */
  page(): (ContractPushes & Pick<PageContents, 'isDestroyed'>) | null;
  /** Also brings back a window that was closed. */
  focusWindow(): void;
}

export function createMailtoHandOff({ page, focusWindow }: MailtoHandOffPorts) {
  let isWindowReady = false;
  let pendingMailtoUrls: string[] = [];

  function handleMailtoUrl(url: unknown): void {
    if (!isMailtoUrl(url)) return;
    const target = page();
    if (!isWindowReady || !target || target.isDestroyed()) {
      pendingMailtoUrls.push(url);
      focusWindow();
      return;
    }
    openMailtoUrl(url, { focusWindow, send: (channel, draft) => target.send(channel, draft) });
  }

  return {
    handleMailtoUrl,
    /** The page's bridge listens: from now on links go straight through, the waiting ones first. */
    windowReady(): void {
      isWindowReady = true;
      const waiting = pendingMailtoUrls;
      pendingMailtoUrls = [];
      waiting.forEach(handleMailtoUrl);
    },
    windowGone(): void {
      isWindowReady = false;
    },
  };
}

/** An application that is started for a link finds it among its arguments. */
export const mailtoUrlsIn = (argv: readonly string[]): string[] => argv.filter(isMailtoUrl);
