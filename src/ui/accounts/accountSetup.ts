/**
 * The steps by which a user connects a mailbox, and what each waits for. An answer advances only the very step that
 * asked for it: whoever has gone on meanwhile is not called back.
 */
import type { AccountRow, ConnectProviderOptions, ConnectProviderResult } from '../../../bridge/accounts.ts';
import type { AccountId, AccountSource, OAuthProvider } from '../../engine/accounts.ts';
import { shownFailure } from '../shownFailure.ts';
import type { TavrenBridge } from '../bridge/bridge.ts';
import { createStore } from '../createStore.ts';
import { switchPlatformAccountToOnDevice, rekeyThroughMigration } from './accountEdits.ts';
import { parseAccountsList } from './accountsList.ts';
import { reasonCopy, reconsentCopy, standaloneReasonCopy } from './connectFailures.ts';
import { beginAccountReconsent, inferOAuthProvider } from './reconsent.ts';

/**
 * The mailbox an edit starts from. Its source and oauthProvider choose the first step. `reconnect`
 * passes it on with those two replaced, while `switchToDevice` takes only the id, address and
 * name.
 */
export interface EditedAccount {
  accountId: AccountId;
  email: string;
  displayName: string | null;
  source: AccountSource;
  /** As the main process recorded it. */
  oauthProvider?: OAuthProvider | null;
  oauthLoginEmail?: string | null;
  mailboxAddress?: string | null;
}

/** What the user typed to connect a mailbox directly. */
export interface DirectConnect {
  email: string;
  displayName: string;
  /**
   * Blank when the user's own mailbox is meant. Otherwise this is the mailbox that is opened, and
   * `email` is who signs in for it.
   */
  sharedMailbox: string;
}

interface Waiting<Phase extends string> {
  phase: 'connecting' | 'error' | Phase;
  message?: string;
}

/**
 * Every step that waits has a phase and the others have none, so the presence of `phase` tells
 * them apart. The standalone step also carries what was typed, which lets `reopenSignIn` repeat
 * the request from the step alone.
 */
export type SetupStep =
  | { step: 'pick' }
  | { step: 'mode'; provider: OAuthProvider }
  | { step: 'standalone-email'; provider: OAuthProvider }
  | ({ step: 'standalone'; provider: OAuthProvider; connectedLabel?: string } & DirectConnect & Waiting<'connected'>)
  | ({ step: 'oauth'; provider: OAuthProvider; sharedMailbox: string } & Waiting<'opened'>)
  | ({ step: 'proton'; inboundAlias?: string; nextSteps?: string[] } & Waiting<'needs_more'>)
  | { step: 'imap'; presetId?: string }
  | ({ step: 'reconnect'; provider: OAuthProvider } & Waiting<'ask' | 'done'>)
  | ({ step: 'switch'; provider: OAuthProvider } & Waiting<'ask' | 'done'>);

export type StepNamed<Name extends SetupStep['step']> = Extract<SetupStep, { step: Name }>;

export interface SetupBridge {
  accounts: Omit<TavrenBridge['accounts'], 'list'> & {
    list?(): Promise<unknown>;
    /** Whether this build can sign in on this device, by provider. Absent where it can't at all. */
    standaloneConfigured?(): Promise<Record<OAuthProvider, boolean>>;
  };
  live: { onEngineEvent?: TavrenBridge['live']['onEngineEvent'] };
}

export type AccountSetup = ReturnType<typeof createAccountSetup>;

export const PROVIDER_LABELS: Record<OAuthProvider, string> = { m365: 'Microsoft', google: 'Google' };

const sameAddress = (one: string, other: string) => one.trim().toLowerCase() === other.trim().toLowerCase();

/** A shared mailbox goes by its own address: whoever signs in for it may not have connected theirs. */
export function mailboxAlreadyConnected(
  rows: readonly Pick<AccountRow, 'email' | 'mailbox_address'>[],
  address: string,
): boolean {
  // An empty mailbox_address falls back to email, so a row with email ann and mailbox team matches
  // team and not ann. A blank address matches nothing, or else it would equal a row that has
  // neither.
  return address.trim() !== '' && rows.some((row) => sameAddress(row.mailbox_address || row.email || '', address));
}

/**
 * A cloud mailbox goes to switch when its provider is recorded or can be inferred from the
 * address, and to imap when neither holds. For a local mailbox nothing is inferred: without a
 * recorded provider it goes to imap even if the address would give one away.
 */
