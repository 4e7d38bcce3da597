/** What the application's windows load, and the test that tells this page from every other. */
import { fileURLToPath, pathToFileURL } from 'node:url';
import { trimmedText } from '../channels/schemas.ts';

export type RendererEntry = { kind: 'file'; path: string } | { kind: 'url'; url: string; origin: string };

/** Names a development server, whose page replaces the built one. Unpackaged builds only. */
export const RENDERER_URL_VARIABLE = 'TAVREN_RENDERER_URL';

export interface RendererEntryFacts {
  env: Record<string, unknown>;
  isPackaged: boolean;
  indexHtmlPath: string;
  warn?: (line: string) => void;
}

export function resolveRendererEntry({ env, isPackaged, indexHtmlPath, warn }: RendererEntryFacts): RendererEntry {
  const bundled: RendererEntry = { kind: 'file', path: indexHtmlPath };
  const url = trimmedText.parse(env[RENDERER_URL_VARIABLE]);
  if (url === '') return bundled;
  if (isPackaged) {
    warn?.(
      `[tavren-mail][security] ${RENDERER_URL_VARIABLE} ignored — a packaged build only loads its bundled renderer`,
    );
    return bundled;
  }
  const parsed = URL.parse(url);
  if (!parsed) {
    warn?.(`[tavren-mail] ${RENDERER_URL_VARIABLE} is not a URL — loading the bundled renderer`);
    return bundled;
  }
  if (!isHttp(parsed)) {
    warn?.(`[tavren-mail] ${RENDERER_URL_VARIABLE} is not http(s) — loading the bundled renderer`);
    return bundled;
  }
  return { kind: 'url', url, origin: parsed.origin };
}

const isHttp = ({ protocol }: URL) => protocol === 'http:' || protocol === 'https:';

/** Query and fragment do not matter: the composer's own window is the same page with a query. */
export function isAppDocumentUrl(
  url: string,
  entry: RendererEntry,
  platform: NodeJS.Platform = process.platform,
): boolean {
  const parsed = URL.parse(url);
  if (!parsed) return false;
  return entry.kind === 'url' ? isDevelopmentPage(url, parsed, entry) : isPageFile(parsed, entry.path, platform);
}

/** The address as written, because parsing would hide letter case, dot segments and a changed host spelling. */
function writtenParts(url: string): { authority: string; path: string } | null {
  const match = /^([^/?#]*\/\/[^/?#]*)([^?#]*)/.exec(url);
  return match ? { authority: match[1] ?? '', path: match[2] || '/' } : null;
}

function isDevelopmentPage(url: string, parsed: URL, entry: { url: string; origin: string }): boolean {
  const page = URL.parse(entry.url);
  const written = writtenParts(url);
  const pageWritten = writtenParts(entry.url);
  if (!page || !written || !pageWritten || !isHttp(parsed) || !isHttp(page)) return false;
  return (
    parsed.origin === page.origin &&
    page.origin === entry.origin &&
    written.authority === pageWritten.authority &&
    parsed.pathname === page.pathname &&
    written.path === pageWritten.path
  );
}

function isPageFile(parsed: URL, pagePath: string, platform: NodeJS.Platform): boolean {
  if (parsed.protocol !== 'file:') return false;
  const windows = platform === 'win32';
  try {
    const page = pathToFileURL(pagePath, { windows });
    if (parsed.host !== page.host) return false;
    const [path, expected] = [parsed, page].map((file) => fileURLToPath(file, { windows }));
    return windows ? path?.toLowerCase() === expected?.toLowerCase() : path === expected;
  } catch {
    // An encoded separator or a path that this platform cannot have.
    return false;
  }
}
