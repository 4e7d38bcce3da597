/** Microsoft's automatic replies. They have no subject of their own. */
import * as z from 'zod/mini';
import { graphOf, IN_UTC, momentOf, UTC_TIME } from './graph.ts';
import { filled, type KeptReply, requireWords } from './keptReply.ts';
import { ANYTHING, type Road } from './road.ts';

const REPLIES = z.object({
  status: z.enum(['disabled', 'alwaysEnabled', 'scheduled']),
  externalAudience: z.enum(['none', 'contactsOnly', 'all']),
  scheduledStartDateTime: z.nullish(UTC_TIME),
  scheduledEndDateTime: z.nullish(UTC_TIME),
  internalReplyMessage: z.nullish(z.string()),
  externalReplyMessage: z.nullish(z.string()),
});

/**
 * Only `contacts` has another name at Microsoft. `read` turns it back by itself, so a change here
 * has to be made there too.
 */
const AUDIENCES = { none: 'none', contacts: 'contactsOnly', all: 'all' } as const;

export function microsoftReply(road: Road): KeptReply {
  const address = `${graphOf(road)}/mailboxSettings`;
  return {
    async read() {
      const headers = { prefer: IN_UTC };
      const replies = await road.ask(`${address}/automaticRepliesSetting`, REPLIES, { headers });
      const { status, externalAudience, scheduledStartDateTime: start, scheduledEndDateTime: end } = replies;
      // bodyOf gives undefined for a blank message, and the field is then left out below instead
      // of being an empty text.
      const [internal, external] = [replies.internalReplyMessage, replies.externalReplyMessage].map(bodyOf);
      return {
        enabled: status !== 'disabled',
        // At other times they mean nothing.
        ...(status === 'scheduled' && start && end && { start: inUtc(start), end: inUtc(end) }),
        ...(internal && { internal_html: internal }),
        ...(external && { external_html: external }),
        external_audience: externalAudience === 'contactsOnly' ? 'contacts' : externalAudience,
      };
    },

    async write({ enabled, start, end, internal_html, external_html, external_audience }) {
      // With the audience `none`, nobody outside gets a letter, so only the internal text has to
      // say something. A reply that is off may be empty.
      if (enabled) requireWords(internal_html, ...(external_audience === 'none' ? [] : [external_html]));
      // Both texts travel together: if only one is given, the other is overwritten with an empty
      // one.
      const messages = { internalReplyMessage: internal_html ?? '', externalReplyMessage: external_html ?? '' };
      const hasText = !!(filled(internal_html) ?? filled(external_html));
      // `start` alone can decide on "scheduled", because applyReply has already refused a start
      // without an end. A reply that is switched off still sends its times if it has them.
      const automaticRepliesSetting = {
        status: !enabled ? 'disabled' : start ? 'scheduled' : 'alwaysEnabled',
        externalAudience: AUDIENCES[external_audience],
        ...(start && end && { scheduledStartDateTime: zoned(start), scheduledEndDateTime: zoned(end) }),
        // Switched off without a text, it keeps the one that it has.
        ...((enabled || hasText) && messages),
      };
      await road.ask(address, ANYTHING, { method: 'PATCH', body: { automaticRepliesSetting } });
    },
  };
}

/**
 * Through a number, the seven digits become three: "10:00:00.0000000" is given back as
 * "10:00:00.000Z", after its date.
 */
const inUtc = (time: z.infer<typeof UTC_TIME>) => new Date(momentOf(time)).toISOString();
/**
 * The time is converted before its "Z" is cut off, so 12:00+02:00 is sent as 10:00:00.000 with the
 * zone beside it. toISOString throws on a time that cannot be read; applyReply refuses such a time
 * beforehand.
 */
const zoned = (time: string) => ({ dateTime: new Date(time).toISOString().replace('Z', ''), timeZone: 'UTC' });

/** It makes a page of what it was given. */
const bodyOf = (message: string | null | undefined): string | undefined =>
  filled(/<body[^>]*>([\s\S]*)<\/body>/i.exec(message ?? '')?.[1]?.trim() ?? message);
