/*
 * Checks how typed text becomes an account's configuration, or is refused, by calling the form's
 * functions directly without rendering anything. The path runs from a form through faultsOf to
 * accountConfigOf, and for an edited account it starts with formOfAccount. Faults are compared by
 * field name, and configurations as a whole. The shared forms are only ever copied, so the tests
 * don't depend on their order.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  accountConfigOf,
  type AccountForm,
  BLANK_FORM,
  changeEmail,
  changeServer,
  choosePreset,
  faultsOf,
  type FieldName,
  formOfAccount,
} from './accountForm.ts';

/**
 * 64 hex digits, the length of a SHA-256.
 */
const PIN = 'ab'.repeat(32);
/**
 * The second test expects this block to be accepted although its body is no real certificate, so
 * the form's check does not vouch for the contents.
 */
const CA = '-----BEGIN CERTIFICATE-----\nAAAA\n-----END CERTIFICATE-----\n';

/**
 * Valid as it stands. The spaces around the address must be trimmed away, and both usernames and
 * the outgoing password are null, so they follow the address and 'secret'.
 */
const good: AccountForm = {
  ...BLANK_FORM,
  email: ' Ann@harbour.example ',
  imap: { ...BLANK_FORM.imap, host: 'imap.harbour.example', password: 'secret' },
  smtp: { ...BLANK_FORM.smtp, host: 'smtp.harbour.example' },
};
/**
 * A blank username and password together mean a proxy without login, which is valid. The cases
 * below each spoil one field of it.
 */
const proxy = { kind: 'socks5', host: 'proxy.example', port: '1080', username: '', password: '' } as const;

test('refuses each mistake at its own field, and then gives no configuration', () => {
  // Each form may break one rule only. '4.65e2' is there because Number reads it as 465, so only
  // the digit pattern refuses it. The private key case turns the markers into BEGIN and END
  // PRIVATE KEY CERTIFICATE.
  const cases: [name: string, form: AccountForm, field: FieldName, words: RegExp][] = [
    ['no address', { ...good, email: ' ' }, 'email', /Enter your email/],
    ['an address without a domain', { ...good, email: 'ann@' }, 'email', /part after the @/],
    ['a name and an address', { ...good, email: 'Ann <ann@harbour.example>' }, 'email', /single/],
    ['a line break in the name', { ...good, displayName: 'Ann\nBcc: eve' }, 'displayName', /line breaks/],
    ['a web address', changeServer(good, 'imap', { host: 'https://imap.example' }), 'imap.host', /“https:\/\/”/],
    ['a host with its port', changeServer(good, 'smtp', { host: 'smtp.example:465' }), 'smtp.host', /own field/],
    ['an address as a host', changeServer(good, 'smtp', { host: 'ann@smtp.example' }), 'smtp.host', /no spaces/],
    ['port 0', changeServer(good, 'imap', { port: '0' }), 'imap.port', /1 to 65535/],
    ['port 65536', changeServer(good, 'imap', { port: '65536' }), 'imap.port', /1 to 65535/],
    ['a port in other digits', changeServer(good, 'smtp', { port: '4.65e2' }), 'smtp.port', /1 to 65535/],
    ['no encryption', changeServer(good, 'smtp', { security: 'none' }), 'smtp.security', /TLS or STARTTLS/],
    ['no username', changeServer(good, 'imap', { username: '' }), 'imap.username', /username/],
    ['a blank outgoing password', changeServer(good, 'smtp', { password: ' ' }), 'smtp.password', /app password/],
    [
      'a private key',
      { ...good, customCa: CA.replaceAll('CERT', 'PRIVATE KEY CERT') },
      'customCa',
      /only certificates/,
    ],
    ['a proxy without a server', { ...good, proxy: { ...proxy, host: '' } }, 'proxy.host', /name/],
    ['a proxy without a port', { ...good, proxy: { ...proxy, port: '' } }, 'proxy.port', /65535/],
    ['half a proxy login', { ...good, proxy: { ...proxy, username: 'ann' } }, 'proxy.password', /together/],
  ];
  for (const [name, form, field, words] of cases) {
    const faults = faultsOf(form);
    // Comparing the whole list of keys also catches a second fault, or one left in as undefined.
    assert.deepEqual(Object.keys(faults), [field], name);
    assert.match(faults[field] ?? '', words, name);
    assert.equal(accountConfigOf(form), null, name);
  }
});

