/** Values that are fixed when the application is built. They travel in its package manifest. */
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import * as z from 'zod';
import { lenientObject, perhaps } from '../channels/schemas.ts';

const MANIFEST_FILE = 'package.json';
const CLIENT_NAME = 'tavren-mail-client';
const MAX_FOLDERS = 8;

export interface BuildConfig {
  updateOrigins: { primary?: string; secondary?: string };
  /** The public key of those who may offer updates: Ed25519, as Base64 of its DER form. Without one there are none. */
  updateKey?: string;
  crashSubmitUrl?: string;
  pushRelayUrl?: string;
}

export interface ManifestFiles {
  exists(path: string): boolean;
  read(path: string): string;
}

const DISK: ManifestFiles = { exists: existsSync, read: (path) => readFileSync(path, 'utf8') };

const text = perhaps(z.string().min(1));
const MANIFEST = lenientObject({
  name: text,
  version: text,
  tavrenBuild: lenientObject({
    updateOrigins: lenientObject({ primary: text, secondary: text }),
    updateKey: text,
    crashSubmitUrl: text,
    pushRelayUrl: text,
  }),
});

export function parseBuildConfig(manifest: unknown): BuildConfig {
  const { updateOrigins, updateKey, crashSubmitUrl, pushRelayUrl } = MANIFEST.parse(manifest).tavrenBuild;
  const { primary, secondary } = updateOrigins;
  return { updateOrigins: { primary, secondary }, updateKey, crashSubmitUrl, pushRelayUrl };
}

function parseManifest(files: ManifestFiles, path: string): unknown {
  try {
    return JSON.parse(files.read(path)) as unknown;
  } catch {
    return undefined;
  }
}

/** Looks upwards from `folder`; manifests of other packages on the way are passed over. */
export function findClientPackageJson(folder: string, files: ManifestFiles = DISK): string | undefined {
  let current = folder;
  for (let looked = 0; looked < MAX_FOLDERS; looked += 1) {
    const path = join(current, MANIFEST_FILE);
    if (files.exists(path) && MANIFEST.parse(parseManifest(files, path)).name === CLIENT_NAME) return path;
    const parent = dirname(current);
    if (parent === current) return undefined;
    current = parent;
  }
  return undefined;
}

/** The application's version as its manifest, found by `findClientPackageJson`, states it. */
export function readAppVersion(manifestPath: string | undefined, files: ManifestFiles = DISK): string {
  const manifest = manifestPath === undefined ? undefined : parseManifest(files, manifestPath);
  return MANIFEST.parse(manifest).version ?? 'unknown';
}

let configOfThisBuild: BuildConfig | undefined;

/** Without arguments: the running application's own configuration, read once. */
export function readBuildConfig(files?: ManifestFiles, folder?: string): BuildConfig {
  const read = () => {
    const path = findClientPackageJson(folder ?? import.meta.dirname, files);
    return parseBuildConfig(path === undefined ? undefined : parseManifest(files ?? DISK, path));
  };
  if (files || folder) return read();
  configOfThisBuild ??= read();
  return configOfThisBuild;
}

/** Of the running application. Only packages for macOS carry it. */
export function readBuildSha(files: ManifestFiles = DISK, folder = import.meta.dirname): string | undefined {
  let current = folder;
  for (let looked = 0; looked < MAX_FOLDERS; looked += 1) {
    const path = join(current, 'Info.plist');
    try {
      if (files.exists(path)) return readBuildShaFromPlist(files.read(path));
    } catch {
      return undefined;
    }
    current = dirname(current);
  }
  return undefined;
}

/** The source revision that signed packaging writes into the application's property list. */
export function readBuildShaFromPlist(plist: string): string | undefined {
  const stamp = /<key>TavrenMailBuildSHA<\/key>\s*<string>([0-9a-f]{7,40})<\/string>/i.exec(plist);
  return stamp?.[1]?.toLowerCase();
}
