/** From what a mail server answers to what its user reads: nothing on the way may take one kind of failure for another. */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { toServerFailure } from '../../../engine/server/failures.ts';
import { failureKind, plainWords, REFUSALS } from '../../engine/failures.ts';
import { DRAFT_IS_SCHEDULED, NOT_SAVED_HERE, REFUSED_FOR_GOOD } from '../../engine/tasks.ts';
import { fileFailureText } from '../../shared/fileFailure.ts';
import { classifyErrorMessage } from '../accountStatus/errorClasses.ts';
import { describeLeg } from '../accounts/serverVerdict.ts';
import { refusalText } from './folders/folderFaults.ts';
import { threadFailureMessage } from './triage/refusals.ts';

/** Its name holds words by which others' failures are judged. */
const HOST = 'dns.certificate.example';

/** As the library reports an answer to a command. */
const no = (responseText: string, serverResponseCode?: string) => ({
  responseStatus: 'NO',
  responseText,
  serverResponseCode,
});
/**
 * An answer to a sign-in is marked as such by the library. The mark alone does not make it a
 * refused password: a server may also turn a sign-in away because it is busy.
 */
const login = (responseText: string, code?: string) => ({ ...no(responseText, code), authenticationFailed: true });

/**
 * Each row holds a fault, its kind for the engine, the class its account is shown with, and the
 * sentences for a folder and for a file. Where the last is left out, the file's sentence has to
 * match the folder's pattern. The `/^$/` at the full mailbox means that no sentence is given for a
 * file. Neighbouring rows differ in one thing: `OVERQUOTA` means a full mailbox with one text and
 * a busy server with another, and `No certificate` in a refused sign-in does not make it a failure
 * of TLS.
 */
const answers: [fault: object, kind: string, account: string, folder: RegExp, file?: RegExp][] = [
  [login('Authentication failed.', 'AUTHENTICATIONFAILED'), 'auth_required', 'auth_expired', /refuses the sign-in/],
  [{ code: 'EAUTH', responseCode: 535, response: '535 No certificate' }, 'auth_required', 'auth_expired', /sign-in/],
  [login('Authentication failed: too many connections'), 'throttled', 'throttled', /is busy/],
  [login('Temporary authentication failure.', 'UNAVAILABLE'), 'throttled', 'throttled', /is busy/],
  [no('Internal error occurred. Refer to server log.', 'SERVERBUG'), 'busy', 'throttled', /is busy/],
  [no('Mailbox is locked: no space left on device', 'INUSE'), 'busy', 'throttled', /is busy/],
  [no('Quota exceeded (mailbox for user is full)', 'OVERQUOTA'), 'full', 'config_error', /mailbox is full/, /^$/],
  [no('Account exceeded command or bandwidth limits. (Failure)', 'THROTTLED'), 'busy', 'throttled', /is busy/],
  [no('Account exceeded command or bandwidth limits. (Failure)', 'OVERQUOTA'), 'busy', 'throttled', /is busy/],
  [login('Account exceeded command or bandwidth limits. (Failure)'), 'throttled', 'throttled', /is busy/],
  [no('Permission denied', 'NOPERM'), 'refused', 'config_error', /not change it/, /refused it/],
  [no('Mailbox already exists'), 'refused', 'config_error', /exists already/, /refused it/],
  [no('Not in this house'), 'refused', 'config_error', /didn’t do this/, /refused it/],
  [no('No such mailbox', 'NONEXISTENT'), 'not_found', 'config_error', /no longer on/, /no longer has it/],
  [{ code: 'ECONNREFUSED' }, 'offline', 'offline', /needs a connection/, /can’t be reached/],
  [{ code: 'ETIMEDOUT' }, 'offline', 'offline', /needs a connection/, /can’t be reached/],
  [{ code: 'CERT_HAS_EXPIRED' }, 'tls', 'tls_error', /safe connection/, /reached safely/],
  [{ tlsFailed: true }, 'tls', 'tls_error', /safe connection/, /reached safely/],
];

test('what a server answers keeps its kind until it is told', () => {
  for (const [fault, kind, account, folder, file = folder] of answers) {
    // The fields are laid over a plain Error, whose own message, `Command failed`, says nothing
    // about the kind. The host goes in as well, and its name must not turn a refusal into a
    // failure of DNS or of a certificate.
    const failure = toServerFailure(Object.assign(new Error('Command failed'), fault), HOST);
    const { message } = failure;
    // The kind is checked on the failure itself and then read back from its message alone, since
    // text is all that the later steps get. The message is also what a failing assertion shows, so
    // that the row can be recognised.
    assert.deepEqual(
      [failure.kind, failureKind(message), classifyErrorMessage(message)],
      [kind, kind, account],
      message,
    );
    assert.match(refusalText(message, 'folder'), folder);
    assert.match(fileFailureText(message) ?? '', file, message);
    // To whoever reads, and to whoever sends, it comes with more before it.
    for (const wrapping of ['offline: ', 'pre_transport: ']) assert.equal(failureKind(wrapping + message), kind);
  }
});

