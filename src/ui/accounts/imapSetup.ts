/**
 * Tests and saves a mailbox with a password. The servers are asked once a save: the main process does that before it
 * keeps anything, and only the user's own "Test connection" asks them besides.
 */
import type { AddAccountResult, ProbeLeg } from '../../../bridge/accounts.ts';
import type { AccountConfig, AccountId } from '../../engine/accounts.ts';
import { mailServerWords, plainRefusals, withoutMarkers } from '../../engine/failures.ts';
import { failureText } from '../../shared/failureText.ts';
import type { TavrenBridge } from '../bridge/bridge.ts';
import { createStore } from '../createStore.ts';
import { unusedWords } from '../unusedWords.ts';
import { invokeAccountsUpdate } from './accountEdits.ts';
import {
  accountConfigOf,
  BLANK_FORM,
  type AccountForm,
  type FieldName,
  fillInStored,
  formOfAccount,
  type StoredAccount,
  withoutPasswords,
} from './accountForm.ts';
import { parseAccountsList } from './accountsList.ts';
import type { EditedAccount, SetupBridge } from './accountSetup.ts';
import {
  type CertificateQuestion,
  mendingFieldOfSave,
  mendingFieldOfTest,
  questionsOfSave,
  questionsOfTest,
  trustCertificate,
} from './serverVerdict.ts';

export type ServerOutcome =
  | { kind: 'passed'; legs?: ProbeLeg[] }
  | {
      kind: 'refused';
      by: 'test' | 'save';
      message: string;
      legs?: ProbeLeg[];
      questions: CertificateQuestion[];
      /** The field that can mend it. */
      mendIn?: FieldName;
    };

export interface ImapSetupState {
  form: AccountForm;
  /** The account that is edited, as the main process knows it. A new one has none. */
  stored?: StoredAccount;
  work: 'idle' | 'testing' | 'saving';
  outcome: ServerOutcome | null;
  /** Faults stand beside their fields only once the user has tried to go on. */
  isAttempted: boolean;
  /** What is stored of the edited account is still on its way into the form. */
  isReading: boolean;
  /** Why the stored servers of an edited account are not in the form. */
  prefillFault: string | null;
  /** Changes to a connected mailbox that were made earlier and never saved stand in the form again. */
  isTakenUp: boolean;
  /** Given once the mailbox is kept. */
  savedAccountId: AccountId | null;
}

export interface ImapSetupPorts {
  accounts: Pick<TavrenBridge['accounts'], 'add' | 'test'> &
    Partial<Pick<TavrenBridge['accounts'], 'update'>> &
    Pick<SetupBridge['accounts'], 'list'>;
  live: SetupBridge['live'];
  /** Tells of a failure that the form can no longer show. */
  reportLate(message: string): void;
}

/** What was typed, and what the form had held before. */
interface Typed {
  form: AccountForm;
  over: AccountForm;
}

