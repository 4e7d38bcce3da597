import assert from 'node:assert/strict';
import { test } from 'vitest';
import { isAppDocumentUrl, RENDERER_URL_VARIABLE, resolveRendererEntry } from './rendererEntry.ts';

const indexHtmlPath = '/opt/tavren/renderer/index.html';
const bundled = { kind: 'file', path: indexHtmlPath } as const;

const ENTRIES = [
  { name: 'nothing set', url: ' ', entry: bundled, warning: undefined },
  {
    name: 'a server',
    url: ' http://127.0.0.1:5173 ',
    entry: { kind: 'url', url: 'http://127.0.0.1:5173', origin: 'http://127.0.0.1:5173' },
    warning: undefined,
  },
  {
    name: 'packaged',
    isPackaged: true,
    url: 'http://127.0.0.1:5173',
    entry: bundled,
    warning: /\[security\].*ignored/,
  },
  { name: 'no address', url: 'there', entry: bundled, warning: /is not a URL/ },
  { name: 'another scheme', url: 'file:///etc/passwd', entry: bundled, warning: /is not http\(s\)/ },
];

for (const { name, isPackaged = false, url, entry, warning } of ENTRIES) {
  test(`page of the windows: ${name}`, () => {
    const warnings: string[] = [];
    const env = { [RENDERER_URL_VARIABLE]: url };
    assert.deepEqual(
      resolveRendererEntry({ env, isPackaged, indexHtmlPath, warn: (line) => warnings.push(line) }),
      entry,
    );
    assert.equal(warnings.length, warning ? 1 : 0);
    if (warning) assert.match(warnings[0] ?? '', warning);
  });
}

const server = (url: string) => ({ kind: 'url', url, origin: 'http://localhost:5173' }) as const;

const DOCUMENTS = [
  {
    entry: bundled,
    own: ['file:///opt/tavren/renderer/index.html', 'file:///opt/tavren/renderer/index.html?popout=d1#top'],
    foreign: [
      'file:///opt/tavren/renderer/index.html.bak',
      'file:///opt/tavren/renderer/other.html',
      'file://host/opt/tavren/renderer/index.html',
      'file:///opt/tavren/renderer%2Findex.html',
      'http://localhost/opt/tavren/renderer/index.html',
      'data:text/html,x',
      '',
    ],
  },
  {
    entry: { kind: 'file', path: 'C:\\Tavren\\renderer\\index.html' } as const,
    platform: 'win32' as const,
    own: ['file:///c:/tavren/renderer/index.html'],
    foreign: ['file://server/C:/Tavren/renderer/index.html', 'file:///D:/Tavren/renderer/index.html'],
  },
  {
    entry: server('http://localhost:5173'),
    own: ['http://localhost:5173', 'http://localhost:5173/', 'http://localhost:5173/?popout=d1'],
    foreign: ['http://localhost:5173/x', 'http://localhost:5174/', 'http://localhost:5173.evil.example/'],
  },
  {
    entry: server('http://localhost:5173/mail/'),
    own: ['http://localhost:5173/mail/?a#b'],
    foreign: [
      'http://localhost:5173/mail',
      'http://localhost:5173/mail/inbox',
      'http://LOCALHOST:5173/mail/',
      'http://localhost:5173/mail/../mail/',
      'http://localhost:5173\\@evil.example/mail/',
    ],
  },
];

for (const { entry, platform = 'linux', own, foreign } of DOCUMENTS) {
  test(`application document of ${entry.kind === 'url' ? entry.url : entry.path}`, () => {
    const accepted = [...own, ...foreign].filter((url) => isAppDocumentUrl(url, entry, platform));
    assert.deepEqual(accepted, own);
  });
}
