/** The shortest way to a rule: everything from one address goes to the Trash. */
import { useState, type FormEvent } from 'react';
import type { AccountId } from '../../../engine/accounts.ts';
import { Button } from '../../design/Button.tsx';
import { TextField } from '../../design/Field.tsx';
import { useUnusedWords } from '../../unusedWords.ts';
import { draftOf, senderFault } from './ruleDraft.ts';
import type { KeptRule } from './ruleKeepers.ts';
import { isBlockSenderRule } from './ruleModel.ts';

/**
 * Takes one address, checks it, and hands it to onBlock for the account. The typed text is kept
 * under a key made from the account id, so each mailbox has its own, while the fault is plain
 * component state.
 */
export interface BlockSenderProps {
  accountId: AccountId;
  rules: readonly KeptRule[];
  isBusy: boolean;
  /** Answers whether it was done. */
  onBlock(address: string): Promise<boolean>;
}

export function BlockSender({ accountId, rules, isBusy, onBlock }: BlockSenderProps) {
  const { words, change, done } = useUnusedWords(`sender to block at ${accountId}`, { typed: '' });
  const [fault, setFault] = useState('');
  const address = words.typed.trim();

  const block = async (event: FormEvent) => {
    event.preventDefault();
    // A submit during an earlier one is dropped before the text is touched, so the address stays
    // in the field.
    if (isBusy) return;
    const isBlocked = rules.some(
      (rule) => isBlockSenderRule(rule) && rule.conditions.from?.[0]?.toLowerCase() === address.toLowerCase(),
    );
    const found = !address
      ? 'Enter the address first.'
      : isBlocked
        ? 'This sender is blocked already.'
        : senderFault({ ...draftOf(), from: address });
    setFault(found ?? '');
    if (found) return;
    // The next address may be typed while the provider takes this one.
    done();
    // After a failure the address returns only to a field that is still empty; an address typed
    // meanwhile wins.
    if (!(await onBlock(address))) change((next) => ({ typed: next.typed || address }));
  };
  return (
    <form className="tavren-rule-block" onSubmit={(event) => void block(event)}>
      <TextField
        type="text"
        inputMode="email"
        label="Address to block"
        hint="New mail from it goes straight to the Trash."
        autoComplete="off"
        spellCheck={false}
        value={words.typed}
        {...(fault && { error: fault })}
        onChange={({ target }) => {
          change({ typed: target.value });
          // The fault belonged to the earlier text, so typing clears it.
          setFault('');
        }}
      />
      <Button type="submit" isBusy={isBusy && address !== ''}>
        Block sender
      </Button>
    </form>
  );
}
