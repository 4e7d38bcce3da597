/** Who may look into the running program, and how far. It is decided at each start, before any window opens. */
import type { Desktop } from '../../runtime/desktop.ts';
import { TRIAL_SWITCH } from '../launch/trial.ts';
import {
  describeConsentQuestion,
  diagShouldStart,
  type DiagTiers,
  grantedDiagTiers,
  resolvePackagedDiagConsent,
} from './gate.ts';

export interface AdmissionPorts {
  desktop: Pick<Desktop, 'dialogs' | 'isPackaged' | 'whenReady'>;
  env: NodeJS.ProcessEnv;
  argv: readonly string[];
}

export type Admission = ReturnType<typeof createAdmission>;

export function createAdmission({ desktop, env, argv }: AdmissionPorts) {
  const { isPackaged } = desktop;
  // A new version that proves itself has the switches of the old one, and nobody who could be asked.
  const isTrial = argv.some((argument) => argument.startsWith(TRIAL_SWITCH));
  let packagedConsent = false;

  const isOpen = () => !isTrial && diagShouldStart({ env, isPackaged, packagedConsent });
  const tiers = (): DiagTiers =>
    isOpen() ? grantedDiagTiers(env, isPackaged) : { debug: false, eval: false, writes: false };

  return {
    /** Asks only where a packaged program was started with the switches for it. */
    async askForConsent(): Promise<void> {
      if (isTrial) return;
      packagedConsent = await resolvePackagedDiagConsent({
        env,
        isPackaged,
        log: (line) => console.info(`[tavren-mail][diag] ${line}`),
        async prompt(question) {
          await desktop.whenReady();
          const { response } = await desktop.dialogs.showMessageBox({
            type: 'warning',
            ...describeConsentQuestion(question),
            buttons: ['Don’t allow', 'Allow for this launch'],
            defaultId: 0,
            cancelId: 0,
            isUnexpected: true,
          });
          return response === 1;
        },
      });
    },
    hasConsent: (): boolean => packagedConsent,
    isOpen,
    tiers,
    /** Whether others may have pictures of the window, and so read what it shows. */
    isWindowWatched: (): boolean => tiers().debug,
    /** Whether code that is not the program's own may run in the window, and press whatever a user could. */
    isWindowOpenToCode: (): boolean => tiers().eval,
  };
}
