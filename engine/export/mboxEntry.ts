/** Puts one message into the form in which a file holds many. `import/mbox.ts` takes it apart again. */

const DAYS = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'];
const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];
/** For a message without a sender that could stand in its line. */
const NOBODY = 'MAILER-DAEMON';

const RETURN = 0x0d;
const END_OF_LINE = /\r\n/g;
/** It would begin the next message. */
const SEPARATOR = /(^|\n)(>*From )/g;

/** "Mon Jan  7 12:00:00 2030", in UTC. */
function dateLine(dateMs: number): string {
  const date = new Date(dateMs);
  const time = date.toISOString().slice(11, 19);
  const day = String(date.getUTCDate()).padStart(2);
  return `${DAYS[date.getUTCDay()]} ${MONTHS[date.getUTCMonth()]} ${day} ${time} ${date.getUTCFullYear()}`;
}

/** In pieces that follow each other. */
export function mboxEntry(source: Buffer, sender: string, dateMs: number): Buffer[] {
  const from = /^[!-~]+$/.test(sender) ? sender : NOBODY;
  const needsChange = source.includes(RETURN) || source.includes('From ');
  const message = needsChange
    ? Buffer.from(source.toString('latin1').replace(END_OF_LINE, '\n').replace(SEPARATOR, '$1>$2'), 'latin1')
    : source;
  const end = message.at(-1) === 0x0a ? '\n' : '\n\n';
  return [Buffer.from(`From ${from} ${dateLine(dateMs)}\n`), message, Buffer.from(end)];
}
