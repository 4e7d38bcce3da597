/**
 * Says whether letters can leave from a domain of the user's own, keeps the key for it, and sends them. Nothing is known
 * from before: Resend is asked each time.
 */
import type {
  DomainSendComposeRequest,
  DomainSendComposeResult,
  DomainSendKeyAnswer,
  DomainSendRemovalAnswer,
  DomainSendStatus,
} from '../../../bridge/domainSend.ts';
import { failureText } from '../../shared/failureText.ts';
import type { MailDomainSendSeam } from '../mailTools/mailTool.ts';
import { domainSendAvailability } from './availability.ts';
import { composerDraft, newSendId, sendDomainCompose } from './composerRoute.ts';
import type { SendFromDomain } from './domainLetters.ts';
import type { DomainSendHandler } from './assistantRoute.ts';
import type { ResendDelivery, ResendPassthrough } from './resendPassthrough.ts';
import { MAX_KEY_LENGTH, type ResendSecretStore } from './resendSecretStore.ts';

/** The longest key that is taken from a paste. */
export const MAX_KEY_CHARS = MAX_KEY_LENGTH;
const UNUSABLE_KEY =
  'That is no Resend API key: it has no spaces inside, and only plain letters, digits and signs. Nothing was saved.';

/**
 * Turns both outcomes into an answer, so a caller need not catch. Only the type is checked here;
 * the form of the id is judged by deliveryStatus, and a string such as "a b" comes back as its
 * refusal, worded by failureText.
 */
export async function domainSendStatus(
  passthrough: Pick<ResendPassthrough, 'deliveryStatus'>,
  providerId: unknown,
): Promise<{ ok: true; delivery: ResendDelivery } | { ok: false; error: string }> {
  if (typeof providerId !== 'string') return { ok: false, error: 'provider_id is required' };
  try {
    return { ok: true, delivery: await passthrough.deliveryStatus(providerId) };
  } catch (error) {
    return { ok: false, error: failureText(error, 'Resend status could not be read') };
  }
}

export interface DomainSendRuntimePorts {
  secrets: Pick<ResendSecretStore, 'put' | 'remove' | 'state'>;
  passthrough: Pick<ResendPassthrough, 'assertSendable' | 'deliveryStatus' | 'domains' | 'send'>;
  encryptionAvailable(): boolean;
  /** Keeps a letter from being sent by anybody else, and notes what became of it. */
  leave?(letter: DomainSendComposeRequest, send: SendFromDomain): Promise<DomainSendComposeResult>;
}

/**
 * Holds nothing but its ports. Each answer reads the secret store and Resend anew, so a changed
 * key or domain shows in the next call without any refresh.
 */
export class DomainSendRuntime {
  readonly #ports: DomainSendRuntimePorts;

  constructor(ports: DomainSendRuntimePorts) {
    this.#ports = ports;
  }

  /**
   * Has to stay a function: field initialisers run before the constructor body, when #ports is not
   * yet set.
   */
  readonly #availability = () => domainSendAvailability(this.#ports.secrets.state(), this.#ports.passthrough);

  async status(): Promise<DomainSendStatus> {
    const { configured } = this.#ports.secrets.state();
    const known = await this.#availability();
    return {
      encryptionAvailable: this.#ports.encryptionAvailable(),
      configured,
      available: known.available,
      reason: known.available ? null : known.reason,
      domains: known.domains,
    };
  }

  async setKey(value: unknown): Promise<DomainSendKeyAnswer> {
    // Trimmed before it is judged, so a line break caught by the paste does no harm. What is no
    // string becomes empty and fails the pattern below.
    const key = typeof value === 'string' ? value.trim() : '';
    // Visible ASCII without the space, at least one character: " re_ab\n" passes as "re_ab", while
    // "re ab" is refused. The length is taken after trimming.
    const isKey = key.length <= MAX_KEY_CHARS && /^[\x21-\x7e]+$/.test(key);
    const kept = isKey ? this.#ports.secrets.put(key) : { ok: false as const, error: UNUSABLE_KEY };
    // The status is read after the attempt, so it already describes the new key. After a refusal
    // here the store was not touched, and the status is that of whatever was held before.
    return { ...(await this.status()), saved: kept.ok, error: kept.ok ? null : kept.error };
  }

  async removeKey(): Promise<DomainSendRemovalAnswer> {
    const removed = this.#ports.secrets.remove();
    // Removal comes first, so the status beside it tells what is left in the store.
    return { ...(await this.status()), removed };
  }

  /**
   * An unreadable draft goes back with its own error before Resend is asked anything. Otherwise
   * leave decides whether and when the sending callback runs.
   */
  async sendFromComposer(raw: unknown): Promise<DomainSendComposeResult> {
    const read = composerDraft(raw);
    if (!read.ok) return read;
    // Without a leave port the letter is sent at once, and nothing can stop it at the last moment.
    const { leave = (_letter, send) => send(async () => true), passthrough } = this.#ports;
    // Availability and the send id are made inside the callback, so a letter that leave holds back
    // costs no request, and each run of the callback has an id of its own.
    return leave(read.value, async (mayLeave) =>
      sendDomainCompose(read.value, passthrough, await this.#availability(), newSendId(), mayLeave),
    );
  }

  /** For agents, whose letters the user has confirmed in a window of the main process. */
  seam(handler: DomainSendHandler): MailDomainSendSeam {
    const { passthrough, secrets } = this.#ports;
    return {
      // Answers ok even when no domain can send; the caller has to look at available and reason.
      // sending_domains is the verified part of domains, by name.
      capability: async () => {
        const known = await this.#availability();
        return {
          ok: true,
          available: known.available,
          reason: known.available ? null : known.reason,
          sending_domains: known.domains.filter(({ sendingVerified }) => sendingVerified).map(({ name }) => name),
          domains: known.domains.map(({ name, status, sendingVerified }) => ({
            name,
            status,
            sending_verified: sendingVerified,
          })),
        };
      },
      // Asks the store first, so that trouble with the key is told without a request. A store
      // error goes before a missing key, because configured alone would not tell the two apart.
      async precheck(from) {
        const { configured, error } = secrets.state();
        if (error !== null) return { ok: false, error };
        if (!configured)
          return { ok: false, error: 'no Resend API key is held, so no domain can send; nothing was sent' };
        try {
          // No list is handed over, so the domains are read from Resend for this check. A later
          // send has to check again.
          await passthrough.assertSendable(from);
          return { ok: true };
        } catch (refusal) {
          return { ok: false, error: failureText(refusal, 'Resend could not be read') };
        }
      },
      // Only names are changed here. mayLeave travels beside the request, not in it.
      send: ({ intent, send_id: sendId, mayLeave }) => handler({ intentToken: intent, sendId }, mayLeave),
      delivery: ({ provider_id: providerId }) => domainSendStatus(passthrough, providerId),
    };
  }
}
