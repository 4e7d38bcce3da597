/**
 * The mailboxes that people have linked in the cloud:
 *
 *     const mailbox = await cloud.mailboxes.link('ann@tavren.example', 'google', 'alice@gmail.com');
 *     mailbox.rights.send = false;
 *     await cloud.mailboxes.unlink(mailbox.id);
 *     providers.google.identity.revokeAccess('alice@gmail.com'); // as the user does at Google
 *
 * In the browser, `identity.behaviour.whoSignsIn` says whose mailbox is linked. A Proton one is linked by the first letter
 * that is forwarded (`cloud.forwarding`).
 */
import { randomUUID } from 'node:crypto';
import type { IdentityProvider } from '../providers/identityProvider.ts';
import type { MailServer } from '../mailServer.ts';
import type { CloudGrant } from '../providers/cloudGrants.ts';
import { inEnvelope, page, refusal, type Routes } from './routes.ts';

export interface LinkedMailbox {
  id: number;
  /** Who linked it, by the address at Tavren. */
  person: string;
  provider: string;
  address: string;
  displayName: string | null;
  /** What the cloud says that it may do there, and does. */
  rights: { html: boolean; send: boolean; triage: boolean };
  /** Where its mail lies, and with what the cloud signs in there: nothing once it may not any more. */
  mail: { server: MailServer; signIn(): Promise<MailLogin | '' | undefined> };
  grant?: CloudGrant;
}

export type MailLogin = { user: string; accessToken: string } | { user: string; pass: string };

export type OAuthName = 'google' | 'm365';
export type SignInProviders = Record<OAuthName, { authorizeUrl: string; identity: IdentityProvider; mail: MailServer }>;

/** What is to be done once the browser comes back from a provider. */
interface Errand {
  person: string;
  provider: OAuthName;
  rights: (keyof LinkedMailbox['rights'])[];
}

const RIGHT_OF: Record<string, keyof LinkedMailbox['rights']> = { email_send: 'send', email_modify: 'triage' };

export type Mailboxes = ReturnType<typeof createMailboxes>;

export function createMailboxes(providers: SignInProviders) {
  /** All of them, in the order in which they were linked. */
  const linked: LinkedMailbox[] = [];
  const errands = new Map<string, Errand>();
  let lastId = 0;
  const { google, m365 } = providers;
  const authorizeUrls: Record<OAuthName, string> = { google: google.authorizeUrl, m365: m365.authorizeUrl };

  function add(mailbox: Pick<LinkedMailbox, 'person' | 'provider' | 'address' | 'mail' | 'grant'>): LinkedMailbox {
    const rights = { html: true, send: true, triage: true };
    const added = { id: (lastId += 1), displayName: null, rights, ...mailbox };
    linked.push(added);
    return added;
  }

  const find = (person: string, address: string) =>
    linked.find((mailbox) => mailbox.person === person && mailbox.address === address);

  /** Once more for one that is linked already, with a new grant. */
  async function link(person: string, provider: OAuthName, address: string): Promise<LinkedMailbox> {
    const { identity, mail: server } = providers[provider];
    const grant = await identity.cloudGrants.open(address);
    const signIn = async () => {
      const accessToken = await grant.token();
      return accessToken && { user: address, accessToken };
    };
    const mail = { server, signIn };
    const known = find(person, address);
    return known ? Object.assign(known, { grant, mail }) : add({ person, provider, address, mail, grant });
  }

  async function unlink(id: number): Promise<void> {
    const index = linked.findIndex((mailbox) => mailbox.id === id);
    const [mailbox] = linked.splice(index, index < 0 ? 0 : 1);
    await mailbox?.grant?.end();
  }

  const own = (person: string, id: unknown) =>
    linked.find((mailbox) => mailbox.person === person && String(mailbox.id) === String(id));

  /** The provider's own page, from which the browser returns with this errand. */
  function errandUrl(errand: Errand, address: string): string {
    const url = new URL(authorizeUrls[errand.provider]);
    const state = randomUUID();
    errands.set(state, errand);
    url.searchParams.set('state', state);
    url.searchParams.set('login_hint', address);
    return url.href;
  }

  const routes: Routes = {
    'GET /api/v1/providers'({ person }) {
      const items = linked.filter((mailbox) => mailbox.person === person).map(rowOf);
      return inEnvelope({ items, total: items.length });
    },

    'DELETE /api/v1/providers/:id': async ({ person, path }) => {
      const mailbox = own(person, path['id']);
      if (!mailbox) return refusal(404, 'account_not_found');
      await unlink(mailbox.id);
      return { status: 204 };
    },

    'GET /api/v1/providers/:provider/authorize'({ person, path }) {
      const provider = path['provider']!;
      if (!isOAuth(provider)) return refusal(404, 'provider_unsupported');
      return inEnvelope({ url: errandUrl({ person, provider, rights: [] }, person) });
    },

    'GET /api/v1/providers/:provider/request-permissions'({ person, path, query }) {
      const provider = path['provider']!;
      const rights = (query.get('capabilities') ?? '').split(',').map((name) => RIGHT_OF[name]);
      if (!isOAuth(provider) || !rights.every((right) => right !== undefined)) return refusal(400, 'invalid_request');
      const mailboxes = linked.filter((mailbox) => mailbox.person === person && mailbox.provider === provider);
      const inNeed = mailboxes.find((mailbox) => rights.some((right) => !mailbox.rights[right])) ?? mailboxes[0];
      if (!inNeed) return refusal(404, 'account_not_found');
      return inEnvelope({ url: errandUrl({ person, provider, rights }, inNeed.address) });
    },

    'GET /api/v1/providers/accounts/:id/access-token': async ({ person, path }) => {
      const mailbox = own(person, path['id']);
      if (!mailbox) return refusal(404, 'account_not_found');
      const access_token = await mailbox.grant?.token();
      return access_token ? inEnvelope({ access_token }) : refusal(403, 'grant_ended');
    },
  };

  const openRoutes: Routes = {
    'GET /providers/callback': async ({ query }) => {
      const errand = errands.get(query.get('state') ?? '');
      errands.delete(query.get('state') ?? '');
      if (!errand) return page('This page was opened before.', 400);
      const { person, provider, rights } = errand;
      const address = await providers[provider].identity.cloudGrants.whoSaidYes(query.get('code') ?? '');
      if (!address) return page('You declined.');
      const mailbox = await link(person, provider, address);
      for (const right of rights) mailbox.rights[right] = true;
      return page(rights.length > 0 ? 'The permission is given.' : 'The mailbox is connected.');
    },
  };

  return { linked, authorizeUrls, link, unlink, find, own, add, routes, openRoutes };
}

const isOAuth = (provider: string): provider is OAuthName => provider === 'google' || provider === 'm365';

const rowOf = ({ id, provider, address, displayName, rights }: LinkedMailbox) => ({
  id,
  provider,
  account_email: address,
  display_name: displayName,
  mail_capabilities: { ...rights },
});
