/** The first run: a mailbox first, then what may be wanted beside it. It can be ended at any step. */
import { useEffect, useId, useMemo, useRef, useState, type KeyboardEvent } from 'react';
import { createPortal } from 'react-dom';
import type { AccountId } from '../../engine/accounts.ts';
import { AccountSetupOverlay } from '../accounts/AccountSetupOverlay.tsx';
import { useClaudeAccount } from '../assistant/claudeAccount.ts';
import { Banner } from '../design/Banner.tsx';
import { Button } from '../design/Button.tsx';
import { ErrorBoundary } from '../design/ErrorBoundary.tsx';
import { claimFocus, leaveFocus, moveFocus } from '../focus.ts';
import { EmptyStateVisual } from '../graphics/EmptyStateVisual.tsx';
import { usePlace } from '../place.ts';
import { settingsStore } from '../settingsStore.ts';
import { useTavrenSession } from '../tavrenSession/tavrenSession.ts';
import { useFocusTrap } from '../useFocusTrap.ts';
import { DefaultViewStep } from './DefaultViewStep.tsx';
import { ImportStep, useImportTarget } from './ImportStep.tsx';
import { SignatureStep } from './SignatureStep.tsx';
import { ClaudeStep, ConnectStep, DoneStep, TavrenStep, WelcomeStep } from './simpleSteps.tsx';
import { ONBOARDING_STEPS, type OnboardingStep, type StepHandle } from './steps.ts';

/** The failure's own words may hold a path. */
export const ONBOARDING_COMPLETE_SAVE_ERROR =
  'Couldn’t save that setup is finished. Nothing you set up is lost — please try again.';

export interface OnboardingWizardProps {
  accountCount: number;
  /** May be blank. */
  activeAccountId: AccountId;
  onRefreshAccounts(): Promise<void>;
  onAccountAdded(accountId: AccountId): void;
  onComplete(): void;
}

/** The filled button is the next step, wherever it stands. */
const nextStepIn = (card: HTMLElement | null): HTMLElement | null =>
  card?.querySelector<HTMLElement>('.tavren-button--primary:enabled') ??
  card?.querySelector<HTMLElement>('.tavren-wizard-actions > button:last-child') ??
  null;

/** Whoever wants to quit, to close the window or to open a menu or the settings can do so at any time. */
const isForWindow = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
  altKey || /^F\d+$/.test(key) || ((ctrlKey || metaKey) && /^[mqw,]$/i.test(key));

/**
 * Shows one step at a time in a modal card and keeps what outlives a step: where the user is,
 * whether mailbox set-up is open, and how the final save stands. The footer button runs `goOn`,
 * which asks the step's `finish` before it moves. The position is not stored, so a wizard that is
 * mounted anew begins at the greeting.
 */
