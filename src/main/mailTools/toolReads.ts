/** What agents may read without anybody being asked. */
import { fieldsOf } from '../../../bridge/values.ts';
import type { ToolAnswer, ToolArguments } from '../auth/toolRequest.ts';
import { resolveScopedAccountId } from './engineStore.ts';
import type { MailDomainSendSeam, MailEvidence, MailImapStore } from './mailTool.ts';
import { missingAccount } from './obstacles.ts';
import type { MailCalendarStore } from './platformBackedCalendarStore.ts';
import { failed, failureIn } from './toolFailure.ts';

/**
 * The deadline and the signal matter only to mail_wait_for_otp. The other reads get the arguments
 * at most.
 */
export interface ReadCall {
  tool: string;
  args: ToolArguments;
  /** In epoch milliseconds. */
  deadline: number;
  signal?: AbortSignal | undefined;
}

/**
 * The last two may be undefined. Their tools then answer with a failure that names the tool,
 * instead of throwing.
 */
export interface ReadSources {
  store: MailImapStore;
  calendars: MailCalendarStore;
  evidence: MailEvidence | undefined;
  domainSend: MailDomainSendSeam | undefined;
}

/** Undefined for a tool that is no read. */
export async function readFor(
  { tool, args, deadline, signal }: ReadCall,
  { store, calendars, evidence, domainSend }: ReadSources,
): Promise<ToolAnswer | undefined> {
  const unavailable = failed(`${tool}: not available on this mailbox`);
  const noDomain = failed(`${tool}: domain send is unavailable`);
  // The cases match READ_TOOLS in toolClasses.ts name for name. A new read belongs in both:
  // without the entry there, needsYes would be true for it and the "observe" level would refuse
  // it.
  switch (tool) {
    case 'mail_list_threads':
      return store.listThreads(args);
    case 'mail_get_thread':
      return store.getThread(args);
    case 'mail_search':
      return store.searchMessages(args);
    case 'mail_get_message':
      return store.getMessage(args);
    case 'mail_list_accounts':
      return store.listAccounts();
    case 'mail_extract_attachment':
      // The store may lack this method, and then the call yields undefined and the fallback
      // answers. A promise is never nullish, so ?? does not look at what it later resolves to. The
      // same holds for the lines below that use it.
      return store.extractAttachment?.(args) ?? unavailable;
    case 'mail_navigate': {
      // Awaited here because the answer is looked into: a failure is passed on in its plain form,
      // and anything else the store said is replaced by { navigated: true }.
      const answer = await store.navigate(args);
      return failureIn(fieldsOf(answer)) ?? { navigated: true };
    }
    case 'settings_get': {
      const accountId = resolveScopedAccountId(args);
      // Without an account in the arguments there is nothing to look up, and the settings are read
      // directly. With one, a text from missingAccount becomes the failure, so the store is not
      // asked for the settings of an account found missing.
      const missing = accountId && (await missingAccount(accountId, store));
      return missing ? failed(`${tool}: ${missing}`) : store.getSettings(args);
    }
    case 'cal_list_events':
      return calendars.listEvents(args);
    case 'cal_get_event':
      return calendars.getEvent(args);
    case 'cal_meeting_brief':
      return calendars.meetingBrief(args);
    case 'mail_search_local':
      return evidence?.searchLocal(args) ?? unavailable;
    case 'mail_export_raw':
      return evidence?.exportRawMessage(args) ?? unavailable;
    case 'mail_message_timeline':
      return evidence?.messageTimeline(args) ?? unavailable;
    case 'mail_was_sent':
      return evidence?.wasSent(args) ?? unavailable;
    case 'mail_prove_never_sent':
      return evidence?.proveNeverSent(args) ?? unavailable;
    case 'mail_wait_for_otp':
      // This read waits, so it is told when to give up and can be aborted through the signal.
      return evidence?.waitForOtp(args, deadline, signal) ?? unavailable;
    case 'mail_domain_send_capability':
      return domainSend?.capability() ?? noDomain;
    case 'mail_send_delivery':
      return domainSend?.delivery(args) ?? noDomain;
    default:
      return undefined;
  }
}
