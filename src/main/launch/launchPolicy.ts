/**
 * Refuses to start a packaged application whose command line or environment would hand the process or its traffic to
 * someone else. It runs before any other module loads and therefore imports nothing.
 */

export const FORBIDDEN_PACKAGED_SWITCHES = [
  'remote-debugging-port',
  'remote-debugging-pipe',
  'inspect',
  'inspect-brk',
  'inspect-port',
  'inspect-brk-node',
  'inspect-publish-uid',
  'proxy-server',
  'proxy-pac-url',
  'proxy-bypass-list',
  'host-rules',
  'host-resolver-rules',
  'ignore-certificate-errors',
  'ignore-certificate-errors-spki-list',
  'ignore-urlfetcher-cert-requests',
] as const;

export const FORBIDDEN_PACKAGED_ENV = [
  'NODE_USE_ENV_PROXY',
  'HTTP_PROXY',
  'HTTPS_PROXY',
  'ALL_PROXY',
  'SOCKS_SERVER',
  'AUTO_PROXY',
  'NODE_TLS_REJECT_UNAUTHORIZED',
  'NODE_EXTRA_CA_CERTS',
  'SSL_CERT_FILE',
  'SSL_CERT_DIR',
  'SSLKEYLOGFILE',
  'NODE_OPTIONS',
  // Names another browser, which would then draw the windows and see everything in them.
  'CHROMIUM',
] as const;

/** Node.js takes an underscore for a dash. */
const ARGUMENT = /^--?([a-z_-]+)(?:=.*)?$/is;

/** Node.js adds members to the inspect family, so all of it counts. */
const isForbiddenSwitch = (name: string) =>
  (FORBIDDEN_PACKAGED_SWITCHES as readonly string[]).includes(name) || /^inspect(-|$)/.test(name);

export interface SwitchFacts {
  isPackaged: boolean;
  /** Asks the runtime's own parsed command line. */
  hasSwitch(name: string): boolean;
  argv: readonly unknown[];
}

export function forbiddenPackagedSwitches({ isPackaged, hasSwitch, argv }: SwitchFacts): string[] {
  if (!isPackaged) return [];
  const isPresent = (name: string) => {
    try {
      return hasSwitch(name) === true;
    } catch {
      return false;
    }
  };
  const asArguments = argv.flatMap((argument) => {
    const name = typeof argument === 'string' ? ARGUMENT.exec(argument)?.[1] : undefined;
    const plainName = name?.toLowerCase().replaceAll('_', '-') ?? '';
    return isForbiddenSwitch(plainName) ? [plainName] : [];
  });
  return [...new Set([...FORBIDDEN_PACKAGED_SWITCHES.filter(isPresent), ...asArguments])].sort();
}

export interface EnvironmentFacts {
  isPackaged: boolean;
  env: NodeJS.ProcessEnv;
}

/** Every set variable counts, also an empty one: what reads it later may not care about the value. */
export function forbiddenPackagedEnv({ isPackaged, env }: EnvironmentFacts): string[] {
  if (!isPackaged) return [];
  const isSet = (name: string) => {
    try {
      return env[name] !== undefined;
    } catch {
      return true;
    }
  };
  const refused: readonly string[] = FORBIDDEN_PACKAGED_ENV;
  try {
    return Object.keys(env)
      .filter((name) => refused.includes(name.toUpperCase()) && isSet(name))
      .sort();
  } catch {
    return [];
  }
}

/** The line that a refused launch writes before it ends, or null when the launch may go on. */
export function launchRefusal(facts: SwitchFacts & EnvironmentFacts): string | null {
  const switches = forbiddenPackagedSwitches(facts);
  if (switches.length > 0) {
    return `Tavren Mail does not start with ${switches.map((name) => `--${name}`).join(', ')}: others could take it over.`;
  }
  const variables = forbiddenPackagedEnv(facts);
  if (variables.length === 0) return null;
  return `Tavren Mail does not start while the environment sets ${variables.join(', ')}: others could take it over.`;
}
