/** The form for a mailbox with a password. An address and a password are all it needs where the provider is known. */
import { useEffect, useEffectEvent, useRef, useState, useSyncExternalStore, type FormEvent } from 'react';
import type { AccountTrustWire } from '../../engine/accounts.ts';
import {
  emailDomain,
  MANUAL_PRESET_ID,
  PROTON_BRIDGE_PRESET_ID,
  PROVIDER_PRESETS,
} from '../../shared/providerPresets.ts';
import { getBridge } from '../bridge/bridge.ts';
import { Banner } from '../design/Banner.tsx';
import { Button } from '../design/Button.tsx';
import { Select, TextField } from '../design/Field.tsx';
import { claimFocus, moveFocus, selectWords } from '../focus.ts';
import { toasts } from '../toast/toasts.ts';
import { WORDS_ARE_BACK } from '../unusedWords.ts';
import {
  type AccountForm,
  changeEmail,
  changeServer,
  choosePreset,
  faultsOf,
  type FieldName,
  formOfAccount,
  LEGS,
  passwordOf,
  presetOf,
} from './accountForm.ts';
import type { EditedAccount } from './accountSetup.ts';
import { createImapSetup, type ServerOutcome } from './imapSetup.ts';
import { ServerAnswer } from './ServerAnswer.tsx';
import type { CertificateQuestion } from './serverVerdict.ts';
import { ServerFieldset } from './ServerFieldset.tsx';
import { Disclosure, StepFrame } from './StepFrame.tsx';
import { TrustFields } from './TrustFields.tsx';

/**
 * Shows the form that adds or edits a mailbox with a password. The form's content and the work of
 * testing and saving live in a setup object outside React, which the component reads as a snapshot
 * and changes through its methods. Testing and saving both go through goOn, which starts the work,
 * leads the user to missing fields and later to the server's answer. Once the snapshot holds a
 * saved account id, an effect reports it and closes the form. Only the open state of the servers
 * and the answer last shown are kept here.
 */
export interface ImapFormProps {
  onClose(): void;
  onBack(): void;
  onAdded?(accountId: string): void;
  initialPresetId?: string;
  initialTrust?: AccountTrustWire;
  editAccount?: EditedAccount;
}

/**
 * Adding and editing share one path: without an account to edit, its values are simply blank. A
 * given preset is applied last, on top of what the account and trust settings filled in.
 */
function firstForm({ initialPresetId, initialTrust, editAccount }: ImapFormProps): AccountForm {
  const form = formOfAccount({
    account_id: editAccount?.accountId ?? '',
    email: editAccount?.email ?? '',
    display_name: editAccount?.displayName ?? null,
    trust: initialTrust,
  });
  return initialPresetId ? choosePreset(form, initialPresetId) : form;
}

