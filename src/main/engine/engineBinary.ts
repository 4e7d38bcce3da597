/** Finds the mail engine's program. */

const BINARY_NAME = 'tavren-mail-engined';

export interface EngineBinaryLocation {
  isPackaged: boolean;
  /** What was shipped beside the program. */
  resourcesDir?: string | undefined;
  /** The repository, in development. */
  developmentRoot?: string | undefined;
  platform: NodeJS.Platform;
  exists(path: string): boolean;
  join?(...parts: string[]): string;
}

/**
 * Only two platforms get a short name; `linux`, for one, stays `linux`.
 */
export function engineBinaryOsSuffix(platform: NodeJS.Platform): string {
  switch (platform) {
    case 'darwin':
      return 'mac';
    case 'win32':
      return 'win';
    default:
      return platform;
  }
}

/**
 * Builds the candidates in order of preference and returns the first that exists. Packaged on
 * `win32` with `/app`, the first is `/app/engine/tavren-mail-engined-win.exe`.
 */
export function resolveEngineBinary({
  isPackaged,
  resourcesDir,
  developmentRoot,
  platform,
  exists,
  join = (...parts) => parts.join('/'),
}: EngineBinaryLocation): string {
  const ending = platform === 'win32' ? '.exe' : '';
  const candidates: string[] = [];
  // Being packaged is not enough: without a resources directory there is no path to build.
  if (isPackaged && resourcesDir) {
    candidates.push(join(resourcesDir, 'engine', `${BINARY_NAME}-${engineBinaryOsSuffix(platform)}${ending}`));
  }
  if (developmentRoot) {
    // The order matters: a release build is preferred to a debug build when both exist.
    for (const build of ['release', 'debug']) {
      candidates.push(join(developmentRoot, 'engine', 'target', build, `${BINARY_NAME}${ending}`));
    }
  }
  const found = candidates.find((candidate) => exists(candidate));
  if (found) return found;
  // Throwing with the full list lets the caller show where it looked.
  throw new Error(`${BINARY_NAME} binary not found (tried: ${candidates.join(', ') || '<no candidates>'})`);
}
