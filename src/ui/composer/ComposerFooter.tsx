/** What can be done to the whole letter, and the one way to send it. */
import { useState, type ReactNode } from 'react';
import { Button, IconButton } from '../design/Button.tsx';
import { Menu, type MenuEntry } from '../design/Menu.tsx';
import type { LetterStanding } from './letterStanding.ts';
import { readTemplates, type Template } from './templatesModel.ts';
import { SendLaterMenu } from './SendLaterMenu.tsx';

export interface ComposerFooterProps {
  isPlain: boolean;
  /** Why the letter can't be sent yet. */
  hint: string | null;
  canSend: boolean;
  /** It can leave once its files are there. Then the review opens by itself, if nothing else is done until then. */
  isWaiting: boolean;
  isDisabled: boolean;
  road: LetterStanding['road'];
  onAttach(): void;
  onTemplate(templateId: string): void;
  onToggleFormat(): void;
  onMakeFormatDefault(): void;
  onDiscard(): void;
  /** Where the letter waits, or for how long it can be taken back. */
  note: string;
  /** Whether it leaves from a domain of the user's own. */
  domain: ReactNode;
  onReview(): void;
  onSendLater(time: Date): void;
}

/** Why a letter can only leave at once. */
const NO_LATER: Partial<Record<LetterStanding['road'], string>> = {
  cloud: 'The Tavren cloud sends at once, and can’t keep a message for later',
  domain: 'From your domain a message leaves at once, and can’t be kept for later',
};

export function ComposerFooter(props: ComposerFooterProps) {
  const { isPlain, hint, canSend, isWaiting, isDisabled } = props;
  const [templates, setTemplates] = useState<readonly Template[]>([]);
  const entries: MenuEntry[] =
    templates.length > 0
      ? templates.map(({ id, name, subject }) => ({
          label: name,
          spokenLead: 'Insert template',
          ...(subject.trim() && { detail: subject }),
          onSelect: () => props.onTemplate(id),
        }))
      : [{ kind: 'note', label: 'No saved templates' }];
  return (
    <div className="composer-actions">
      <div className="composer-notes">
        <p className="composer-send-note" role="status">
          {props.note}
        </p>
        {props.domain}
      </div>
      <div className="composer-tools">
        <IconButton icon="attachments" label="Attach a file" disabled={isDisabled} onClick={props.onAttach} />
        <Menu
          entries={entries}
          onOpenChange={(isOpen) => isOpen && setTemplates(readTemplates())}
          trigger={<IconButton icon="templates" label="Insert template" disabled={isDisabled} />}
        />
        <IconButton
          icon="clear-format"
          label="Plain text for this message"
          isPressed={isPlain}
          disabled={isDisabled}
          onClick={props.onToggleFormat}
        />
        <IconButton
          icon="pin"
          label="Make this format the default for this account"
          disabled={isDisabled}
          onClick={props.onMakeFormatDefault}
        />
        <IconButton icon="trash" label="Discard draft" disabled={isDisabled} onClick={props.onDiscard} />
      </div>
      <div className="composer-send">
        {hint && (
          <span id="composer-hint" className="composer-hint">
            {hint}
          </span>
        )}
        <SendLaterMenu
          isDisabled={!canSend}
          problem={NO_LATER[props.road]}
          onSchedule={props.onSendLater}
          onSendNow={props.onReview}
        />
        <Button
          look="primary"
          disabled={!canSend && !isWaiting}
          aria-describedby={hint ? 'composer-hint' : undefined}
          data-tooltip="Review & Send"
          data-tooltip-shortcut="Ctrl+Enter"
          onClick={props.onReview}
        >
          Review &amp; Send
        </Button>
      </div>
    </div>
  );
}
