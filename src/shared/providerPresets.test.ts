/*
 * Holds the provider table to its rules: which row a typed address finds, and what each row must
 * have to be usable.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { lookupProviderPresetByDomain, lookupProviderPresetById, PROVIDER_PRESETS } from './providerPresets.ts';

test('an address leads to its provider, and to none where the servers are not known', () => {
  const cases: [typed: string, id: string | undefined][] = [
    ['ann@icloud.com', 'icloud'],
    ['  ANN@ICLOUD.COM ', 'icloud'],
    ['fastmail.com', 'fastmail'],
    ['ann@yahoo.com', 'yahoo'],
    ['ann@outlook.com', 'outlook-imap'],
    ['ann@proton.me', 'proton-bridge'],
    ['ann@zoho.com', 'zoho-free'],
    ['ann@zoho.eu', undefined],
    ['ann@mail.icloud.com', undefined],
    ['ann@harbour.example', undefined],
    ['ann@', undefined],
    ['@icloud.com', undefined],
    ['  ', undefined],
    ['constructor', undefined],
  ];
  // "constructor" would find an inherited member if the lookup used a plain object. The last
  // argument names the input that failed.
  for (const [typed, id] of cases) assert.equal(lookupProviderPresetByDomain(typed)?.id, id, typed);
  assert.equal(lookupProviderPresetById('zoho-org')?.imap.host, 'imappro.zoho.com');
  assert.equal(lookupProviderPresetById('manual'), null);
});

test('every row can be used as it stands and tells its own way to an app password', () => {
  assert.ok(PROVIDER_PRESETS.length >= 30);
  for (const { id, imap, smtp, domains, appPasswordGuidance } of PROVIDER_PRESETS) {
    for (const { host, port, security } of [imap, smtp]) {
      assert.match(host, /^[a-z0-9-]+(\.[a-z0-9-]+)+$/, id);
      // Ports 993 and 465 speak TLS from the start; the others, such as 587 or 1143, must say
      // "starttls".
      assert.equal(security, [993, 465].includes(port) ? 'tls' : 'starttls', id);
    }
    // This also finds a domain listed twice: the first row answers for it, so the second gets a
    // foreign id.
    for (const domain of domains) assert.equal(lookupProviderPresetByDomain(domain)?.id, id, domain);
    assert.ok(appPasswordGuidance.length > 20, id);
  }
  // Counts the different values over all rows; a count below the number of rows means a duplicate.
  const distinct = (of: (row: (typeof PROVIDER_PRESETS)[number]) => string) => new Set(PROVIDER_PRESETS.map(of)).size;
  assert.equal(
    distinct(({ id }) => id),
    PROVIDER_PRESETS.length,
  );
  assert.equal(
    distinct(({ appPasswordGuidance }) => appPasswordGuidance),
    PROVIDER_PRESETS.length,
  );
});
