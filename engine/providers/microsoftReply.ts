/** Microsoft's automatic replies. They have no subject of their own. */
import * as z from 'zod/mini';
import { graphOf } from './graph.ts';
import { filled, type KeptReply } from './keptReply.ts';
import { ANYTHING, type Road } from './road.ts';

const TIME = z.nullish(z.object({ dateTime: z.string(), timeZone: z.literal('UTC') }));
const REPLIES = z.object({
  status: z.enum(['disabled', 'alwaysEnabled', 'scheduled']),
  externalAudience: z.enum(['none', 'contactsOnly', 'all']),
  scheduledStartDateTime: TIME,
  scheduledEndDateTime: TIME,
  internalReplyMessage: z.nullish(z.string()),
  externalReplyMessage: z.nullish(z.string()),
});

const AUDIENCES = { none: 'none', contacts: 'contactsOnly', all: 'all' } as const;

export function microsoftReply(road: Road): KeptReply {
  const address = `${graphOf(road)}/mailboxSettings`;
  return {
    async read() {
      const headers = { prefer: 'outlook.timezone="UTC"' };
      const replies = await road.ask(`${address}/automaticRepliesSetting`, REPLIES, { headers });
      const { status, externalAudience, scheduledStartDateTime: start, scheduledEndDateTime: end } = replies;
      const [internal, external] = [replies.internalReplyMessage, replies.externalReplyMessage].map(bodyOf);
      return {
        enabled: status !== 'disabled',
        // At other times they mean nothing.
        ...(status === 'scheduled' && start && end && { start: inUtc(start.dateTime), end: inUtc(end.dateTime) }),
        ...(internal && { internal_html: internal }),
        ...(external && { external_html: external }),
        external_audience: externalAudience === 'contactsOnly' ? 'contacts' : externalAudience,
      };
    },

    async write({ enabled, start, end, internal_html, external_html, external_audience }) {
      const messages = { internalReplyMessage: internal_html ?? '', externalReplyMessage: external_html ?? '' };
      const hasText = !!(filled(internal_html) ?? filled(external_html));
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

/** It writes seven digits after the second, and no zone. */
const inUtc = (dateTime: string) =>
  new Date(`${dateTime.replace(/(\.\d{3})\d*$/, '$1').replace(/Z$/, '')}Z`).toISOString();
const zoned = (time: string) => ({ dateTime: new Date(time).toISOString().replace('Z', ''), timeZone: 'UTC' });

/** It makes a page of what it was given. */
const bodyOf = (message: string | null | undefined): string | undefined =>
  filled(/<body[^>]*>([\s\S]*)<\/body>/i.exec(message ?? '')?.[1]?.trim() ?? message);
