/*
 * Checks that events with long contents survive parsing, both where the file is cut out of the
 * payload and where the whole is read as JSON.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { EngineEvent } from '../../engine/events.ts';
import { engineFetchRaw } from '../attachments/engineFetch.ts';
import { parseEvent } from './eventPayload.ts';

const received = (event: object) => parseEvent(Buffer.from(JSON.stringify(event)));

test('a long file arrives whole, with line ends in it or without', async () => {
  // The bytes repeat every 251, so a lost or shifted part would show.
  const file = Buffer.from(Array.from({ length: 2_000_001 }, (_, at) => at % 251));
  const base64 = file.toString('base64');
  // Line ends are escaped in JSON, so the second form contains backslashes and takes the plain
  // JSON path.
  for (const data_base64 of [base64, base64.replace(/.{76}/g, '$&\r\n')]) {
    const answer = { event: 'raw_message_result', request_id: 1, source: 'provider', ok: true, data_base64 };
    const port = { sendCommand: async () => received({ ...answer, size_bytes: file.length }) as EngineEvent };
    const fetched = await engineFetchRaw(port, () => 1, 'acc:a', 'm');
    assert.ok(fetched.ok && file.equals(fetched.bytes));
  }
});

test('a long event in which somebody only writes of a file stays as it is', () => {
  const text = `{"data_base64":"QUJD"} ${'x'.repeat(2_000_000)}`;
  for (const event of [
    { event: 'error', message: text },
    { event: 'error', message: text, cause: { data_base64: 'QUJD' } },
  ]) {
    assert.deepEqual(received(event), event);
  }
});
