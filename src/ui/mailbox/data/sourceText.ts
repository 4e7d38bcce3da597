/** A message as it travelled, or what can be told of it without that. */
import type { FetchRawResult } from '../../../../bridge/export.ts';
import type { ReaderMessageVM } from '../../message/viewModels.ts';

export function textOfRaw(answer: FetchRawResult): string | undefined {
  if (!answer.ok) return undefined;
  // Bytes that are no UTF-8 are shown one by one, as a mail server would.
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(answer.bytes);
  } catch {
    return new TextDecoder('latin1').decode(answer.bytes);
  }
}

export function reconstructSource(message: ReaderMessageVM, threadSubject: string): string {
  const headers: [name: string, value: string | null | undefined][] = [
    ['From', message.fromName === message.fromEmail ? message.fromEmail : `${message.fromName} <${message.fromEmail}>`],
    ['To', message.toAddresses.join(', ')],
    ['Cc', message.ccAddresses.join(', ')],
    ['Subject', message.subject ?? threadSubject],
    ['Date', message.iso],
    ['Message-ID', message.messageIdHeader],
    ['In-Reply-To', message.references[0]],
  ];
  const lines = headers.flatMap(([name, value]) => (value ? [`${name}: ${value}`] : []));
  return [...lines, '', message.bodyText ?? message.bodyHtml ?? ''].join('\n');
}
