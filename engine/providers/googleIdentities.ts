/** The addresses as which a Gmail account may send, each with the signature that Gmail keeps for it. */
import * as z from 'zod/mini';
import type { SendAsIdentityWire } from '../../src/engine/accounts.ts';
import { GMAIL } from './googleRules.ts';
import { refused } from './keptRules.ts';
import { ANYTHING, type Road } from './road.ts';

/**
 * Just `sendAs` and each `sendAsEmail` have to be there. What else is missing ends up as null or
 * false in readIdentities().
 */
const IDENTITIES = z.object({
  sendAs: z.array(
    z.object({
      sendAsEmail: z.string(),
      displayName: z.optional(z.string()),
      signature: z.optional(z.string()),
      isPrimary: z.optional(z.boolean()),
      isDefault: z.optional(z.boolean()),
      verificationStatus: z.optional(z.string()),
    }),
  ),
});

const addressOf = ({ mailbox }: Road) => `${GMAIL}/${mailbox}/settings/sendAs`;

export async function readIdentities(road: Road): Promise<SendAsIdentityWire[]> {
  const { sendAs } = await road.ask(addressOf(road), IDENTITIES);
  // An empty name or signature becomes null, like a missing one. The primary address counts as
  // verified whatever its status; another needs "accepted", so one that is "pending" is listed,
  // but as unverified.
  return sendAs.map(({ sendAsEmail, displayName, signature, isPrimary, isDefault, verificationStatus }) => ({
    address: { email: sendAsEmail, display_name: displayName || null },
    is_default: isDefault === true,
    send_on_behalf: false,
    signature_ref: signature || null,
    verified: isPrimary === true || verificationStatus === 'accepted',
  }));
}

export async function writeSignature(road: Road, identity: string, signature: string): Promise<void> {
  const wanted = identity.trim().toLowerCase();
  const known = (await readIdentities(road)).find(({ address }) => address.email.toLowerCase() === wanted);
  if (!known) throw refused(`Gmail does not let this account send as ${identity.trim()}`);
  // The path takes the address as Gmail spells it, not as the caller typed it.
  const address = `${addressOf(road)}/${encodeURIComponent(known.address.email)}`;
  await road.ask(address, ANYTHING, { method: 'PATCH', body: { signature } });
}
