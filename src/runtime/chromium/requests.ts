/** What a page may load: the application's own files and addresses that carry their content in themselves. */
import { dirname, sep } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';

export interface RequestRule {
  /** The page that the application itself loaded into the window. */
  pageUrl: string;
  /** The development server's scheme, host and port; never in a packaged build. */
  developmentOrigin: string | undefined;
}

export function mayLoad(url: string, { pageUrl, developmentOrigin }: RequestRule): boolean {
  const target = URL.parse(url);
  if (!target) return false;
  if (['data:', 'blob:', 'about:'].includes(target.protocol)) return true;
  if (developmentOrigin && target.origin === developmentOrigin) return true;
  const page = URL.parse(pageUrl);
  if (target.protocol !== 'file:' || page?.protocol !== 'file:') return false;
  try {
    const folder = dirname(fileURLToPath(page));
    // Through a path and back: escaped dots and separators then count as what they are.
    return fileURLToPath(pathToFileURL(fileURLToPath(target))).startsWith(folder.endsWith(sep) ? folder : folder + sep);
  } catch {
    return false;
  }
}