test('sends what was typed, and exceptions only where they hold', () => {
  // The username keeps its capital, while the derived account id is in lower case.
  const server = { port: 993, security: 'tls', username: 'Ann@harbour.example', password: 'secret' } as const;
  const plain = {
    account_id: 'acc:ann@harbour.example',
    email: 'Ann@harbour.example',
    display_name: null,
    imap: { ...server, host: 'imap.harbour.example' },
    smtp: { ...server, host: 'smtp.harbour.example', port: 465 },
  };
  // Neither host is a loopback address, so both pins are dropped. Nothing else needs trust, and
  // the strict comparison then demands that the trust key be absent.
  assert.deepEqual(accountConfigOf({ ...good, pins: { imap: PIN, smtp: PIN } }), plain);

  // Only the outgoing host is a loopback address, so only its pin may be sent. Its own password no
  // longer follows the incoming one.
  const withTrust = {
    ...changeServer(good, 'smtp', { host: '127.0.0.1', password: 'other' }),
    pins: { imap: PIN, smtp: PIN },
    customCa: CA,
    proxy: { ...proxy, username: 'u', password: 'p' },
  };
  // The stored id wins over the one that the address would give.
  assert.deepEqual(accountConfigOf(withTrust, { accountId: 'acc:kept' }), {
    ...plain,
    account_id: 'acc:kept',
    smtp: { ...plain.smtp, host: '127.0.0.1', password: 'other' },
    trust: {
      smtp_loopback_cert_sha256: PIN,
      custom_ca_pem: CA,
      proxy: { kind: 'socks5', host: 'proxy.example', port: 1080, username: 'u', password: 'p' },
    },
  });
});

test('the address fills in the servers, but never over those that the user typed', () => {
  // Feeds in 'a', 'an', 'ann' and so on, as a keyboard would, because changeEmail acts on every
  // half-typed address.
  const typed = (form: AccountForm, text: string) =>
    Array.from(text, (_, at) => text.slice(0, at + 1)).reduce(changeEmail, form);
  const serversOf = ({ presetId, imap, smtp }: AccountForm) => [presetId, imap.host, smtp.host, smtp.port];

  const apple = ['icloud', 'imap.mail.me.com', 'smtp.mail.me.com', '587'];
  assert.deepEqual(serversOf(typed(BLANK_FORM, 'ann@me.com')), apple);
  assert.deepEqual(serversOf(typed(BLANK_FORM, 'ann@me.company.example')), ['manual', '', '', '465']);

  const own = changeServer(BLANK_FORM, 'imap', { host: 'mail.example' });
  // One typed host is enough to keep the preset off both servers, so the outgoing host stays
  // empty.
  assert.deepEqual(serversOf(typed(own, 'ann@me.com')), ['manual', 'mail.example', '', '465']);

  // A preset picked by hand is not marked as coming from the address, so an unknown domain doesn't
  // clear it.
  const chosen = choosePreset(BLANK_FORM, 'fastmail');
  assert.deepEqual(serversOf(typed(chosen, 'ann@harbour.example')), serversOf(chosen));
});

test('an edited account keeps its proxy without the page ever knowing the password', () => {
  // Has a username but no password, which would be half a login if this stored trust were not
  // passed along to the checks.
  const trust = { proxy: { kind: 'socks5', host: 'proxy.example', port: 1080, username: 'u' } } as const;
  const address = { host: 'mail.example', port: 993, security: 'tls', username: 'ann' } as const;
  const form = formOfAccount({
    account_id: 'acc:a',
    email: 'ann@mail.example',
    display_name: 'Ann',
    server_config: { imap: address, smtp: address },
    trust,
  });
  // The outgoing password is null and follows the incoming one, so it is asked for once. The
  // proxy's blank password is no fault, as it means the stored one.
  assert.deepEqual(Object.keys(faultsOf(form, { trust })), ['imap.password']);
  const config = accountConfigOf(changeServer(form, 'imap', { password: 'new' }), { accountId: 'acc:a', trust });
  // The blank is sent on as an empty string, which stands for keeping the stored password.
  assert.deepEqual(config?.trust, { proxy: { ...trust.proxy, password: '' } });

  // Including the form as it was filled in lets faultsOf see what has changed since.
  const stored = { accountId: 'acc:a', trust, form };
  assert.equal(accountConfigOf({ ...form, displayName: 'Countess' }, stored)?.display_name, 'Countess');
  // Any change beyond the name, here a port, makes the two configurations differ, so the password
  // is needed again.
  assert.deepEqual(Object.keys(faultsOf(changeServer(form, 'smtp', { port: '587' }), stored)), ['imap.password']);
});
