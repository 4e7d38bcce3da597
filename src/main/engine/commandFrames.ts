/**
 * Writes commands to the engine, in their order. The frame of a command with a long text is made in small turns, between
 * which the main process answers others; whatever comes after it waits.
 */
import { randomUUID } from 'node:crypto';
import type { ClientCommand } from '../../engine/commands.ts';
import { encodeJsonFrame, frameInPieces } from '../../engine/frames.ts';
import { LongText } from '../../engine/longText.ts';
import { createPace } from '../pace/pace.ts';

const LONGEST_TURN_MS = 5;

const hasLongText = (command: ClientCommand) =>
  command.command === 'execute_task' && command.task.op === 'save_draft' && command.task.rfc822 instanceof LongText;

/** As files stand in a message: with 76 characters in each line. */
const BASE64_LINES = /^(?:[\w+/]{76}\r\n)*[\w+/=]{0,76}$/;
const LINE = 76;
const LINE_END = '\r\n'.length;
const ESCAPED_LINE_END = Buffer.from('\\r\\n');

/** As it stands between the quotes of a JSON text. Files have only line ends to escape: by hand that takes a tenth. */
function escaped(text: string): Buffer {
  if (!BASE64_LINES.test(text)) return Buffer.from(JSON.stringify(text).slice(1, -1));
  const source = Buffer.from(text, 'latin1');
  const lineEnds = Math.floor(text.length / (LINE + LINE_END));
  const target = Buffer.allocUnsafe(text.length + lineEnds * (ESCAPED_LINE_END.length - LINE_END));
  let to = 0;
  for (let from = 0; from < source.length; from += LINE + LINE_END) {
    to += source.copy(target, to, from, from + LINE);
    if (to < target.length) to += ESCAPED_LINE_END.copy(target, to);
  }
  return target;
}

async function encodeInTurns(command: ClientCommand): Promise<Uint8Array[]> {
  const texts: LongText[] = [];
  const mark = randomUUID();
  const outline = JSON.stringify(command, (_, member: unknown) => {
    if (!(member instanceof LongText)) return member;
    texts.push(member);
    return mark;
  });
  const payload: Buffer[] = [];
  const pace = createPace(LONGEST_TURN_MS);
  for (const [index, between] of outline.split(mark).entries()) {
    payload.push(Buffer.from(between));
    for (const piece of texts[index]?.pieces ?? []) {
      payload.push(escaped(piece));
      if (pace.isSpent()) await pace.rest();
    }
  }
  return frameInPieces(payload);
}

export interface EngineInput {
  write(bytes: Uint8Array): unknown;
}

export function createCommandWriter() {
  /** Settles when no frame is being made any more. */
  let busy: Promise<void> | undefined;

  /** At once, unless a long text is on its way: then the promise tells when it is done, or why it could not be. */
  return function write(input: EngineInput, command: ClientCommand): Promise<void> | undefined {
    if (!busy && !hasLongText(command)) {
      input.write(encodeJsonFrame(command));
      return undefined;
    }
    const written: Promise<void> = (busy ?? Promise.resolve())
      .catch(() => {})
      .then(async () => {
        try {
          const frame = hasLongText(command) ? await encodeInTurns(command) : [encodeJsonFrame(command)];
          for (const piece of frame) input.write(piece);
        } finally {
          if (busy === written) busy = undefined;
        }
      });
    busy = written;
    return written;
  };
}
