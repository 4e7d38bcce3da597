/** The steps of the first run, in their order. The mailbox comes first: nothing after it is needed to read mail. */

export interface OnboardingStep {
  id: 'welcome' | 'connect' | 'tavren' | 'ai' | 'import' | 'signature' | 'inbox' | 'done';
  title: string;
  /** A step with little to do stands below a picture, in the middle. */
  scene?: 'onboarding_welcome' | 'no_accounts' | 'onboarding_done';
  isOptional: boolean;
  /** What its button says that goes on. */
  primary: string;
}

/** For a step in which something can be begun and left. */
export interface StepHandle {
  /** Ends that before the user goes on; false where they have to see to it first. */
  finish(): Promise<boolean>;
}

export const ONBOARDING_STEPS: readonly OnboardingStep[] = [
  {
    id: 'welcome',
    title: 'Welcome to Tavren Mail',
    scene: 'onboarding_welcome',
    isOptional: false,
    primary: 'Get started',
  },
  { id: 'connect', title: 'Add your email account', scene: 'no_accounts', isOptional: false, primary: 'Continue' },
  { id: 'tavren', title: 'Sign in to Tavren', isOptional: true, primary: 'Continue' },
  { id: 'ai', title: 'Use your own Claude', isOptional: true, primary: 'Continue' },
  // It brings a "Skip for now" of its own.
  { id: 'import', title: 'Bring your mail', isOptional: false, primary: 'Continue' },
  { id: 'signature', title: 'Add your sign-off', isOptional: true, primary: 'Continue' },
  { id: 'inbox', title: 'Choose your default view', isOptional: true, primary: 'Continue' },
  { id: 'done', title: "You're all set", scene: 'onboarding_done', isOptional: false, primary: 'Open my inbox' },
];