test('a server’s own words decide nothing once the engine has said the kind', () => {
  // Every part of this would decide the kind if it stood at the beginning. Behind a prefix of the
  // engine it is only what a server happened to say, so the prefix has to win.
  const words = 'auth_required: offline: journal_unreadable, no live engine';
  assert.equal(failureKind(REFUSED_FOR_GOOD + words), 'refused');
  assert.equal(failureKind(`provider rejected the request: ${words}`), 'refused');
  assert.equal(failureKind(`rate limited: ${words}`), 'throttled');
  // `pre_transport` only wraps the kind that follows it, so that one is read: `offline`. The word
  // `database` in the host's name must not make it a failure of this computer's storage.
  assert.equal(failureKind('pre_transport: offline: database.example: connection refused'), 'offline');
});

test('a change that was not made blames only who refused it', () => {
  // Most sentences end by saying that nothing was moved. The one for a request that timed out does
  // not, because an engine that gave no answer may still have made the change, and so it points to
  // the list instead.
  const cases: [error: string, sentence: string][] = [
    [REFUSALS.no_permission, 'This folder is read-only, so nothing was moved.'],
    [
      DRAFT_IS_SCHEDULED,
      'This message is scheduled to be sent, which only the Outbox can cancel, so nothing was moved.',
    ],
    ['auth_required: authentication failed: no', 'The mail server refuses the sign-in, so nothing was moved.'],
    [
      'refused: imported mail lies on this computer only, and this folder on the server',
      'Imported mail stays on this computer, so nothing was moved.',
    ],
    ['database or disk is full', 'This computer’s disk is full or can’t be written, so nothing was moved.'],
    ['attempt to write a readonly database', 'This computer’s disk is full or can’t be written, so nothing was moved.'],
    [
      'dispatch_failed: request 7 timed out after 30000ms',
      'The mail engine didn’t answer. The list shows how your mail stands.',
    ],
    ['provider rejected the request: Sorry', "The message wasn't moved — the mail server refused it."],
  ];
  for (const [error, sentence] of cases) assert.equal(threadFailureMessage('moved', 1, 1, error), sentence);
  // The same words about a full disk appear above without a prefix. With this one in front, the
  // kind is that something was not written here, and the mail server is not blamed.
  assert.equal(failureKind(`${NOT_SAVED_HERE}database or disk is full`), 'not_written');
  // The kind given here is the broad `protocol`, so the sentence has to come from the detail,
  // which says that the server is limiting requests.
  const busy = { leg: 'incoming', status: 'failed', kind: 'protocol', detail: 'rate limited: too many' } as const;
  assert.match(describeLeg(busy).text, /is busy/);
});

test('users read sentences, and none of the words that programs say to each other', () => {
  // A code in brackets at the beginning and the certificate's data at the end are meant for
  // programs and are cut off. `[5.1.1]` stands in brackets as well but belongs to the server's
  // answer, so it stays. A kind with nothing after it is still shown, with a space for its
  // underscore.
  const told: [words: string, shown: string][] = [
    ['[store-key-unavailable] Tavren Mail can’t unlock your mailbox.', 'Tavren Mail can’t unlock your mailbox.'],
    [
      'mail.x presented another certificate [tavren-tofu state=mismatch host=mail.x sha256=ab pinned=cd]',
      'mail.x presented another certificate',
    ],
    ['pre_transport: not_found: the folder is gone', 'the folder is gone'],
    ['not_found', 'not found'],
    ['550 [5.1.1] no such user', '550 [5.1.1] no such user'],
    [
      'Error: DatabaseReader: schema version mismatch (db=99, client=7) — refusing to read a foreign layout',
      'This mailbox was created by another version of Tavren Mail. Update the app to read it here.',
    ],
    ['engine not running (phase=failed)', 'The mail engine is not running.'],
  ];
  // All sentences are compared at once, so a failure shows every one that differs and not just the
  // first.
  assert.deepEqual(
    told.map(([words]) => plainWords(words)),
    told.map(([, shown]) => shown),
  );
});