export function createImapSetup(ports: ImapSetupPorts, form: AccountForm, edited?: EditedAccount) {
  const { accounts, live, reportLate } = ports;
  const name = `mailbox ${edited?.accountId ?? form.presetId}`;
  const earlier = () => unusedWords.of(name) as Typed | undefined;
  const { snapshot, subscribe, set } = createStore<ImapSetupState>({
    form: (!edited && earlier()?.form) || form,
    stored: edited && { accountId: edited.accountId },
    work: 'idle',
    outcome: null,
    isAttempted: false,
    isReading: edited !== undefined,
    prefillFault: null,
    isTakenUp: false,
    savedAccountId: null,
  });
  const update = (change: Partial<ImapSetupState>) => set({ ...snapshot(), ...change });
  /** What the form still waits for. An answer to anything else comes too late. */
  let current: object | null = null;
  let endWatch = () => {};
  /** Tells, once the stored account has been read, whether the form is still open. */
  let reading = Promise.resolve(true);

  async function prefill({ accountId }: EditedAccount, isOpen: () => boolean): Promise<boolean> {
    const result = await readStoredForm(accountId);
    if (!isOpen()) return false;
    if (typeof result === 'string') update({ isReading: false, prefillFault: result });
    else {
      const filled = fillInStored(snapshot().form, form, result.form);
      const typed = earlier();
      update({
        isReading: false,
        form: typed ? fillInStored(typed.form, typed.over, filled) : filled,
        isTakenUp: typed !== undefined,
        stored: { accountId, trust: result.trust, form: result.form },
      });
    }
    return true;
  }

  function keepTyped(): void {
    const { form: now, stored, isReading } = snapshot();
    if (isReading) return;
    const over = stored?.form ?? form;
    const typed: Typed = { form: withoutPasswords(now), over };
    if (JSON.stringify(typed.form) === JSON.stringify(withoutPasswords(over))) unusedWords.forget(name);
    else unusedWords.keep(name, typed);
  }

  async function readStoredForm(accountId: AccountId) {
    try {
      if (!accounts.list) return 'the account list is not available';
      const row = parseAccountsList(await accounts.list()).accounts.find(({ account_id }) => account_id === accountId);
      if (!row) return 'this mailbox is not in the account list';
      return row.server_config
        ? { form: formOfAccount(row), trust: row.trust }
        : 'this mailbox has no stored server settings';
    } catch (error) {
      return failureText(error, 'the account list is not available');
    }
  }

  /** The engine may report a new mailbox before or after the answer to the request that added it. */
  function watchForAdded(accountId: AccountId, onUp: () => void): () => void {
    // The engine knows a mailbox that is edited already: what it says of it proves nothing about the new settings.
    if (edited || !live.onEngineEvent) return () => {};
    return live.onEngineEvent((event) => {
      const isUp = event.event === 'account_state' && event.state.state === 'added' && event.account_id === accountId;
      if (isUp) onUp();
    });
  }

  function configToSend(): AccountConfig | null {
    const { form, stored, work } = snapshot();
    if (work !== 'idle') return null;
    const config = accountConfigOf(form, stored);
    if (!config) update({ isAttempted: true });
    return config;
  }

  async function askToSave(config: AccountConfig): Promise<AddAccountResult> {
    try {
      return await (edited ? invokeAccountsUpdate(config, accounts) : accounts.add(config));
    } catch (error) {
      return { ok: false, error: failureText(error, `Could not ${edited ? 'update' : 'add'} the account.`) };
    }
  }

  return {
    snapshot,
    subscribe,
    /** Begins when the form appears; the returned function ends it, and no answer reaches the form after that. */
    open(): () => void {
      let isOpen = true;
      if (edited) reading = prefill(edited, () => isOpen);
      return () => {
        isOpen = false;
        if (snapshot().savedAccountId === null) keepTyped();
        current = null;
        endWatch();
      };
    },

    change(form: AccountForm): void {
      const { work, outcome } = snapshot();
      if (work === 'saving') return;
      // What the servers said holds for what was asked, not for what stands there now.
      if (work === 'testing') current = null;
      update({ form, work: 'idle', outcome: outcome?.kind === 'refused' && outcome.by === 'save' ? outcome : null });
    },

    /** Gives up all that was changed. */
    reset(): void {
      const { stored, work } = snapshot();
      if (work === 'idle') update({ form: stored?.form ?? form, isTakenUp: false, outcome: null });
    },

    trust(question: CertificateQuestion): void {
      if (snapshot().work === 'idle') update({ form: trustCertificate(snapshot().form, question), outcome: null });
    },

    async test(): Promise<void> {
      if (snapshot().isReading && !(await reading)) return;
      const config = configToSend();
      if (!config) return;
      const asked = (current = {});
      update({ work: 'testing', outcome: null });
      const answer = await accounts.test(config).catch((error: unknown) => ({
        ok: false as const,
        error: failureText(error, 'The test failed.'),
        legs: undefined,
      }));
      if (current !== asked) return;
      const { legs } = answer;
      update({
        work: 'idle',
        outcome: answer.ok
          ? { kind: 'passed', legs }
          : {
              kind: 'refused',
              by: 'test',
              message: mailServerWords(answer.error),
              legs,
              questions: questionsOfTest(legs),
              mendIn: mendingFieldOfTest(legs),
            },
      });
    },

    async save(): Promise<void> {
      // Without what is stored, such as a proxy, something else would be saved than the user sees.
      if (snapshot().isReading && !(await reading)) return;
      const config = configToSend();
      if (!config) return;
      const asked = (current = {});
      const succeed = (accountId: AccountId) => {
        unusedWords.forget(name);
        if (current !== asked) return;
        current = null;
        // No password outlives the save in the page.
        update({ form: BLANK_FORM, work: 'idle', outcome: null, isAttempted: false, savedAccountId: accountId });
      };
      update({ work: 'saving', outcome: null });
      endWatch = watchForAdded(config.account_id, () => succeed(config.account_id));
      const answer = await askToSave(config);
      endWatch();
      if (answer.ok) {
        succeed(answer.summary.account_id);
      } else if (current === asked) {
        const { error } = answer;
        update({
          work: 'idle',
          outcome: {
            kind: 'refused',
            by: 'save',
            message: withoutMarkers(error),
            questions: questionsOfSave(error, snapshot().form),
            mendIn: mendingFieldOfSave(error),
          },
        });
      } else {
        reportLate(`${config.email} was not saved: ${plainRefusals(answer.error).join(' ')}`);
      }
    },
  };
}
