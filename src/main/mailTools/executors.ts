/** Builds what the requests of agents go through. They share what was composed, so what one has written another may send. */
import { resolveSignatureWithScope } from '../../data/render/signatures.ts';
import type { UnfiledSendRow } from '../../data/sendJournal.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { ICS_ATTACHMENT_MAX_BYTES } from '../../pim/inviteText.ts';
import { endingOfAnswers } from '../../shared/sending/draftIds.ts';
import type { CloudFiles } from '../cloudMail/cloudFiles.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import type { Letters } from '../letters/letters.ts';
import type { MailReader } from '../reader/mailReader.ts';
import type { Sending } from '../sending/sending.ts';
import type { SettingsStore } from '../settings/settingsStore.ts';
import { createAgentQuestions, type AgentQuestionsPorts } from './agentQuestions.ts';
import { autonomyLevel } from './autonomy.ts';
import { type ConfirmedDraft, EngineMailImapStore } from './engineStore.ts';
import { EngineMailEvidence } from './evidence.ts';
import { MailToolAsLocalExecutor, MailToolExecutor, type MailToolExecutorOptions } from './executor.ts';
import { createLocalOrPlatformCalendarStore } from './localMailCalendarStore.ts';
import type { MailDomainSendSeam, MailKillSwitch } from './mailTool.ts';
import { type CloudCalendars, PlatformBackedMailCalendarStore } from './platformBackedCalendarStore.ts';
import { ReaderBackedMailStore } from './readerStore.ts';

/**
 * Most ports are narrowed to the calls used here. Several are passed on below as bare functions,
 * among them `describeAccount`, `areAccountsKnown` and `hasCategories`, so an implementation must
 * not rely on `this`.
 */
export interface ExecutorPorts extends Pick<AgentQuestionsPorts, 'describeAccount' | 'showBox' | 'untilPause'> {
  engine: Pick<EngineCommandPort, 'nextRequestId' | 'sendCommand'>;
  reader: Pick<MailReader, 'searchMail' | 'store'>;
  letters: Pick<Letters, 'isLeaving' | 'isTakenFromAgent' | 'wasHandedOver'>;
  sending: Sending['forAgents'];
  /** Undefined while no letter can leave from a domain. */
  domainSend(): MailDomainSendSeam | undefined;
  settings: Pick<SettingsStore, 'resolveSignatures' | 'setAccountSignature'>;
  /** Tells the windows that the settings are others now. */
  broadcastSettingsChanged(): void;
  /** How far agents may go, as it is stored; undefined where the settings can't be read. */
  storedAutonomy(): unknown;
  cloudFiles: Pick<CloudFiles, 'fetchPlatformAttachmentContent'>;
  cloudCalendars: CloudCalendars;
  /** Whether mail there takes labels that are no folders. */
  hasCategories(accountId: AccountId): boolean;
  /** Whether the engine was told of all accounts since its start. */
  areAccountsKnown(): Promise<boolean>;
  /** Read where a call names no account. */
  defaultAccountId(): AccountId | undefined;
  killSwitch: MailKillSwitch;
  /** Keeps what the assistant does. The port for agents does that for those. */
  recordAssistant: NonNullable<MailToolExecutorOptions['record']>;
}

/** Any file that a mailbox takes fits in, in Base64. */
const LOCAL_ATTACHMENT_CHARS = 64 * 1024 * 1024;

/**
 * Both executors made here share one mail store, one calendar store and one `options` object. They
 * differ in who is asked about, in where their doings are recorded and in how large an attachment
 * may come back.
 */
