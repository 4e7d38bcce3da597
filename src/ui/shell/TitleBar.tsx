/** The window's one permanent row. A control whose place does not exist yet has no handler and is not drawn. */
import { useId } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import type { AccountStatusesInput } from '../accountStatus/bannerModel.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { IconButton } from '../design/Button.tsx';
import { Badge } from '../design/Tag.tsx';
import type { IconName } from '../graphics/names.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { TavrenMailMark } from '../graphics/TavrenMailMark.tsx';
import { modKey } from '../modifierKey.ts';
import { outboxButtonLabel, outboxButtonTitle } from './outboxLabels.ts';
import { ShellAccountMenu } from './ShellAccountMenu.tsx';
import { VIEW_NAMES, VIEWS, type ViewName } from './views.tsx';

/** What lies open over the mailbox. */
export type ShellLayer = 'none' | ViewName;

/**
 * The optional handlers decide what is drawn: without `onToggleLayer` there are no view buttons,
 * without `onOpenOutbox` no outbox button. The component keeps no state of its own, so whoever
 * renders it has to pass new props for a pressed button or a badge to change. The whole object is
 * also spread into `ShellAccountMenu`, so a prop that looks unread here may still be used there.
 */
export interface TitleBarProps {
  platform: string;
  layer: ShellLayer;
  assistantOpen: boolean;
  unread: number;
  onOpenCommandBar?(): void;
  onToggleLayer?(layer: ViewName): void;
  onToggleAssistant?(): void;
  accounts: readonly AccountSummary[];
  activeAccountId: AccountId | null;
  accountStatuses: AccountStatusesInput;
  userInitials: string;
  onSelectAccount(accountId: AccountId): void;
  onAddAccount?(): void;
  onOpenAccounts?(): void;
  onOpenSettings?(): void;
  onOpenOutbox?(): void;
  /** Sends that wait or are under way; null when nobody could read them. */
  outboxCount?: number | null;
  /** Sends that nobody tries again. */
  outboxFailedCount?: number;
  /** Sends that may have gone out. */
  outboxUncertainCount?: number;
  /** Sends that were held back because their draft was written on. */
  outboxChangedCount?: number;
  /** Sends that their writer has cancelled when asked again. */
  outboxCancelledCount?: number;
}

/**
 * Shared by the visible text and the `aria-label` of the command bar button, so that what is heard
 * contains what is seen.
 */
const ASK_ANYTHING = 'Search or do anything';

/**
 * Each handler is tested before its control is drawn, so leaving one out removes the control
 * instead of leaving a dead button.
 */
export function TitleBar(props: TitleBarProps) {
  const { platform, layer, assistantOpen, unread, onOpenCommandBar, onToggleLayer, onToggleAssistant } = props;
  // A default replaces undefined but not null. An `outboxCount` that was left out therefore counts
  // as 0, while null survives to the badge below and is drawn as a dash.
  const { outboxCount = 0, outboxFailedCount = 0, outboxUncertainCount = 0 } = props;
  const { outboxChangedCount = 0, outboxCancelledCount = 0 } = props;
  // The order matters: these four are spread by position into `outboxButtonLabel` and
  // `outboxButtonTitle`, after the waiting count. `as const` makes it a tuple of fixed length,
  // which lets the compiler check that spread. One count above zero, say [0, 1, 0, 0], is enough
  // to set `data-calls`; with all at zero the attribute is left out.
  const unsentCounts = [outboxFailedCount, outboxUncertainCount, outboxChangedCount, outboxCancelledCount] as const;
  const { onOpenOutbox } = props;
  // Letters are appended to it with nothing between, as in `${modifier}K`, so any separator has to
  // be part of what `modKey` returns.
  const modifier = modKey(platform);
  return (
    <header className="tavren-title-bar" data-in-passing="always">
      <span className="tavren-brand">
        <TavrenMailMark size={24} />
        Tavren Mail
      </span>
      {onOpenCommandBar && (
        <button
          type="button"
          className="tavren-command-trigger"
          aria-label={`Open command bar: ${ASK_ANYTHING} ${modifier}K`}
          onClick={onOpenCommandBar}
        >
          <TavrenIcon name="search" />
          <span>{ASK_ANYTHING}</span> <kbd>{`${modifier}K`}</kbd>
        </button>
      )}
      <div className="tavren-title-bar-controls">
        {onToggleLayer &&
          VIEW_NAMES.map((view) => {
            // A view without an icon yields a falsy value, which draws no button here. Views that
            // don't count unread mail get 0, which also leaves their button without a description.
            const { label, key, icon, countsUnread } = VIEWS[view];
            return (
              icon && (
                <LayerButton
                  key={view}
                  icon={icon}
                  name={label}
                  shortcut={modifier + key}
                  isPressed={layer === view}
                  unread={countsUnread ? unread : 0}
                  onClick={() => onToggleLayer(view)}
                />
              )
            );
          })}
        {onToggleAssistant && (
          <LayerButton
            icon="assistant"
            name="Assistant"
            shortcut={`${modifier}J`}
            isPressed={assistantOpen}
            onClick={onToggleAssistant}
          />
        )}
        {onOpenOutbox && (
          <span className="title-bar-outbox">
            <IconButton
              icon="outbox"
              label={outboxButtonLabel(outboxCount, ...unsentCounts)}
              data-tooltip={outboxButtonTitle(outboxCount, ...unsentCounts)}
              data-calls={unsentCounts.some((count) => count > 0) || undefined}
              onClick={onOpenOutbox}
            />
            {outboxCount === null ? (
              <span className="tavren-badge" aria-hidden>
                —
              </span>
            ) : (
              <Badge count={outboxCount} what="waiting" />
            )}
          </span>
        )}
        <ShellAccountMenu {...props} fallbackInitials={props.userInitials} />
      </div>
    </header>
  );
}

interface LayerButtonProps {
  icon: IconName;
  name: string;
  shortcut: string;
  isPressed: boolean;
  unread?: number;
  onClick(): void;
}

/**
 * The `aria-label` takes the place of the button's content as its name, so the number in the badge
 * would go unheard. `aria-describedby` points to the badge for that reason, and just while
 * `unread` is above zero.
 */
function LayerButton({ icon, name, shortcut, isPressed, unread = 0, onClick }: LayerButtonProps) {
  // Several of these buttons stand in the bar at once, so a fixed id would occur twice in the
  // page.
  const badgeId = useId();
  return (
    <button
      type="button"
      className="tavren-button tavren-button--quiet tavren-button--medium"
      aria-label={`${name} (${shortcut})`}
      aria-pressed={isPressed}
      aria-describedby={unread > 0 ? badgeId : undefined}
      data-tooltip={name}
      data-tooltip-shortcut={shortcut}
      onClick={onClick}
    >
      <TavrenIcon name={icon} />
      <Badge id={badgeId} count={unread} what="unread" />
      <span className="layer-name">{name}</span>
    </button>
  );
}
