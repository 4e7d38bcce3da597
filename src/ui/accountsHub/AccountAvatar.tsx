/** An account's initials in its colour. It repeats what stands beside it, so it is silent. */
import type { CSSProperties } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { accountAccentColor, accountInitials } from './accountLooks.ts';

/**
 * An accountId of null draws an avatar that belongs to no account, so it takes no colour of its
 * own.
 */
export interface AccountAvatarProps {
  accountId: AccountId | null;
  label: string;
  size?: number;
}

export function AccountAvatar({ accountId, label, size = 28 }: AccountAvatarProps) {
  // React leaves out a style entry that is undefined, so without an account --account-color is not
  // set here.
  const color = accountId === null ? undefined : accountAccentColor(accountId);
  const style = { width: size, height: size, '--account-color': color } as CSSProperties;
  // An empty result draws the icon instead, and turns data-drawn into undefined, so the attribute
  // is absent.
  const initials = accountInitials(label);
  return (
    <span className="tavren-avatar" style={style} aria-hidden="true" data-drawn={initials || undefined}>
      {!initials && <TavrenIcon name="account" />}
    </span>
  );
}