export function createExecutors(ports: ExecutorPorts) {
  const { engine, reader, letters, sending, settings, cloudFiles, killSwitch } = ports;
  const nextId = () => engine.nextRequestId();

  // A switch that can't be read counts as thrown, so a failing read holds letters back instead of
  // letting them go.
  function isKilled(): boolean {
    try {
      return killSwitch.isKilled('surfaces');
    } catch {
      return true;
    }
  }

  // The switch is read when a draft is about to leave, not when the executors are built, so
  // throwing it later still stops the draft. `sending` is told of the refusal before the caller
  // gets its answer.
  async function sendConfirmedDraft(draft: ConfirmedDraft) {
    if (!isKilled()) return sending.send(draft);
    sending.refuse(draft);
    return { ok: false, rejectedReason: 'kill_switch' } as const;
  }

  // The checks from `letters` are handed over without their object, so they too must work without
  // `this`.
  const writes = new EngineMailImapStore(engine, nextId, undefined, {
    automated: true,
    areAccountsKnown: ports.areAccountsKnown,
    isDraftLocked: letters.isLeaving,
    isDraftTaken: letters.isTakenFromAgent,
    wasHandedOver: letters.wasHandedOver,
    addressOf: ports.describeAccount,
    // The settings are read anew at each call, so a signature changed meanwhile is the one that is
    // used.
    resolveSignature: (accountId, fromAddress) =>
      resolveSignatureWithScope(settings.resolveSignatures(), { accountId, fromAddress }),
    // The order matters: the signature is stored first, then the windows are told, and the answer
    // is resolved from the settings as they now stand. No sender address is given here, so the
    // answer is for the account as a whole.
    saveSignature(accountId, html) {
      settings.setAccountSignature(accountId, { html });
      ports.broadcastSettingsChanged();
      return resolveSignatureWithScope(settings.resolveSignatures(), { accountId });
    },
    sendConfirmedDraft,
  });
  const store = new ReaderBackedMailStore({
    reader: reader.store(),
    writes,
    search: reader.searchMail,
    defaultAccountId: ports.defaultAccountId,
    // The limit for calendar files applies only where the caller names none. `size_bytes` is the
    // size that the fetch reported, not one measured from the decoded bytes.
    async fetchPlatformAttachmentBytes({ maxBytes = ICS_ATTACHMENT_MAX_BYTES, ...file }) {
      const fetched = await cloudFiles.fetchPlatformAttachmentContent({ ...file, maxBytes });
      if (!fetched.ok) return { ok: false, error: fetched.reason };
      return { ok: true, bytes: Buffer.from(fetched.contentBase64, 'base64'), size_bytes: fetched.sizeBytes };
    },
  });
  const cloudCalendars = new PlatformBackedMailCalendarStore(ports.cloudCalendars);
  const calendars = createLocalOrPlatformCalendarStore(engine, nextId, cloudCalendars);
  // `questionsOf` is called once for each kind of asker below. Both kinds look up messages and
  // calendars in the same stores that the executors use.
  const questionsOf = createAgentQuestions({
    ...ports,
    calendar: calendars,
    getMessage: (args) => store.getMessage(args),
  });

  // This is asked once. If it gives undefined, the key is left out of `options`, and these
  // executors stay without it for as long as they live.
  const domainSend = ports.domainSend();
  const options: MailToolExecutorOptions = {
    ...(domainSend && { domainSend }),
    evidence: new EngineMailEvidence(engine, nextId),
    autonomy: { level: (args) => autonomyLevel(args, ports.storedAutonomy(), store.getSettings) },
    audit: (note) => console.log(`[tavren-mail][agent-tools] ${note}`),
    hasCategories: ports.hasCategories,
    foldersForAccount: (accountId) => reader.store().foldersForAccount(accountId),
    // The random part of an answer's draft id differs each time, so ids can't be compared whole.
    // `writeInvitationReply` ends each id with what `endingOfAnswers` makes of the message id. An
    // unconfirmed send from the same account with that ending is therefore an earlier answer to
    // the same invitation.
    async isAnswerInDoubt(accountId, messageId) {
      const journal = await reader.store().listUnfiledSends();
      const ending = endingOfAnswers(messageId);
      const isDoubtful = (send: UnfiledSendRow) =>
        send.phase === 'unconfirmed' && send.accountId === accountId && send.draftId.endsWith(ending);
      return journal.ok && journal.rows.some(isDoubtful);
    },
  };
  const assistant = new MailToolExecutor(store, calendars, questionsOf('assistant'), killSwitch, {
    ...options,
    record: ports.recordAssistant,
  });
  // The limit counts Base64 characters, four for every three bytes: 67,108,864 characters hold
  // 50,331,648 bytes, which is 48 MiB. The assistant isn't given this limit.
  const attachmentOutputMaxChars = LOCAL_ATTACHMENT_CHARS;
  // `chat` wraps the very `assistant` returned beside it, so both share its questions and its
  // record. `localAgents` gets no `record`, because the port for agents keeps that already.
  return {
    assistant,
    chat: new MailToolAsLocalExecutor(assistant),
    localAgents: new MailToolExecutor(store, calendars, questionsOf('agent'), killSwitch, {
      ...options,
      attachmentOutputMaxChars,
    }),
  };
}
