/**
 * Decides which picture, if any, an empty, waiting or failed view has earned. The view has already decided its
 * state; a state that is unknown gets words only, because a picture of an empty inbox over a mailbox that could
 * not be read would be untrue.
 */
import type { IconName, SceneName } from './names.ts';

export const RESOLVED_STATES = [
  'no_accounts',
  'session_unreachable',
  'folder_empty',
  'syncing',
  'cloud_unreachable',
  'search_empty',
  'account_filtered_empty',
  'reader_empty',
  'read_failed',
  'loaded_clear',
  'digest_pending',
  'ai_signed_out',
  'calendar_empty',
  'files_empty',
  'outbox_empty',
  'onboarding_welcome',
  'onboarding_done',
] as const;

export type ResolvedState = (typeof RESOLVED_STATES)[number];

/** What is known of the accounts: "unknown" when their list could not be read. */
export type Inventory = 'unknown' | 'zero' | 'connected';

export interface EmptyVisualInput {
  state: ResolvedState;
  inventory?: Inventory;
  /** The folder's role or name. */
  folder?: string;
  view?: 'mail' | 'digest' | 'inline' | 'onboarding';
}

export type EmptyVisual =
  | { kind: 'scene'; id: SceneName }
  | { kind: 'icon'; id: IconName }
  | { kind: 'ornament'; id: IconName }
  | { kind: 'text' };

const TEXT: EmptyVisual = { kind: 'text' };
const scene = (id: SceneName): EmptyVisual => ({ kind: 'scene', id });
const icon = (id: IconName): EmptyVisual => ({ kind: 'icon', id });
const ornament = (id: IconName): EmptyVisual => ({ kind: 'ornament', id });

export const isResolvedState = (value: unknown): value is ResolvedState =>
  (RESOLVED_STATES as readonly unknown[]).includes(value);

export function inventoryOf(visibleAccounts: number, inventoryCount: number | 'unknown'): Inventory {
  if (visibleAccounts > 0) return 'connected';
  if (inventoryCount === 'unknown') return 'unknown';
  return inventoryCount > 0 ? 'connected' : 'zero';
}

/** `kind` says why a mailbox could not be read. */
export const stateForReadFailure = (kind: string): ResolvedState =>
  kind === 'signed_out' ? 'session_unreachable' : 'read_failed';

export function emptyVisual({ state, inventory = 'unknown', folder, view = 'mail' }: EmptyVisualInput): EmptyVisual {
  switch (state) {
    case 'onboarding_welcome':
      return scene('onboarding-welcome');
    case 'onboarding_done':
      return scene('onboarding-done');
    case 'session_unreachable':
    case 'read_failed':
      return icon('status-danger');
    case 'cloud_unreachable':
      return icon('cloud-unreachable');
    case 'ai_signed_out':
      return view === 'inline' ? TEXT : scene('ai-gated');
    case 'no_accounts':
      return inventory === 'zero' ? scene('empty-no-mailbox') : TEXT;
    case 'folder_empty':
      if (inventory !== 'connected') return TEXT;
      return folder === 'inbox' ? scene('empty-inbox-zero') : ornament('folder');
    case 'loaded_clear':
      return view === 'digest' && inventory === 'connected' ? scene('digest-clear') : TEXT;
    case 'search_empty':
      return ornament('search');
    case 'account_filtered_empty':
      return ornament('account');
    case 'calendar_empty':
      return ornament('calendar');
    case 'files_empty':
      return ornament('attachments');
    case 'outbox_empty':
      return ornament('outbox');
    case 'digest_pending':
      return ornament('digest');
    case 'reader_empty':
      return icon('mail');
    default:
      return TEXT;
  }
}

/** The one way from a view's state, which may be any text, to its picture. */
export function resolveEmptyVisual(input: Omit<EmptyVisualInput, 'state'> & { state: unknown }): EmptyVisual {
  const { state } = input;
  return isResolvedState(state) ? emptyVisual({ ...input, state }) : TEXT;
}

export const hasEmptyVisual = (input: Parameters<typeof resolveEmptyVisual>[0]): boolean =>
  resolveEmptyVisual(input).kind !== 'text';

/** The picture beside the mailbox list's own words while this computer holds no mail to read. */
export function classicNoReaderVisual(
  outcome: 'no_accounts' | 'session_unreachable' | 'folder_empty',
  sessionUsable: boolean | 'unknown',
): EmptyVisualInput {
  switch (outcome) {
    case 'no_accounts':
      return { state: 'no_accounts', inventory: 'zero' };
    case 'session_unreachable':
      return { state: sessionUsable === false ? 'cloud_unreachable' : 'syncing' };
    case 'folder_empty':
      return { state: 'folder_empty', inventory: 'connected', folder: 'inbox' };
  }
}
