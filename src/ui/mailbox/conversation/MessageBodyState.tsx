/** Stands in place of a body that is not on this computer yet. */
import type { IconName } from '../../graphics/names.ts';
import { TavrenIcon } from '../../graphics/TavrenIcon.tsx';
import type { ReaderBodyFetchState } from './bodyDownload.ts';

export interface MessageBodyStateProps {
  state: ReaderBodyFetchState;
  onRetry(): void;
  onOpenAccountSettings?: (() => void) | undefined;
  providerName?: string | undefined;
}

interface Telling {
  icon: IconName;
  text: string;
  action?: { label: string; run(): void } | undefined;
}

export function MessageBodyState({ state, onRetry, onOpenAccountSettings, providerName }: MessageBodyStateProps) {
  const key = state.kind === 'failed' ? state.reason : 'downloading';
  const retry = { label: 'Retry', run: onRetry };
  const couldNot: Telling = { icon: 'status-warning', text: 'Couldn’t download this message', action: retry };
  const tellings: Record<typeof key, Telling> = {
    downloading: { icon: 'sync-active', text: 'Downloading this message…' },
    offline: {
      icon: 'offline',
      text: 'You’re offline — the message will download when you’re back online',
      action: retry,
    },
    auth_required: {
      icon: 'auth-expired',
      text: `Sign in to ${providerName?.trim() || 'this mail account'} again to download this message`,
      action: onOpenAccountSettings && { label: 'Open Accounts settings', run: onOpenAccountSettings },
    },
    not_found: { icon: 'status-info', text: 'This message is no longer on the server' },
    unsupported: couldNot,
    error: couldNot,
  };
  const { icon, text, action } = tellings[key];
  const isLoading = key === 'downloading';
  return (
    <div
      className="msg-body-state"
      data-body-state={key}
      role={isLoading ? 'status' : 'note'}
      aria-live={isLoading ? 'polite' : undefined}
    >
      <TavrenIcon name={icon} />
      <p className="msg-body-state-text">{text}</p>
      {action && (
        <button type="button" className="text-button msg-body-state-action" onClick={action.run}>
          {action.label}
        </button>
      )}
    </div>
  );
}
