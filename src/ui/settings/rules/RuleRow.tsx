/** One rule: its name, what it does in a line, and what can be done with it. */
import { useId } from 'react';
import { Button, IconButton } from '../../design/Button.tsx';
import { Tag } from '../../design/Tag.tsx';
import type { KeptRule } from './ruleKeepers.ts';
import { RuleLine } from './RuleLine.tsx';

/**
 * Draws one kept rule as a row and hands every press back through callbacks, keeping no state of
 * its own. RuleLine puts the rule into words, and one helper gives the buttons their shared props.
 * A rule whose id is null gets a sentence in place of buttons. The data-row and data-button
 * attributes are how Rules finds a button again when it restores the focus.
 */
export type RuleButton = 'earlier' | 'later' | 'edit' | 'delete';

export interface RuleRowProps {
  rule: KeptRule;
  /**
   * Counted from 0 in the list as drawn, and not the position that a keeper stores.
   */
  row: number;
  isLocal: boolean;
  isBusy: boolean;
  onEdit(): void;
  onDelete(): void;
  /** Null at the list's end; absent where the order is not the user's. */
  onEarlier?: (() => void) | null;
  /**
   * For the last of three rules, row 2, this is null: the button is drawn but disabled. Undefined
   * draws no button.
   */
  onLater?: (() => void) | null;
}

export function RuleRow({ rule, row, isLocal, isBusy, onEdit, onDelete, onEarlier, onLater }: RuleRowProps) {
  const nameId = useId();
  // A rule that leaves the field out counts as enabled.
  const { id, name, enabled = true } = rule;
  // Really disabled, a button would lose the focus to the work that it began.
  const button = (which: RuleButton, onClick: (() => void) | null | undefined) => ({
    size: 'small' as const,
    look: 'quiet' as const,
    'data-button': which,
    disabled: onClick === null,
    'aria-disabled': isBusy || undefined,
    // aria-disabled does not stop a click, so the press is dropped here while work is under way.
    onClick: () => !isBusy && onClick?.(),
  });
  return (
    <div className="tavren-row tavren-rule" data-row={row} data-off={!enabled || undefined}>
      <span className="tavren-rule-text">
        <span className="tavren-rule-name">
          <strong id={nameId} dir="auto">
            {name}
          </strong>
          <Tag>{enabled ? 'Enabled' : 'Disabled'}</Tag>
        </span>
        <RuleLine rule={rule} />
        {id === null && (
          <span className="tavren-rule-words">
            {`This rule has no ${isLocal ? 'store' : 'provider'} id, so it can’t be edited or deleted from here.`}
          </span>
        )}
      </span>
      {id !== null && (
        <span className="tavren-rule-buttons">
          {onEarlier !== undefined && (
            <IconButton icon="chevron-up" label={`Move ${name} earlier`} {...button('earlier', onEarlier)} />
          )}
          {onLater !== undefined && (
            <IconButton icon="chevron-down" label={`Move ${name} later`} {...button('later', onLater)} />
          )}
          <Button aria-describedby={nameId} {...button('edit', onEdit)}>
            Edit
          </Button>
          <Button aria-describedby={nameId} {...button('delete', onDelete)}>
            Delete
          </Button>
        </span>
      )}
    </div>
  );
}