export function ImapForm(props: ImapFormProps) {
  const { onClose, onBack, onAdded, editAccount } = props;
  const formRef = useRef<HTMLFormElement>(null);
  // The initialiser runs for the first render only, so the setup and what was typed into it
  // survive later renders. Props that change afterwards don't reach the setup.
  const [setup] = useState(() =>
    createImapSetup(
      {
        ...getBridge(),
        // Uses a toast, which doesn't need this form to be on the page when the message comes.
        reportLate: (message) => void toasts.danger(message, { durationMs: 15_000 }),
      },
      firstForm(props),
      editAccount,
    ),
  );
  // Both methods are passed on without their object, so they must work without this. React also
  // needs snapshot to return the same object until something has changed, or it would render
  // without end.
  const { form, stored, work, outcome, isAttempted, isReading, prefillFault, isTakenUp, savedAccountId } =
    useSyncExternalStore(setup.subscribe, setup.snapshot);
  const [areServersOpen, setServersOpen] = useState(false);
  /** The answer that the user was taken to. */
  const [shown, setShown] = useState<ServerOutcome | null>(null);

  // The arrow hands on what open returns, which React then calls as the cleanup when the form goes
  // away.
  useEffect(() => setup.open(), [setup]);
  // Sees the newest callbacks without being a dependency. A parent that passes new functions on
  // each render therefore doesn't make the effect below run again and report the account twice.
  const finish = useEffectEvent((accountId: string) => {
    onAdded?.(accountId);
    onClose();
  });
  useEffect(() => {
    if (savedAccountId !== null) finish(savedAccountId);
  }, [savedAccountId]);
  useEffect(() => {
    const form = formRef.current;
    if (!shown || !form) return;
    // The answer stands above the form, which may be scrolled.
    form.parentElement?.scrollTo?.({ top: 0 });
    // Good news needs only the scroll to the top; the focus stays where it is.
    if (shown.kind === 'passed') return;
    // A certificate question goes before a field to mend, because it has to be answered first. Its
    // input gets the focus without scrolling, so that the scroll after it alone decides what is in
    // view.
    const question = form.querySelector('.tavren-certificate');
    if (question) {
      moveFocus(question.querySelector('input'), { preventScroll: true });
      // What speaks against a yes stands at its top.
      question.scrollIntoView?.({ block: 'start' });
    } else if (shown.mendIn) goToField(form, [shown.mendIn]);
  }, [shown]);

  const faults = faultsOf(form, stored);
  const isComplete = Object.keys(faults).length === 0;
  // Before the first attempt, only a fault in customCa is shown; a form that was just opened would
  // otherwise be full of complaints about empty fields.
  const shownFaults = isAttempted ? faults : { customCa: faults.customCa };
  const preset = presetOf(form);
  // The servers and the trust fields share these props. They are locked while saving but not while
  // testing.
  const part = { form, faults: shownFaults, isReadOnly: work === 'saving', onChange: setup.change };

  // Starts the work even when the form is incomplete and leaves it to setup what to do then; the
  // buttons are only marked with aria-disabled and can still be pressed. The focus is claimed
  // first, before anything can move it.
  const goOn = (work: () => Promise<void>) => {
    const { fulfil } = claimFocus();
    // Asks for the snapshot again after the work, because the outcome in this render is the one
    // from before it began.
    void work().then(() => fulfil(() => setShown(setup.snapshot().outcome)));
    // A fault in the email hides the others here: with email and imap.password both missing, only
    // the email is gone to. With the email in order, all faulty fields are unfolded.
    if (isComplete || isReading || !formRef.current) return;
    // The address may yet fill in everything else.
    goToField(formRef.current, faults.email ? ['email'] : (Object.keys(faults) as FieldName[]));
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    goOn(setup.save);
  };
  // Hands the yes to setup and moves on to the submit button; this function itself neither tests
  // nor saves.
  const trust = (question: CertificateQuestion) => {
    setup.trust(question);
    moveFocus(formRef.current?.querySelector<HTMLElement>('[type=submit]'));
  };
  // Leaving an edit throws the changes away. A new mailbox isn't reset, so what was typed can be
  // taken up again later, which the banner with the Discard button then tells.
  const leave = () => {
    if (editAccount) setup.reset();
    onBack();
  };
  // Runs when the email field is left. An address without a readable domain opens nothing, and
  // servers that are already open are not closed.
  const openUnknownServers = () => {
    if (!preset && emailDomain(form.email) !== null) setServersOpen(true);
  };

  return (
    <form ref={formRef} noValidate autoComplete="off" className="tavren-account-form" onSubmit={submit}>
      <StepFrame
        actions={
          <>
            <Button look="quiet" onClick={leave}>
              {editAccount ? 'Cancel' : 'Back'}
            </Button>
            <Button
              aria-disabled={!isComplete || work === 'saving' || undefined}
              isBusy={work === 'testing'}
              onClick={() => goOn(setup.test)}
            >
              Test connection
            </Button>
            <Button type="submit" look="primary" aria-disabled={!isComplete || undefined} isBusy={work === 'saving'}>
              {editAccount ? 'Save changes' : 'Add account'}
            </Button>
          </>
        }
      >
        {prefillFault && (
          <Banner tone="warning">{`Couldn’t load this mailbox’s current server settings: ${prefillFault}.`}</Banner>
        )}
        {isTakenUp && (
          <Banner
            tone="info"
            actions={
              <Button size="small" onClick={setup.reset}>
                Discard it
              </Button>
            }
          >
            {WORDS_ARE_BACK}
          </Banner>
        )}
        {outcome && <ServerAnswer outcome={outcome} onTrust={trust} />}
        {editAccount ? (
          <p className="tavren-edited-address">{editAccount.email}</p>
        ) : (
          <TextField
            label="Email address"
            name="email"
            type="email"
            value={form.email}
            error={shownFaults.email}
            readOnly={part.isReadOnly}
            spellCheck={false}
            onChange={(event) => setup.change(changeEmail(form, event.target.value))}
            onBlur={openUnknownServers}
          />
        )}
        <div className="tavren-password-part">
          <TextField
            label="App password"
            name="imap.password"
            type="password"
            value={passwordOf(form, 'imap')}
            error={shownFaults['imap.password']}
            readOnly={part.isReadOnly}
            autoComplete="off"
            onChange={(event) => setup.change(changeServer(form, 'imap', { password: event.target.value }))}
          />
          {/* Not the field's hint, which an error would hide just when it is needed. */}
          <p className="tavren-step-note" role="status">
            {editAccount && 'Only needed to change more than your name. '}
            {preset?.appPasswordGuidance ?? 'Your mailbox password, or an app password if your provider has them.'}
          </p>
        </div>
        <Select
          label="Mail provider"
          options={providerOptions(form.presetId)}
          value={form.presetId}
          onChange={(presetId) => {
            setup.change(choosePreset(form, presetId));
            // Opens the servers for a provider set up by hand and folds them for a known one, even
            // if the user had opened them.
            setServersOpen(presetId === MANUAL_PRESET_ID);
          }}
        />
        <Disclosure
          title="Servers"
          detail={[...new Set(LEGS.map((leg) => form[leg].host))].filter(Boolean).join(', ')}
          isOpen={areServersOpen}
          onToggle={setServersOpen}
        >
          <div className="tavren-servers">
            {LEGS.map((leg) => (
              <ServerFieldset key={leg} leg={leg} {...part} />
            ))}
          </div>
        </Disclosure>
        <TextField
          label="Your name (optional)"
          name="displayName"
          value={form.displayName}
          error={shownFaults.displayName}
          readOnly={part.isReadOnly}
          onChange={(event) => setup.change({ ...form, displayName: event.target.value })}
        />
        <Disclosure title="Certificate and proxy">
          <TrustFields {...part} />
        </Disclosure>
      </StepFrame>
    </form>
  );
}