export function OnboardingWizard(props: OnboardingWizardProps) {
  const { accountCount, activeAccountId, onRefreshAccounts, onAccountAdded, onComplete } = props;
  const [stepId, setStepId] = useState<OnboardingStep['id']>('welcome');
  const [isAddingMailbox, setAddingMailbox] = useState(false);
  const [saving, setSaving] = useState<'no' | 'yes' | 'failed'>('no');
  const { signedIn } = useTavrenSession();
  const { status: claude } = useClaudeAccount();
  const [isFinishingStep, setFinishingStep] = useState(false);
  const enterStep = usePlace(stepId);
  // Shared by the steps that can hold something unfinished. React empties it when such a step
  // unmounts, so it is null on the greeting, on connecting, on the default view and at the end.
  const stepRef = useRef<StepHandle>(null);
  const cardRef = useRef<HTMLDivElement>(null);
  const titleId = useId();

  // Each id that `stepId` can take stands in the list, so the search does not give -1. A new id
  // needs its entry there too.
  const number = ONBOARDING_STEPS.findIndex(({ id }) => id === stepId);
  const { title, scene, isOptional, primary } = ONBOARDING_STEPS[number]!;
  const hasMailbox = accountCount > 0;
  const isLast = number === ONBOARDING_STEPS.length - 1;
  // Says for a step whether its body shows a filled button at the moment; a step that is absent
  // counts as no. These conditions have to match what the steps render. Without a mailbox,
  // `connect` is true, the footer button turns plain and the focus goes to the button in the body.
  const ownNextSteps: Partial<Record<OnboardingStep['id'], boolean>> = {
    connect: !hasMailbox,
    tavren: !signedIn,
    ai: claude.state !== 'present',
    import: useImportTarget() !== undefined,
  };
  /** The step itself has a filled button, and two would compete. */
  const hasOwnNextStep = ownNextSteps[stepId] === true;

  // The getter looks the button up at the moment it is asked for, because the button changes with
  // the step and its state. The memo keeps the object itself the same between renders.
  const start = useMemo(
    () => ({
      get current() {
        return nextStepIn(cardRef.current);
      },
    }),
    [],
  );
  useFocusTrap(cardRef, { initialFocus: start });
  const beganAtRef = useRef('');
  // Runs after each render, since a dialog that closes can drop the focus without a change of
  // step. The remembered text keeps other renders, such as one for `saving`, from pulling the
  // focus out of a field. When a mailbox arrives, `connect true` becomes `connect false`, and the
  // focus moves to “Continue”.
  useEffect(() => {
    // A sign-in or a new mailbox is the end of its step: Enter goes on from there.
    const beginsAt = `${stepId} ${hasOwnNextStep}`;
    const card = cardRef.current;
    // It has the focus once the button is gone that opened a dialog over it.
    if (document.activeElement === card) leaveFocus(card, start.current);
    else if (beganAtRef.current !== beginsAt) moveFocus(start.current);
    beganAtRef.current = beginsAt;
  });

  // Ends the wizard from any step, without asking the step's own `finish`. Only a stored setting
  // leads to `onComplete`; otherwise the banner offers another try. After success `saving` stays
  // at `yes`, so the footer stays busy until the owner takes the wizard away.
  const finish = async () => {
    setSaving('yes');
    const stored = await settingsStore.set({ onboardingCompleted: true });
    settingsStore.forgetWriteFailure();
    if (stored) onComplete();
    else setSaving('failed');
  };
  // Moves on without asking the step. It needs a step after this one: `goOn` deals with the last
  // step before it gets here, and the last step is not optional, so it shows no “Skip”.
  const skip = () => setStepId(ONBOARDING_STEPS[number + 1]!.id);
  const goOn = async () => {
    if (isLast) return finish();
    if (!stepRef.current) return skip();
    // Taken before the wait, because “Skip” and the step's own buttons still work while `finish`
    // is running. A late answer must not move a user who has already gone elsewhere.
    const isStillThere = enterStep();
    const { fulfil } = claimFocus();
    setFinishingStep(true);
    // False leaves the user on the step, which shows the reason itself.
    const isFinished = await stepRef.current.finish();
    setFinishingStep(false);
    if (isFinished && isStillThere()) fulfil(skip);
  };

  const handleKey = (event: KeyboardEvent<HTMLElement>) => {
    // The keys of the window below lead to places that the wizard covers.
    if (!isForWindow(event)) event.stopPropagation();
    // True only when the card itself has the focus. Enter on a button or in a field keeps its own
    // meaning and does not also press the next step.
    const isOnNothing = event.target === event.currentTarget;
    // A held key repeats, and without the last check it would run through several steps in one go.
    if (event.key === 'Enter' && isOnNothing && !event.repeat) start.current?.click();
  };
  const addMailbox = () => setAddingMailbox(true);
  const closeSetup = () => {
    setAddingMailbox(false);
    // A mailbox that was connected by signing in may be in the list alone.
    void onRefreshAccounts();
  };

  // Elements for all steps are created on each render, but only the chosen one is mounted, so the
  // others run no hooks and leave `stepRef` alone.
  const body = {
    welcome: <WelcomeStep hasMailbox={hasMailbox} onAddMailbox={addMailbox} />,
    connect: <ConnectStep hasMailbox={hasMailbox} onAddMailbox={addMailbox} />,
    tavren: <TavrenStep ref={stepRef} />,
    ai: <ClaudeStep ref={stepRef} />,
    import: <ImportStep ref={stepRef} onBack={() => setStepId('connect')} onSkip={skip} />,
    signature: <SignatureStep ref={stepRef} accountCount={accountCount} />,
    inbox: <DefaultViewStep accountId={activeAccountId.trim()} />,
    done: <DoneStep />,
  }[stepId];

  return (
    <>
      {createPortal(
        <div className="tavren-wizard-page">
          {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- Enter goes on from anywhere */}
          <div
            ref={cardRef}
            className="tavren-dialog tavren-wizard"
            role="dialog"
            aria-modal="true"
            aria-labelledby={titleId}
            tabIndex={-1}
            onKeyDown={handleKey}
          >
            <div key={stepId} className="tavren-wizard-step" data-centred={scene !== undefined || undefined}>
              {scene && <EmptyStateVisual visual={{ state: scene, inventory: 'zero' }} />}
              <h1 id={titleId}>{title}</h1>
              <ErrorBoundary label={title}>{body}</ErrorBoundary>
            </div>
            {saving === 'failed' && (
              <Banner
                tone="danger"
                actions={
                  <Button size="small" onClick={() => void finish()}>
                    Retry
                  </Button>
                }
              >
                {ONBOARDING_COMPLETE_SAVE_ERROR}
              </Banner>
            )}
            <footer className="tavren-wizard-actions">
              <Button look="quiet" disabled={saving === 'yes'} onClick={() => void finish()}>
                Skip setup
              </Button>
              {isOptional && <Button onClick={skip}>Skip</Button>}
              <Button
                look={hasOwnNextStep ? 'plain' : 'primary'}
                isBusy={saving === 'yes' || isFinishingStep}
                aria-describedby={titleId}
                onClick={() => void goOn()}
              >
                {primary}
              </Button>
            </footer>
          </div>
        </div>,
        document.body,
      )}
      {isAddingMailbox && (
        <ErrorBoundary label="Account set-up">
          <AccountSetupOverlay onClose={closeSetup} onAdded={onAccountAdded} onRefresh={onRefreshAccounts} />
        </ErrorBoundary>
      )}
    </>
  );
}
