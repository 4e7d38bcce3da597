/**
 * Decides, once for each start, whether other programs on this computer may look into this one. In development the
 * environment is enough. A packaged program asks a person, for anybody's program can set an environment; the answer is kept
 * nowhere, and the next start asks again.
 */
const APP_NAME = 'Tavren Mail';

export type DiagEnv = Readonly<Record<string, string | undefined>>;

/** What else than reading was asked for. */
export interface DiagTiers {
  /** Pictures of the window, its console and what is open. */
  debug: boolean;
  /** Code of the caller's in the window. */
  eval: boolean;
  /** Mail may be sorted. */
  writes: boolean;
}

export interface ConsentQuestion {
  tiers: DiagTiers;
}

const isOn = (env: DiagEnv, name: string) => env[name] === '1';

export const packagedDiagRequested = (env: DiagEnv): boolean =>
  isOn(env, 'TAVREN_MAIL_DIAG') && isOn(env, 'TAVREN_MAIL_DIAG_ALLOW_PACKAGED');

export interface DiagGate {
  env: DiagEnv;
  isPackaged: boolean;
  packagedConsent: boolean;
}

export function diagShouldStart({ env, isPackaged, packagedConsent }: DiagGate): boolean {
  if (!isOn(env, 'TAVREN_MAIL_DIAG')) return false;
  return !isPackaged || (packagedDiagRequested(env) && packagedConsent);
}

/** As a packaged program tells them: there, code in the window needs two switches. */
export const requestedDiagTiers = (env: DiagEnv): DiagTiers => ({
  debug: isOn(env, 'TAVREN_MAIL_DIAG_ALLOW_DEBUG'),
  eval: isOn(env, 'TAVREN_MAIL_DIAG_ALLOW_EVAL') && isOn(env, 'TAVREN_MAIL_DIAG_ALLOW_EVAL_PACKAGED'),
  writes: isOn(env, 'TAVREN_MAIL_DIAG_ALLOW_WRITES'),
});

/** What the program hands out, once its gate is open. */
export function grantedDiagTiers(env: DiagEnv, isPackaged: boolean): DiagTiers {
  const asked = requestedDiagTiers(env);
  const mayRunCode = isPackaged ? asked.eval : isOn(env, 'TAVREN_MAIL_DIAG_ALLOW_EVAL');
  return { ...asked, eval: asked.debug && mayRunCode };
}

export interface ConsentPorts {
  env: DiagEnv;
  isPackaged: boolean;
  /** True only for the button that allows it. */
  prompt(question: ConsentQuestion): Promise<boolean>;
  log?(line: string): void;
}

export async function resolvePackagedDiagConsent({
  env,
  isPackaged,
  prompt,
  log = () => {},
}: ConsentPorts): Promise<boolean> {
  if (!isPackaged || !packagedDiagRequested(env)) return false;
  log('diag consent: requested by the launch environment — asking the user (this launch only)');
  const ask = async () => prompt({ tiers: requestedDiagTiers(env) });
  const isAllowed = (await ask().catch(() => false)) === true;
  log(
    isAllowed
      ? 'diag consent: approved for this launch only'
      : 'diag consent: declined — the diagnostic control plane stays closed',
  );
  return isAllowed;
}

export function describeConsentQuestion({ tiers }: ConsentQuestion): {
  title: string;
  message: string;
  detail: string;
} {
  const able = [
    'read your mail and your account list, change diagnostic settings and restart the mail engine',
    ...(tiers.debug ? ['take screenshots of the window and read its console'] : []),
    ...(tiers.eval ? [`run code inside the ${APP_NAME} window`] : []),
    ...(tiers.writes ? ['mark, flag, archive and move your mail'] : []),
  ];
  return {
    title: 'Allow diagnostics?',
    message: `A program asked ${APP_NAME} to turn on its diagnostics control.`,
    detail: [
      'While it is on, any program running as you on this computer can:',
      ...able.map((line) => `  • ${line}`),
      '',
      `It cannot send mail. It is allowed for this launch only and turns off when ${APP_NAME} quits. Allow only if you (or your developer) started ${APP_NAME} for testing.`,
    ].join('\n'),
  };
}
