/** Takes addresses and secrets out of log text before it is written or handed on. */

/**
 * The order matters: a web address goes first, and takes a token inside it along. Schemes and mailbox names are bounded,
 * because without a limit one long line could hold the process for seconds.
 */
type Replacement = [pattern: RegExp, replacement: string];
const WEB_ADDRESS: Replacement = [/\b[a-z][a-z0-9+.-]{0,127}:\/\/[^\s"']+/gi, '[url]'];
const MAIL_ADDRESS: Replacement = [
  // In mail links and folder names the sign between name and host is written as a number.
  /(?<![\p{L}\p{N}])[\p{L}\p{N}._%+-]{1,128}(?:@|%(?:25)?40)[\p{L}\p{N}.-]+\.\p{L}{2,}/giu,
  '[address]',
];
const SECRETS: Replacement[] = [
  [/\bBearer\s+[a-z0-9._~+/=-]+/gi, 'Bearer [scrubbed]'],
  [/\bBasic\s+[A-Za-z0-9+/=]{8,}/g, 'Basic [scrubbed]'],
  [/\b(AUTH(?:ENTICATE)?\s+(?:PLAIN|LOGIN|XOAUTH2|OAUTHBEARER))\s+\S+/gi, '$1 [scrubbed]'],
  [
    /("?\b(?:refresh_token|access_token|client_secret|password|passwd|secret|token)\b"?\s*:\s*)"(?:[^"\\]|\\.)*"/gi,
    '$1"[scrubbed]"',
  ],
  [/("?\b(?:refresh_token|access_token|client_secret|password|passwd|secret)\b"?\s*:\s*)[^\s,;}"']+/gi, '$1[scrubbed]'],
  [/(refresh_token|password|passwd|secret|token|assertion)=[^&\s"']+/gi, '$1=[scrubbed]'],
  // One that lets somebody in, not the number with which a program ended.
  [/(?!(?<=exit(?:ed)?[ _]?)code=(?:-?\d+|null)\b)(code)=[^&\s"']+/gi, '$1=[scrubbed]'],
  [/\b(?:sk-ant-|ya29\.|1\/\/|eyJ)[A-Za-z0-9._/-]{8,}/g, '[scrubbed]'],
  [/\bre_[A-Za-z0-9_]{16,}/g, '[scrubbed]'],
];

const scrub = (raw: string, replacements: readonly Replacement[]) =>
  replacements.reduce((text, [pattern, replacement]) => text.replace(pattern, replacement), raw);

export const scrubDiagnosticText = (raw: string): string => scrub(raw, [WEB_ADDRESS, MAIL_ADDRESS, ...SECRETS]);

/** For what the user reads, whose own mail addresses are no secret. */
export const scrubSecrets = (raw: string): string => scrub(raw, [WEB_ADDRESS, ...SECRETS]);
