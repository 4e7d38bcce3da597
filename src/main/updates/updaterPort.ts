/** The update client as the controller sees it. It downloads by itself, and what is ready is installed at the next quit. */
import type { Unsubscribe } from '../../runtime/desktop.ts';
import type { ReleaseNotes } from './releaseNotes.ts';

export interface UpdateInfoLike {
  version: string;
  releaseNotes?: ReleaseNotes;
}

export interface UpdaterEvents {
  /** Also after a check has settled, when the download fails. */
  error: [error: unknown];
  checking: [];
  'update-available': [info: UpdateInfoLike];
  'update-not-available': [info: UpdateInfoLike];
  /** It is whole, has proved that it runs, and waits for the next quit. */
  'update-downloaded': [info: UpdateInfoLike];
}

export interface UpdaterPort {
  channel: string;
  /** The file that says from where to download. */
  configPath: string | undefined;
  setFeed?(feed: { provider: 'generic'; url: string }): void;
  /** Settles when the feed has been read, and rejects when it could not be. */
  check(): Promise<unknown>;
  quitAndInstall(): void;
  on<Name extends keyof UpdaterEvents>(name: Name, listener: (...args: UpdaterEvents[Name]) => void): Unsubscribe;
}
