/** As whom the letter leaves. */
import type { AccountId } from '../../engine/accounts.ts';
import { AccountAvatar } from '../accountsHub/AccountAvatar.tsx';
import type { AccountSummary, SendAsIdentity } from '../accountsHub/accountRecord.ts';
import type { AccountStatuses } from '../accountsHub/healthLedger.ts';
import { Menu, type MenuEntry } from '../design/Menu.tsx';
import { Tag } from '../design/Tag.tsx';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import type { ComposerDraft } from './draft.ts';
import { fromDisplayState } from './model/sendingMailbox.ts';

export interface SenderRowProps {
  draft: ComposerDraft;
  accountId: AccountId;
  accounts: readonly AccountSummary[];
  statuses: AccountStatuses;
  isDisabled: boolean;
  onChoose(accountId: AccountId, address: string): void;
}

const nameOf = ({ displayName, address }: SendAsIdentity, account: AccountSummary) =>
  displayName ?? (account.importedDisplayName !== address ? account.importedDisplayName : null);

function labelOf(identity: SendAsIdentity, account: AccountSummary): string {
  const { address, sendOnBehalf } = identity;
  const name = nameOf(identity, account);
  return `${name ? `${name} <${address}>` : address}${sendOnBehalf ? ' (on behalf of)' : ''}`;
}

const maySend = ({ source, capabilities }: AccountSummary) => source === 'local' || capabilities?.send === true;

/** In the cloud a mailbox has its own address alone. */
const identitiesOf = ({ source, email, sendAsIdentities }: AccountSummary): readonly SendAsIdentity[] =>
  source === 'platform' && sendAsIdentities.length === 0
    ? [{ address: email, isDefault: true, sendOnBehalf: false, verified: true }]
    : sendAsIdentities;

/** An answer belongs to the mailbox that its letter came to, as long as there is one. */
const mayMove = ({ mode }: ComposerDraft) =>
  mode.kind === 'new' || mode.kind === 'mailto' || (mode.kind === 'draft' && !mode.seed.inReplyTo);

export function SenderRow({ draft, accountId, accounts, statuses, isDisabled, onChoose }: SenderRowProps) {
  const account = accounts.find((one) => one.accountId === accountId);
  const identities = account ? identitiesOf(account) : [];
  const shown = fromDisplayState({
    fromAddress: draft.fromAddress,
    identityCount: identities.length,
    accountKnown: account !== undefined,
    healthKind: statuses.get(accountId)?.kind,
  });
  const own = identities.find(({ address }) => address.toLowerCase() === draft.fromAddress.toLowerCase());
  const label =
    shown.kind === 'unresolved'
      ? shown.message
      : account && own
        ? labelOf(own, account)
        : draft.fromName
          ? `${draft.fromName} <${shown.address}>`
          : shown.address;

  const sources = account && !mayMove(draft) ? [account] : accounts.filter(maySend);
  const entries = sources.flatMap((source): MenuEntry[] => [
    ...(sources.length > 1 ? [{ kind: 'heading' as const, label: source.displayName }] : []),
    ...identitiesOf(source).map((identity) => ({
      label: labelOf(identity, source),
      isChecked: source.accountId === accountId && identity.address === own?.address,
      onSelect: () => onChoose(source.accountId, identity.address),
    })),
  ]);
  const choices = entries.filter(({ kind }) => kind !== 'heading').length;
  const content = (
    <span className="sender-label" dir="auto">
      {label}
    </span>
  );
  return (
    <div className="composer-row" role="group" aria-label="Send as">
      <span className="composer-label">Send as</span>
      {/* Outside of the button, whose name says all that can be read on it. */}
      <AccountAvatar accountId={accountId} label={account?.displayName ?? ''} size={20} />
      {choices > (own ? 1 : 0) && !isDisabled ? (
        <Menu
          entries={entries}
          trigger={
            <button type="button" className="sender-choice" aria-label={`Send as ${label}`}>
              {content}
              <TavrenIcon name="chevron-down" />
            </button>
          }
        />
      ) : (
        <span className="sender-choice" data-unresolved={shown.kind === 'unresolved' || undefined}>
          {content}
        </span>
      )}
      {own && !own.verified && (
        <span
          role="img"
          aria-label="Not verified: the message may be sent as your primary address"
          data-tooltip="The message may be sent as your primary address"
        >
          <Tag tone="warning">unverified</Tag>
        </span>
      )}
    </div>
  );
}
