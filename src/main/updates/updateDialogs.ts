/** The words in which updates are told. Each box is shown by whoever decides that it is time for it. */
import type { MessageBoxOptions } from '../../runtime/desktop.ts';
import { formatUpdatePromptDetail } from './releaseNotes.ts';
import { hostOf } from './updateOrigins.ts';
import type { UpdateInfoLike } from './updaterPort.ts';

/**
 * Builds the message boxes about updates and reads the answers to them. An answer is the index of
 * the pressed button, so these two numbers must follow the order of `buttons` in `restartBox` and
 * `downloadFailedBox`. The same index means different things in the two boxes, so each answer has
 * to go to the function for its own box.
 */
const RESTART = 1;
const TRY_AGAIN = 0;
/**
 * Shown when the release notes leave nothing to show.
 */
const KEEP_WORKING = 'Restart now to apply it, or keep working — it installs automatically next time you quit.';

export const formatUpdateCheckFailedMessage = (failure: string): string => `Update check failed: ${failure}`;
export const formatUpdateFeedDetail = (feedUrl: string): string => `Update feed: ${hostOf(feedUrl)}`;
export const formatUpToDateMessage = (version: string): string => `Tavren Mail ${version} is up to date.`;

/**
 * An absent or empty `detail` leaves the key out altogether. With a single button, closing the box
 * counts as OK.
 */
const notice = (type: 'error' | 'info', title: string, message: string, detail?: string): MessageBoxOptions => ({
  type,
  title,
  message,
  ...(detail && { detail }),
  buttons: ['OK'],
  defaultId: 0,
  cancelId: 0,
});

/** `triedFeeds`: one, or both when the check went on to the second. */
export const checkFailedBox = (failure: string, triedFeeds: string[]): MessageBoxOptions =>
  notice(
    'error',
    'Update check failed',
    formatUpdateCheckFailedMessage(failure),
    triedFeeds.length === 1
      ? formatUpdateFeedDetail(triedFeeds[0]!)
      : `Update feeds tried: ${triedFeeds.map(hostOf).join(', ')}`,
  );

export const upToDateBox = (version: string): MessageBoxOptions =>
  notice('info', 'No updates', formatUpToDateMessage(version));

export const downloadingBox = (version: string): MessageBoxOptions =>
  notice('info', 'Update found', `Downloading ${version}`, 'You can keep working. Tavren Mail says when it is ready.');

/** Takes the place of the box before, or comes after it. */
export const downloadFailedBox = (version: string, failure: string): MessageBoxOptions => ({
  type: 'error',
  title: 'Update found',
  message: `${version} could not be downloaded`,
  detail: failure,
  buttons: ['Try again', 'Close'],
  defaultId: 0,
  cancelId: 1,
});

/**
 * Both the default and the cancel button are "Later", so a hasty Enter or Escape does not restart
 * the program.
 */
export const restartBox = ({ version, releaseNotes }: UpdateInfoLike): MessageBoxOptions => ({
  type: 'info',
  title: 'Update ready',
  message: `Tavren Mail ${version} is ready to install.`,
  detail: formatUpdatePromptDetail(releaseNotes, KEEP_WORKING),
  buttons: ['Later', 'Restart & Update'],
  defaultId: 0,
  cancelId: 0,
});

export const isRestartWanted = ({ response }: { response: number }): boolean => response === RESTART;

/**
 * "Close" and a dismissed box both give 1, the `cancelId`, and so no new try.
 */
export const isTryWanted = ({ response }: { response: number }): boolean => response === TRY_AGAIN;
