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
  if (typeof wish.enabled !== 'boolean') throw refused('it is not said whether the reply is on');
  const { start, end } = wish;
  if ((start === undefined) !== (end === undefined))
    throw refused('an absence needs both its start and its end, or neither');
  if (start !== undefined && !(Date.parse(start) < Date.parse(end!)))
    throw refused('the absence ends before it begins');
  const former = await reply.read();
  await reply.write(wish);
  const now = await reply.read();
  const [wanted, kept] = [wish, now].map((one) =>
    JSON.stringify(one.enabled ? [one.external_audience, inSeconds(one.start), inSeconds(one.end)] : 'off'),
  );
  if (wanted !== kept || (wish.enabled && hasFormerText(wish, former, now)))
    throw refused('the provider reported success, but its out-of-office reply is another one');
}

/** Providers tidy up what they are given, so a text that differs may still be the one that was written. */
function hasFormerText(wish: OutOfOffice, former: OutOfOffice, now: OutOfOffice): boolean {
  const isUnchanged = now.internal_html === former.internal_html && now.external_html === former.external_html;
  const words = textsOf(now);
  return isUnchanged && textsOf(wish).some((text) => !words.includes(text));
}

/** What people will read. */
const textsOf = ({ internal_html, external_html, external_audience }: OutOfOffice): string[] =>
  (external_audience === 'none' ? [filled(internal_html) ?? external_html] : [internal_html, external_html])
    .filter((html) => filled(html) !== undefined)
    .map((html) => htmlText(html!).replace(/\s+/g, ' ').trim());

const inSeconds = (time: string | undefined) => (time === undefined ? null : Math.floor(Date.parse(time) / 1000));

/** Without them, people would get an empty letter. */
export function requireWords(...texts: (string | undefined)[]): void {
  const saysNothing = (html = '') => htmlText(html).trim() === '' && !/<img\b/i.test(html);
  if (texts.some(saysNothing)) throw refused('the out-of-office reply has no text for some of those who would get it');
}

export const filled = (text: string | null | undefined): string | undefined => (text?.trim() ? text : undefined);
