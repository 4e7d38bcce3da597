/** A mailbox for measuring how conversations open: the newest message of each is a letter that a designer made. */
import { createRandom } from '../random.ts';
import type { SampleMessage } from '../sampleMail.ts';

/**
 * The number goes into the Message-IDs, the subject and the links, so two plans in one mailbox
 * must not share it.
 */
export interface ConversationPlan {
  number: number;
  /**
   * Counts the newest one too: with 1 there is just the letter and no answer before it.
   */
  messages: number;
  /** Of the newest message. */
  letterBytes: number;
  /**
   * Also the number of rows in the letter. They share its size, so more pictures leave less text
   * beside each.
   */
  pictures: number;
  /** The others are HTML too, as most programs write them. */
  hasHtmlAnswers?: boolean;
}

const WORDS =
  `harbour lantern copper quay timber morning ferry letter garden winter window bread river market paper evening`.split(
    ' ',
  );

/** By the last link of a letter one can tell that it is all there. */
export const lastLinkOf = ({ number }: Pick<ConversationPlan, 'number'>) => `https://tide.example/leave/${number}`;

/**
 * The words come from a generator made from the plan's number, not from the clock, because the
 * benchmark builds the letter a second time to show it in a bare frame.
 */
export function designedLetter(plan: ConversationPlan): string {
  const { number, letterBytes, pictures } = plan;
  const random = createRandom(number);
  // Draws from the one generator of the letter, so another order of calls, or one call more,
  // changes the words of everything after it.
  const words = (count: number) =>
    Array.from({ length: count }, () => WORDS[Math.floor(random() * WORDS.length)]).join(' ');
  const start = `<!doctype html>
<html><head><meta charset="utf-8"><title>The Tide Table ${number}</title><style type="text/css">
body{margin:0;background:#f4f1ea}.card{border-radius:8px;overflow:hidden}.button:hover{background:#8a3d1c!important}
@media (max-width:620px){.column{display:block!important;width:100%!important}.hero{background-image:url(https://pics.example/hero-${number}.jpg)}}
</style></head><body bgcolor="#f4f1ea">
<table role="presentation" width="100%" cellpadding="0" cellspacing="0"><tr><td align="center">
<table role="presentation" width="600" class="card" style="background:#ffffff;border-collapse:collapse">
<tr><td class="hero" style="padding:28px;background:#22384a;color:#ffffff;font:28px Georgia,serif">The Tide Table ${number}</td></tr>
`;
  const end = `<tr><td style="padding:20px 28px;font:12px Arial,sans-serif;color:#888888">You asked for this letter.
<img src="https://tide.example/open.gif?${number}" width="1" height="1" alt=""><a href="${lastLinkOf(plan)}" style="color:#888888">Unsubscribe</a></td></tr>
</table></td></tr></table></body></html>
`;
  // If start and end took 1,600 characters together, a letter of 20,000 with 8 pictures would
  // leave (20,000 - 1,600) / 8 = 2,300 for each row. The text is plain ASCII, so characters and
  // bytes are the same number.
  const rowBytes = (letterBytes - start.length - end.length) / pictures;
  const rows = Array.from({ length: pictures }, (_, row) => {
    const head = `<tr><td style="padding:18px 28px;border-top:1px solid #e4e0d8"><table role="presentation" width="100%" cellpadding="0" cellspacing="0"><tr>
<td class="column" width="180" valign="top" style="padding:0 16px 0 0"><a href="https://tide.example/read/${number}/${row}?utm_source=letter"><img src="https://pics.example/${number}/${row}.jpg" width="180" height="120" alt="${words(3)}" style="display:block;border:0"></a></td>
<td class="column" valign="top"><h2 style="margin:0 0 6px;font:600 19px Georgia,serif;color:#22384a">${words(5)}</h2>
`;
    const foot = `<p style="margin:10px 0 0"><a class="button" href="https://tide.example/read/${number}/${row}" style="display:inline-block;padding:8px 14px;background:#b4532a;color:#ffffff;text-decoration:none">Read on</a></p></td></tr></table></td></tr>
`;
    let text = '';
    // Stops at the first paragraph that reaches the share, so a row is up to one paragraph too
    // long and the whole letter slightly larger than planned. Where head and foot fill the share
    // already, there is no paragraph at all.
    while (head.length + text.length + foot.length < rowBytes) {
      text += `<p style="margin:0 0 8px;font:15px/1.55 Helvetica,Arial,sans-serif;color:#444444">${words(24)}.</p>\n`;
    }
    return head + text + foot;
  });
  // The end has to come last: its link is the one by which the page script knows that the letter
  // is complete.
  return start + rows.join('') + end;
}

/** The first plan becomes the newest conversation. Only its last message is unread. */
export function* conversationMail(plans: readonly ConversationPlan[]): Generator<SampleMessage> {
  const now = Date.now();
  for (const [place, plan] of plans.entries()) {
    const idOf = (nth: number) => `<${plan.number}.${nth}@tide.example>`;
    for (let nth = 1; nth <= plan.messages; nth++) {
      const isNewest = nth === plan.messages;
      // Newest messages lie a minute apart, and messages within a conversation a second. The first
      // of 20 messages at place 2 is 120 + 19 = 139 seconds old. Whole seconds matter, as the Date
      // header drops milliseconds.
      const receivedMs = now - place * 60_000 - (plan.messages - nth) * 1000;
      const [type, body] = isNewest
        ? ['text/html', designedLetter(plan)]
        : plan.hasHtmlAnswers
          ? ['text/html', `<div><p>Answer ${nth} about the lanterns.</p><p>They come on <b>Monday</b>.</p></div>`]
          : ['text/plain', `Answer ${nth} about the lanterns.\n\nThey come on Monday, and the quay is free by then.\n`];
      // The second message names the first in both headers; the fifth answers the fourth and
      // refers to the first and the fourth. The empty string makes the blank line that ends the
      // headers.
      const source = [
        'From: The Tide Table <letters@tide.example>',
        'To: alice@harbourline.example',
        `Subject: ${nth > 1 ? 'Re: ' : ''}Letter ${plan.number}`,
        `Date: ${new Date(receivedMs).toUTCString()}`,
        `Message-ID: ${idOf(nth)}`,
        ...(nth > 1 ? [`In-Reply-To: ${idOf(nth - 1)}`, `References: ${idOf(1)} ${idOf(nth - 1)}`] : []),
        'MIME-Version: 1.0',
        `Content-Type: ${type}; charset=utf-8`,
        '',
        body,
      ].join('\n');
      // Lines are joined with a bare line feed above and changed here in one go, so no template
      // may contain a carriage return of its own.
      yield {
        folder: 'INBOX',
        isRead: !isNewest,
        isStarred: false,
        isAnswered: false,
        receivedMs,
        source: source.replaceAll('\n', '\r\n'),
      };
    }
  }
}
