/** Reads letters that the user has sent from a mailbox. Nobody else's words are among them. */
import type { MessageModel } from '../../../engine/mail.ts';
import type { SentSample } from '../../../data/render/signatureSuggestion.ts';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';
import type { TavrenBridge } from '../../bridge/bridge.ts';
import { bareAddress } from './signatureTargets.ts';

export type SentMailBridge = Pick<TavrenBridge['live'], 'listThreads' | 'getThreadMessages'>;

/** Rejects with a sentence for the user when it cannot be said what was sent. */
export async function readSentSamples(
  live: SentMailBridge,
  { accountId, email, sendAsIdentities, route }: AccountSummary,
  limit: number,
): Promise<SentSample[]> {
  if (route === 'platform') throw new Error('the mail of this mailbox is not kept on this computer');
  const own = new Set([email, ...sendAsIdentities.map(({ address }) => address)].map(bareAddress));
  // Whoever forges a sender can write "from" the user, but not into the folder of sent mail.
  const isOwn = ({ from, labels }: MessageModel) => labels.includes('sent') && own.has(bareAddress(from.email));
  const samples = new Map<string, SentSample>();
  let areSomeMissing = false;
  for (const { thread_id: threadId } of await live.listThreads({ accountId, folder: 'sent', limit, offset: 0 })) {
    for (const message of (await live.getThreadMessages(threadId)).filter(isOwn).reverse()) {
      const { body_html: html, body_text: text } = message;
      if (html === null && text === null) areSomeMissing = true;
      // A letter may lie in the folder twice.
      else
        samples.set(message.message_id_header ?? message.message_id, { html, text, fromAddress: message.from.email });
    }
    if (samples.size >= limit) break;
  }
  if (samples.size === 0 && areSomeMissing) throw new Error('the texts of your sent mail are not on this computer yet');
  return [...samples.values()].slice(0, limit);
}