/**
 * The filtered preset stays in the list when it is the chosen one, since the select would
 * otherwise hold a value that has no option.
 */
function providerOptions(chosenId: string) {
  return [
    { value: MANUAL_PRESET_ID, label: 'Another provider' },
    // Without the program that it needs it would only mislead.
    ...PROVIDER_PRESETS.filter(({ id }) => id !== PROTON_BRIDGE_PRESET_ID || id === chosenId).map(({ id, name }) => ({
      value: id,
      label: name,
    })),
  ];
}

/** Takes the user to the first of these fields, and shows all of them that are folded away. */
function goToField(form: HTMLFormElement, names: FieldName[]): void {
  // Finds a field by its own name or as an input inside an element with data-field. The names must
  // not be empty, because an empty selector makes querySelectorAll throw; both callers pass at
  // least one.
  const selector = names.map((name) => `[name="${name}"], [data-field="${name}"] input`).join();
  // The matches come in the order of the page, not of names, so the first is the topmost field.
  const fields = form.querySelectorAll<HTMLInputElement>(selector);
  // Unfolding has to come before the focus, as a field inside closed details can't take it.
  for (const field of fields) field.closest('details')?.setAttribute('open', '');
  if (fields[0]?.type === 'password') selectWords(fields[0]);
  else moveFocus(fields[0]);
}