export function firstStep(edited?: EditedAccount): SetupStep {
  if (!edited) return { step: 'pick' };
  const { source, email, oauthProvider } = edited;
  const recorded = oauthProvider === 'm365' || oauthProvider === 'google' ? oauthProvider : null;
  const cloudProvider = source === 'platform' ? (recorded ?? inferOAuthProvider(email)) : null;
  if (cloudProvider) return { step: 'switch', provider: cloudProvider, phase: 'ask' };
  return recorded ? { step: 'reconnect', provider: recorded, phase: 'ask' } : { step: 'imap' };
}

/**
 * All state is one step in the store. Steps are compared as objects and not by name, so each
 * change must set a new object and never alter the current one in place.
 */
export function createAccountSetup({ accounts }: SetupBridge, edited?: EditedAccount) {
  const { snapshot, subscribe, set } = createStore<SetupStep>(firstStep(edited));

  /** Enters a step that waits, and returns what moves it on for as long as it is still the current one. */
  function enter<Step extends SetupStep>(step: Step) {
    set(step);
    return advancing(step);
  }
  // Bound to one step object. The first change that gets through replaces that object, so a second
  // call of the same function returns false and alters nothing, which is how two answers to one
  // sign-in settle it once.
  const advancing =
    <Step extends SetupStep>(step: Step) =>
    (change: Partial<Step>): boolean => {
      if (snapshot() !== step) return false;
      set({ ...step, ...change });
      return true;
    };

  // Asks for the step it is given and does not enter it, so the caller must have set it already.
  // It may run twice for one step, and the first answer that advances it decides.
  async function connectStandalone(step: StepNamed<'standalone'>): Promise<void> {
    const { provider, email, displayName, sharedMailbox } = step;
    const advance = advancing(step);
    const target = sharedMailbox.trim() || email.trim();
    const fail = (message: string) => advance({ phase: 'error', message });

    try {
      const answer = await accounts.connectStandalone({
        provider,
        email: email.trim(),
        displayName: displayName.trim() || null,
        mailboxAddress: sharedMailbox.trim() || null,
      });
      // The engine speaks of the mailbox sooner, when nobody knows yet whether its sign-in can be kept.
      if (answer.ok) advance({ phase: 'connected', connectedLabel: target || 'your account' });
      // Only somebody who has left the step can have cancelled.
      else if ((answer.reason as string) !== 'cancelled') {
        fail(standaloneReasonCopy(answer.reason, answer.detail, email));
      }
    } catch (error) {
      fail(shownFailure(error, 'Could not start the sign-in.'));
    }
  }

  async function isAlreadyConnected(address: string): Promise<boolean> {
    try {
      // Without `list` the parser gets undefined and throws, so a bridge that can't list ends in
      // the catch as well.
      return mailboxAlreadyConnected(parseAccountsList(await accounts.list?.()).accounts, address);
    } catch {
      // A list that can't be read forbids nothing: the connection itself gives the verdict.
      return false;
    }
  }

  // Turns refusals and thrown errors into one shape with a message ready to show, so its callers
  // handle a single failure case and need no try of their own.
  async function connectInCloud(provider: 'm365' | 'google' | 'proton', options?: ConnectProviderOptions) {
    try {
      const answer = await (options ? accounts.connectProvider(provider, options) : accounts.connectProvider(provider));
      return answer.ok ? answer : failure(reasonCopy(answer.reason, answer.detail));
    } catch (error) {
      return failure(shownFailure(error, 'Could not start the sign-in.'));
    }
  }
  const failure = (message: string) => ({ ok: false as const, message });

  return {
    snapshot,
    subscribe,
    go: (step: SetupStep) => set(step),

    async connectDirectly(provider: OAuthProvider, typed: DirectConnect): Promise<void> {
      const step: StepNamed<'standalone'> = { step: 'standalone', provider, phase: 'connecting', ...typed };
      const advance = enter(step);
      if (await isAlreadyConnected(typed.sharedMailbox.trim() || typed.email)) {
        advance({ phase: 'error', message: 'This mailbox is already connected.' });
      } else if (snapshot() === step) {
        // The step was compared again because reading the list took time. Otherwise somebody who
        // had gone back meanwhile would still have a sign-in started.
        await connectStandalone(step);
      }
    },

    /** Opens the provider's page once more, for a browser window that was closed. */
    async reopenSignIn(): Promise<void> {
      // The same step object stays current, so while it is connecting the earlier request can
      // still complete it too.
      const step = snapshot();
      if (step.step === 'standalone') await connectStandalone(step);
    },

    async connectThroughCloud(provider: OAuthProvider, sharedMailbox: string): Promise<void> {
      const advance = enter<StepNamed<'oauth'>>({ step: 'oauth', provider, sharedMailbox, phase: 'connecting' });
      const mailboxAddress = sharedMailbox.trim();
      const answer = await connectInCloud(provider, mailboxAddress ? { mailboxAddress } : undefined);
      if (!answer.ok) advance({ phase: 'error', message: answer.message });
      else advance(answer.opened ? { phase: 'opened' } : { phase: 'error', message: 'The sign-in did not open.' });
    },

    async connectProton(): Promise<void> {
      // An ok answer counts only when its needsMore is set, since this step has no connected
      // phase. One without it is shown as an error.
      const advance = enter<StepNamed<'proton'>>({ step: 'proton', phase: 'connecting' });
      const answer = await connectInCloud('proton');
      if (!answer.ok) advance({ phase: 'error', message: answer.message });
      else if (!needsForwarding(answer)) advance({ phase: 'error', message: 'Proton connect did not complete.' });
      else advance({ phase: 'needs_more', inboundAlias: answer.inboundAlias, nextSteps: answer.nextSteps });
    },

    async reconnect(): Promise<void> {
      const asked = snapshot();
      if (asked.step !== 'reconnect' || !edited) return;
      const { provider } = asked;
      // Clears the message of an earlier failure, which the spread would otherwise carry into the
      // new attempt.
      const advance = enter<StepNamed<'reconnect'>>({ ...asked, phase: 'connecting', message: undefined });
      const unable = `Couldn’t reconnect with ${PROVIDER_LABELS[provider]}`;
      try {
        const { displayName, ...account } = edited;
        const result = await beginAccountReconsent(
          { ...account, displayName: displayName ?? undefined, source: 'local', oauthProvider: provider },
          accounts,
        );
        if (result.ok) return void advance({ phase: 'done' });
        const why = reconsentCopy(result);
        if (why === null) return void advance({ phase: 'ask' });
        // Only standalone_failed with a detail shows the words. With google and platform_failed
        // the message reads "Couldn’t reconnect with Google (platform_failed)."
        const hasWords = result.reason === 'standalone_failed' && result.detail;
        advance({ phase: 'error', message: hasWords ? `${unable}: ${why}` : `${unable} (${result.reason}).` });
      } catch (error) {
        advance({ phase: 'error', message: shownFailure(error, `${unable}.`) });
      }
    },

    /** Answers the mailbox's new id once it has one. */
    async switchToDevice(): Promise<AccountId | null> {
      const asked = snapshot();
      if (asked.step !== 'switch' || !edited) return null;
      const advance = enter<StepNamed<'switch'>>({ ...asked, phase: 'connecting', message: undefined });
      const { accountId: platformId, email, displayName } = edited;
      const result = await switchPlatformAccountToOnDevice(
        { platformId, provider: asked.provider, email, displayName },
        { rekey: rekeyThroughMigration(accounts) },
      );
      if (result.ok) {
        advance({ phase: 'done' });
        // Returned even when the user has left the step, because the mailbox has its new id
        // whatever is shown.
        return result.accountId;
      }
      advance({ phase: 'error', message: `Could not switch this mailbox: ${result.detail ?? result.reason}` });
      return null;
    },

    /** Whether "Connect directly" can work in this build. */
    async isStandaloneConfigured(provider: OAuthProvider): Promise<boolean> {
      // If the method is absent the whole chain yields undefined, and a rejection does too, so
      // both count as not configured.
      const configured = await accounts.standaloneConfigured?.().catch(() => undefined);
      return configured?.[provider] === true;
    },
  };
}

/**
 * Tests for the key first, as not every ok answer has it, and narrows the type so that
 * inboundAlias and nextSteps can be read.
 */
const needsForwarding = (
  answer: Extract<ConnectProviderResult, { ok: true }>,
): answer is Extract<ConnectProviderResult, { needsMore: true }> => 'needsMore' in answer && answer.needsMore;
