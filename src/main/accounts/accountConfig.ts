/** Judges the configuration of a mailbox with a password, as it comes from a page or from disk. */
import { X509Certificate } from 'node:crypto';
import * as z from 'zod';
import { isFilledText } from '../../../bridge/values.ts';
import type { AccountConfig, AccountTrustWire, ServerConfig } from '../../engine/accounts.ts';
import { parseAccountTrust, type TrustParse, validateCustomCa } from '../../shared/accountTrust.ts';
import { filledText, lenientObject } from '../channels/schemas.ts';

const SERVER = z.object({
  host: filledText,
  port: z.int().min(1).max(65_535),
  // Without encryption a password would cross the network in the clear: that cannot be configured at all.
  security: z.enum(['tls', 'starttls']),
  username: filledText,
  password: z.string().min(1),
});

/** Everything else is dropped, so that nothing unjudged reaches disk or engine. */
const ACCOUNT = z.object({
  account_id: filledText,
  email: filledText,
  display_name: z.string().nullable(),
  imap: SERVER,
  smtp: SERVER,
});

const serverFaults = (which: 'imap' | 'smtp') =>
  z.object(
    {
      security: z
        .unknown()
        .refine(
          (security) => security !== 'none',
          `${which} security 'none' is rejected — plaintext credentials are not configurable`,
        )
        .optional(),
    },
    `${which} config is required`,
  );

const filled = (reason: string) => z.string(reason).refine(isFilledText, reason);

/** Names the first fault that the user can do something about. */
const FAULTS = z.object(
  {
    account_id: filled('account_id is required'),
    email: filled('email is required'),
    imap: serverFaults('imap'),
    smtp: serverFaults('smtp'),
  },
  'account config must be an object',
);

/** What decides on the exceptions from the rules of TLS. */
const host = lenientObject({ host: z.string().catch('') });
const TRUST = lenientObject({ trust: z.unknown().optional(), imap: host, smtp: host });

export function parseServer(value: unknown): ServerConfig | null {
  return SERVER.safeParse(value).data ?? null;
}

/** A proxy's password that was left blank is taken from `stored`. */
export function parseAccountConfig(value: unknown, stored?: AccountTrustWire): AccountConfig | null {
  const account = ACCOUNT.safeParse(value).data;
  const trust = parseTrust(value, stored);
  if (!account || !trust.ok) return null;
  return trust.trust ? { ...account, trust: trust.trust } : account;
}

/** What is wrong with a configuration that was refused. */
export function rejectReason(value: unknown, stored?: AccountTrustWire): string {
  const fault = FAULTS.safeParse(value).error?.issues[0];
  if (fault) return fault.message;
  const trust = parseTrust(value, stored);
  return trust.ok ? 'invalid account config' : `certificate / proxy settings refused: ${trust.reason}`;
}

/** Why the certificate authorities that an account brings cannot be trusted; null when nothing speaks against them. */
export function customCaRefusal(
  { trust }: Pick<AccountConfig, 'trust'>,
  now: Date | number = Date.now(),
): string | null {
  if (trust?.custom_ca_pem === undefined) return null;
  const judged = validateCustomCa(trust.custom_ca_pem, readCertificate, now);
  return judged.ok ? null : `The custom certificate authority was refused: ${judged.reason}`;
}

function readCertificate(der: Uint8Array) {
  const { subject, validFrom, validTo, fingerprint256, ca } = new X509Certificate(der);
  // One part of the name a line would break the sentence that quotes it.
  return { subject: subject.replaceAll('\n', ', '), validFrom, validTo, fingerprint256, ca };
}

function parseTrust(value: unknown, stored: AccountTrustWire | undefined): TrustParse {
  const { trust, imap, smtp } = TRUST.parse(value);
  return parseAccountTrust(trust, { imap: imap.host, smtp: smtp.host }, stored);
}
