/** Takes addresses out of the application: to the operating system, or to the composer for mail links. */
import { IPC } from '../../../bridge/channels.ts';
import { isSafeExternalUrl } from '../../shared/externalUrl.ts';
import { isMailtoUrl } from '../../shared/mailto.ts';
import type { Channels } from '../channels/channels.ts';

export interface ExternalLinkPorts {
  openExternal(url: string): Promise<void>;
  composeTo(mailtoUrl: string): void;
}

export type ExternalLinks = ReturnType<typeof createExternalLinks>;

export function createExternalLinks({ openExternal, composeTo }: ExternalLinkPorts) {
  /** False when the address may not leave the application or the system refused it. */
  async function open(url: unknown): Promise<boolean> {
    if (!isSafeExternalUrl(url)) return false;
    try {
      await openExternal(url);
      return true;
    } catch (error) {
      console.warn('[tavren-mail][links] the system did not open a link', error);
      return false;
    }
  }
  return {
    open,
    /** For a page that tried to leave the application's document or to open a window. */
    route(url: string): void {
      if (isMailtoUrl(url)) composeTo(url);
      else void open(url);
    },
  };
}

export function registerExternalLinkChannels(channels: Channels, links: ExternalLinks): void {
  channels.handle(IPC.openExternal, (_event, url) => links.open(url));
}
