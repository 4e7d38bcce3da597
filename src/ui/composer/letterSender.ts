/** Which address a letter leaves from, and what follows from that: its sender's name and signature, and whether it can. */
import { resolveSignatureFor, type SignaturesMap } from '../../data/render/signatures.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import type { ComposeMode, ComposerDraft } from './draft.ts';
import { plainTextOf } from './model/plainText.ts';
import { buildSignatureBlock, seedDraft, type Sanitize } from './model/seedDraft.ts';
import { fromSendability, type FromProblem } from './model/sendingMailbox.ts';

/** What the page knows of mailboxes and settings. Both come a moment after the first letter may be opened. */
export interface ComposerFacts {
  accounts: readonly AccountSummary[];
  signatures: SignaturesMap;
  /** The address that each account last sent from; undefined until it is known. */
  lastIdentity: Readonly<Record<AccountId, string>> | undefined;
  formatOf(accountId: AccountId): 'html' | 'plain';
}

/** As recipients see it beside the address; undefined where nobody has given one. */
export function senderNameOf(account: AccountSummary | undefined, address: string): string | undefined {
  const identity = account?.sendAsIdentities.find((one) => one.address === address);
  const name = identity?.displayName ?? account?.importedDisplayName;
  return name && name !== address ? name : undefined;
}

/** Why nothing can be sent from there; null when it can. */
export function senderProblemOf(account: AccountSummary | undefined, fromAddress: string): FromProblem | null {
  const isPlatform = account?.source === 'platform';
  const sendability = fromSendability({
    route: isPlatform ? 'platform' : 'engine',
    writable: isPlatform ? account.capabilities?.send === true : account !== undefined,
    sendIdentityCount: account?.sendAsIdentities.length ?? 0,
    effectiveFrom: fromAddress,
  });
  return sendability.ok ? null : sendability.reason;
}

export type LetterSender = ReturnType<typeof createLetterSender>;

export function createLetterSender(
  { mode, draftId }: { mode: ComposeMode; draftId: string },
  sanitize: Sanitize,
  firstFacts: ComposerFacts,
) {
  let facts = firstFacts;
  /** From now on the sender changes only when the user chooses another. */
  let isSettled = mode.kind === 'draft' && mode.seed.fromAddress !== '';
  /** Until then the text follows its sender's signature. */
  let isTextWritten = mode.kind === 'draft';

  const accountOf = (accountId: AccountId) => facts.accounts.find((one) => one.accountId === accountId);
  const signatureOf = (accountId: AccountId, fromAddress: string) =>
    resolveSignatureFor(facts.signatures, { accountId, fromAddress });

  function usualAddress(accountId: AccountId): string {
    const account = accountOf(accountId);
    const identities = account?.sendAsIdentities ?? [];
    const last = facts.lastIdentity?.[accountId]?.toLowerCase();
    const identity =
      identities.find(({ address }) => address.toLowerCase() === last) ??
      identities.find(({ isDefault }) => isDefault) ??
      identities[0];
    return identity?.address ?? account?.email ?? '';
  }

  function nameOf(accountId: AccountId, address: string): Pick<ComposerDraft, 'fromName'> {
    const fromName = senderNameOf(accountOf(accountId), address);
    return fromName ? { fromName } : {};
  }

  /** The letter before anybody wrote in it, under its first id, which its quoted pictures go on bearing. */
  const seed = (accountId: AccountId, fromAddress: string): ComposerDraft =>
    seedDraft(draftId, mode, fromAddress, signatureOf(accountId, fromAddress), sanitize);

  function settle(accountId: AccountId): void {
    isSettled ||= facts.lastIdentity !== undefined && accountOf(accountId)?.identitiesEnumerated === true;
  }

  function withSender(draft: ComposerDraft, accountId: AccountId, fromAddress: string): ComposerDraft {
    const { fromName: _, ...rest } = draft;
    const bodyHtml = isTextWritten ? draft.bodyHtml : seed(accountId, fromAddress).bodyHtml;
    return { ...rest, fromAddress, ...nameOf(accountId, fromAddress), bodyHtml };
  }

  return {
    seed,
    withSender,

    begin(accountId: AccountId): ComposerDraft {
      const seeded = seed(accountId, usualAddress(accountId));
      const bodyFormat = mode.kind === 'draft' ? seeded.bodyFormat : facts.formatOf(accountId);
      settle(accountId);
      return { ...seeded, ...(bodyFormat && { bodyFormat }), ...nameOf(accountId, seeded.fromAddress) };
    },

    /** The letter with what has become known, or the same one when that changes nothing in it. */
    know(next: ComposerFacts, before: ComposerDraft, accountId: AccountId): ComposerDraft {
      facts = next;
      const address = (!isSettled && usualAddress(accountId)) || before.fromAddress;
      settle(accountId);
      const draft = withSender(before, accountId, address);
      const isSame =
        draft.fromAddress === before.fromAddress &&
        draft.fromName === before.fromName &&
        draft.bodyHtml === before.bodyHtml;
      return isSame ? before : draft;
    },

    choose(draft: ComposerDraft, accountId: AccountId, fromAddress: string): ComposerDraft {
      isSettled = true;
      return withSender(draft, accountId, fromAddress);
    },

    noteTextWritten: () => void (isTextWritten = true),

    /** As it stands in a letter of plain text. */
    plainSignature: (accountId: AccountId, fromAddress: string): string =>
      plainTextOf(buildSignatureBlock(signatureOf(accountId, fromAddress))),

    isMailboxGone: (accountId: AccountId): boolean => facts.accounts.length > 0 && !accountOf(accountId),

    problemOf: (accountId: AccountId, fromAddress: string) => senderProblemOf(accountOf(accountId), fromAddress),
  };
}
