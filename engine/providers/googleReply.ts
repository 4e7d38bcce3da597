/** Gmail's vacation responder. It has one text for everybody. */
import * as z from 'zod/mini';
import type { OutOfOffice } from '../../src/engine/commands.ts';
import { GMAIL } from './googleRules.ts';
import { filled, type KeptReply, requireWords } from './keptReply.ts';
import { refused } from './keptRules.ts';
import type { Road } from './road.ts';

const text = z.optional(z.string());
const flag = z.optional(z.boolean());
/**
 * Google writes 64-bit integers as strings in JSON, so read() passes both forms through Number.
 */
const timeMs = z.optional(z.union([z.string(), z.number()]));
/** What is off or empty may be missing. */
const VACATION = z.object({
  enableAutoReply: flag,
  responseSubject: text,
  responseBodyPlainText: text,
  responseBodyHtml: text,
  restrictToContacts: flag,
  restrictToDomain: flag,
  startTime: timeMs,
  endTime: timeMs,
});

export function googleReply(road: Road, now: () => number): KeptReply {
  const address = `${GMAIL}/${road.mailbox}/settings/vacation`;
  // A PUT replaces all settings, so a field that is left out is not kept. The answer tells what
  // Gmail made of them, and write() relies on that.
  const put = (body: z.infer<typeof VACATION>) => road.ask(address, VACATION, { method: 'PUT', body });

  return {
    async read() {
      const vacation = await road.ask(address, VACATION);
      const { restrictToDomain, restrictToContacts, startTime, endTime } = vacation;
      const body = filled(vacation.responseBodyHtml) ?? asHtml(filled(vacation.responseBodyPlainText));
      const subject = filled(vacation.responseSubject);
      // Gmail's own form asks for a first day only. Once it has come, the reply is simply on.
      const hasBegun = !endTime && Number(startTime) <= now();
      // With both restrictions set, the domain decides, and no text for outsiders is shown.
      const audience = restrictToDomain ? 'none' : restrictToContacts ? 'contacts' : 'all';
      // A missing time becomes NaN, which fails every comparison, so its field is left out. A
      // start in the past is told only if there is an end too.
      return {
        enabled: vacation.enableAutoReply === true,
        ...(Number(startTime) > 0 && !hasBegun && { start: new Date(Number(startTime)).toISOString() }),
        ...(Number(endTime) > 0 && { end: new Date(Number(endTime)).toISOString() }),
        ...(body && { internal_html: body }),
        ...(body && audience !== 'none' && { external_html: body }),
        external_audience: audience,
        ...(subject && { subject }),
      };
    },

    async write(wish) {
      const body = bodyFor(wish);
      if (wish.enabled) requireWords(body);
      // Needed twice: for the text that is kept when switching off, and to undo a change that
      // Gmail did not take over in full.
      const former = await road.ask(address, VACATION);
      const isForColleagues = wish.external_audience === 'none';
      // Later fields win, so the switch and the audience come from the wish even when `former` is
      // spread. In that case the earlier subject stays, and so do times that the wish does not
      // name.
      const kept = await put({
        // Switched off without a text, it keeps the one that it has.
        ...(!wish.enabled && body === undefined
          ? former
          : { responseBodyHtml: body ?? '', responseSubject: wish.subject ?? '' }),
        enableAutoReply: wish.enabled,
        restrictToDomain: isForColleagues,
        restrictToContacts: wish.external_audience === 'contacts',
        ...(wish.start && { startTime: String(Date.parse(wish.start)) }),
        ...(wish.end && { endTime: String(Date.parse(wish.end)) }),
      });
      // At this point the reply is already on, and without the restriction it would go to
      // everybody.
      if (!wish.enabled || !isForColleagues || kept.restrictToDomain) return;
      // Strangers must not get what was written for colleagues.
      await put(former);
      // Comes after the former settings are back. If putting them back fails, that error is thrown
      // instead.
      throw refused('Gmail answers colleagues alone only in accounts of a company or school');
    },
  };
}

/**
 * Undefined means that there is no text at all, which write() takes as a sign to keep the old one.
 * Two different texts are refused only for a reply that is on; otherwise the external one is
 * taken.
 */
function bodyFor({ enabled, internal_html, external_html, external_audience }: OutOfOffice): string | undefined {
  const [internal, external] = [filled(internal_html), filled(external_html)];
  if (external_audience === 'none') return internal ?? external;
  if (enabled && internal && external && internal !== external) {
    throw refused('Gmail sends the same reply to everybody, so write one text only, or the same one twice');
  }
  return external ?? internal;
}

/**
 * The "&" has to go first, or the one in "&lt;" would be escaped again. "a < b" becomes "a &lt;
 * b".
 */
const asHtml = (plain: string | undefined): string | undefined =>
  plain?.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replace(/\r?\n/g, '<br>');
