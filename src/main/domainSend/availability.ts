/** Whether letters can leave from a domain of the user's own at this moment, by Resend's own word. */
import type { ResendDomainState } from '../../../bridge/domainSend.ts';
import { failureText } from '../../shared/failureText.ts';
import type { ResendPassthrough } from './resendPassthrough.ts';
import type { ResendKeyState } from './resendSecretStore.ts';

export type DomainSendAvailability =
  | { available: true; domains: ResendDomainState[] }
  | { available: false; reason: string; domains: ResendDomainState[] };

/**
 * Answers with a reason instead of throwing, also when the request for the domains fails. The
 * stored key is judged first, so without a usable one Resend isn't asked at all.
 */
export async function domainSendAvailability(
  { configured, error }: ResendKeyState,
  passthrough: Pick<ResendPassthrough, 'domains'>,
): Promise<DomainSendAvailability> {
  const refuse = (reason: string, domains: ResendDomainState[] = []) =>
    ({ available: false, reason, domains }) as const;
  // Comes before `configured`, so a key that can't be read isn't reported as one that was never
  // added.
  if (error !== null) return refuse(error);
  if (!configured) return refuse('No Resend API key — add one to send from your own domains.');
  try {
    const domains = await passthrough.domains();
    const isAnyReady = domains.some(({ sendingVerified }) => sendingVerified);
    // One ready domain is enough. Without one the list is still returned, so that a page can show
    // how each domain stands.
    return isAnyReady
      ? { available: true, domains }
      : refuse('Your Resend account has no sending-verified domain yet.', domains);
  } catch (unread) {
    return refuse(failureText(unread, 'Resend could not be read'));
  }
}
