/** The reply that a provider sends by itself while its user is away. */
import type { OutOfOffice } from '../../src/engine/commands.ts';
import { htmlText } from '../mime/htmlText.ts';
import { refused } from './keptRules.ts';

export interface KeptReply {
  read(): Promise<OutOfOffice>;
  write(wish: OutOfOffice): Promise<void>;
}

/** Writes it, and counts as done only what the provider says afterwards. */
export async function applyReply(reply: KeptReply, wish: OutOfOffice | undefined): Promise<void> {
  if (!wish) throw refused('no out-of-office reply has been written yet');
  const { start, end } = wish;
  if ((start === undefined) !== (end === undefined))
    throw refused('an absence needs both its start and its end, or neither');
  if (start !== undefined && !(Date.parse(start) < Date.parse(end!)))
    throw refused('the absence ends before it begins');
  await reply.write(wish);
  const now = await reply.read();
  const [wanted, kept] = [wish, now].map((one) =>
    JSON.stringify(one.enabled ? [one.external_audience, inSeconds(one.start), inSeconds(one.end)] : 'off'),
  );
  const saysIt =
    saysTheSame(wish.internal_html, now.internal_html) &&
    (wish.external_audience === 'none' || saysTheSame(wish.external_html, now.external_html));
  if (wanted !== kept || (wish.enabled && !saysIt))
    throw refused('the provider reported success, but its out-of-office reply is another one');
}

/** Providers change the HTML, but not its words. Without a wish there is nothing to compare. */
function saysTheSame(wanted: string | undefined, kept: string | undefined): boolean {
  const [wantedWords, keptWords] = [wanted, kept].map((html) => htmlText(html ?? '').replace(/\s+/g, ''));
  return !wantedWords || wantedWords === keptWords;
}

const inSeconds = (time: string | undefined) => (time === undefined ? null : Math.floor(Date.parse(time) / 1000));

export const filled = (text: string | null | undefined): string | undefined => (text?.trim() ? text : undefined);
