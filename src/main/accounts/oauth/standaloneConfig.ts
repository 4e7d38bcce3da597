/** Describes a mailbox that signs in with its provider to the engine. */
import { type AccountConfig, type AccountId, accountIdForEmail, type OAuthProvider } from '../../../engine/accounts.ts';
import type { StandaloneOAuthConfig } from './clientConfig.ts';

export interface StandaloneIdentity {
  /** The address that signs in. */
  email: string;
  displayName?: string | null | undefined;
  /** A shared or delegated mailbox, opened with that sign-in. */
  mailboxAddress?: string | null | undefined;
  /** The address that this round must sign in as. */
  loginHint?: string | undefined;
}

const clean = (address: string | null | undefined) => address?.trim().toLowerCase() ?? '';

/** Whether the mailbox is another one than that of the address that signs in. */
export const isSharedMailbox = ({ email, mailboxAddress }: StandaloneIdentity) =>
  clean(mailboxAddress) !== '' && clean(mailboxAddress) !== clean(email);

export function standaloneAccountIdFor(identity: StandaloneIdentity): AccountId {
  const own = accountIdForEmail(identity.email);
  return isSharedMailbox(identity) ? `${own}::${clean(identity.mailboxAddress)}` : own;
}

/** The engine knows the providers' servers, and there is no password. */
const NO_SERVER = { host: '', port: 0, security: 'none', username: '', password: '' } as const;

export function buildStandaloneAccountConfig(
  provider: OAuthProvider,
  { clientId, clientSecret, tenant, scopes }: StandaloneOAuthConfig,
  identity: StandaloneIdentity,
): AccountConfig {
  const mailbox = clean(identity.mailboxAddress);
  const loginHint = identity.loginHint?.trim();
  return {
    account_id: standaloneAccountIdFor(identity),
    email: mailbox || identity.email.trim(),
    display_name: identity.displayName?.trim() || null,
    imap: { ...NO_SERVER },
    smtp: { ...NO_SERVER },
    oauth: {
      mode: 'standalone',
      provider,
      client_id: clientId,
      ...(clientSecret && { client_secret: clientSecret }),
      ...(tenant && { tenant }),
      ...(scopes && { scopes: [...scopes] }),
      ...(loginHint && { login_hint: loginHint }),
    },
    ...(mailbox && { mailbox_address: mailbox }),
  };
}
