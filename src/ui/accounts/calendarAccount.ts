/** The rules by which a calendar's form becomes a request, and what a refusal means. */
import type {
  AddCalendarAccountRequest,
  CalendarAccountAnswer,
  CalendarAccountsAnswer,
  RemoveCalendarAnswer,
} from '../../../bridge/calendar.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { ADDRESS_MARKS, PUBLIC_FEED_PASSWORD } from '../../engine/calendar.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { calendarServerWords, failureKind } from '../../engine/failures.ts';
import { getBridge } from '../bridge/bridge.ts';
import { emailFault, isEmailAddress } from './accountForm.ts';

/**
 * Holds what was typed, untrimmed. `publicFeed` counts only for proton and `writeEnabled` only for
 * caldav; either may be set under the other provider, and `calendarRequestOf` then leaves it out.
 */
export interface CalendarForm {
  provider: 'caldav' | 'proton';
  email: string;
  displayName: string;
  calendarUrl: string;
  credential: string;
  publicFeed: boolean;
  fullSync: boolean;
  writeEnabled: boolean;
}

export const BLANK_CALENDAR_FORM: CalendarForm = {
  provider: 'caldav',
  email: '',
  displayName: '',
  calendarUrl: '',
  credential: '',
  publicFeed: false,
  fullSync: false,
  writeEnabled: false,
};

export type AddCalendarResult = { ok: true; account: { accountId: AccountId } } | { ok: false; reason: string };

export interface CalendarAccountsBridge {
  listAccounts?(): Promise<CalendarAccountsAnswer>;
  setWriteEnabled?(request: { accountId: AccountId; writeEnabled: boolean }): Promise<CalendarAccountAnswer>;
  add?(request: AddCalendarAccountRequest): Promise<AddCalendarResult>;
  remove?(request: { accountId: AccountId }): Promise<RemoveCalendarAnswer>;
  onEngineEvent?(listener: (event: EngineEvent) => void): () => void;
  /** Why there is no `add`. */
  unavailableReason?: string;
}

/**
 * Takes the functions off their objects, so they are called without `calendar` or `live` as
 * `this`. A method the bridge lacks stays undefined here.
 */
export function calendarAccountsBridge(): CalendarAccountsBridge {
  const { calendar, live } = getBridge();
  const { listAccounts, setWriteEnabled, addAccount, removeAccount } = calendar;
  return { listAccounts, setWriteEnabled, add: addAccount, remove: removeAccount, onEngineEvent: live.onEngineEvent };
}

/**
 * With both flags the full mark comes before the public one. The marks go on the very end of the
 * address and are not looked for first, so a second pass would add them twice.
 */
export function calendarUrlWithFlags(url: string, flags: { publicFeed?: boolean; fullSync?: boolean }): string {
  return `${url}${flags.fullSync ? ADDRESS_MARKS.full : ''}${flags.publicFeed ? ADDRESS_MARKS.public : ''}`;
}

const isPublicFeed = ({ provider, publicFeed }: Pick<CalendarForm, 'provider' | 'publicFeed'>) =>
  provider === 'proton' && publicFeed;

export function calendarCredentialForSubmit(
  form: Pick<CalendarForm, 'provider' | 'publicFeed' | 'credential'>,
): string {
  // Only a blank field is filled in. Anything else is sent exactly as typed, spaces included,
  // since they may belong to a password.
  return isPublicFeed(form) && form.credential.trim() === '' ? PUBLIC_FEED_PASSWORD : form.credential;
}

/** Hardly anybody types the beginning that all these addresses have. */
function addressOf(typed: string): string {
  const address = typed.trim();
  // A bare host and path gets https in front. An address typed with http keeps it, and `isSecure`
  // then turns it down.
  return address === '' || address.includes('://') ? address : `https://${address}`;
}

/**
 * URL.parse gives null for text it can't read instead of throwing, so blank or broken input comes
 * out as false.
 */
const isSecure = (typed: string): boolean => URL.parse(addressOf(typed))?.protocol === 'https:';

export function isCalendarFormComplete(form: CalendarForm): boolean {
  // Asks about the credential that would be sent, so a public feed with an empty field is judged
  // by PUBLIC_FEED_PASSWORD.
  const hasCredential = calendarCredentialForSubmit(form).trim() !== '';
  return isSecure(form.calendarUrl) && hasCredential && isEmailAddress(form.email);
}

export type CalendarFormField = 'email' | 'calendarUrl' | 'credential';

/** What keeps a field that was filled from being sent. */
export function calendarFieldFault(name: CalendarFormField, form: CalendarForm): string | undefined {
  // An empty field shows no fault here, though `isCalendarFormComplete` still asks for the email
  // and the address.
  if (form[name].trim() === '') return undefined;
  if (name === 'email') return emailFault(form.email);
  return name === 'calendarUrl' && !isSecure(form.calendarUrl) ? calendarFailureCopy('invalid_url') : undefined;
}

/** Where a refusal can be put right. */
export function mendingFieldOf(reason: string): CalendarFormField {
  if (reason === 'email_required') return 'email';
  if (reason === 'invalid_url' || reason === 'calendar_url_required') return 'calendarUrl';
  // Reasons that name their field are settled above. Of the rest, the kinds auth_required and
  // unknown point at the credential and every other kind at the address.
  return ['auth_required', 'unknown'].includes(failureKind(reason)) ? 'credential' : 'calendarUrl';
}

/**
 * Does not check the form, so `isCalendarFormComplete` has to hold first: a blank address would
 * pass through as nothing but its marks.
 */
export function calendarRequestOf(form: CalendarForm): AddCalendarAccountRequest {
  return {
    provider: form.provider,
    displayName: form.displayName.trim(),
    email: form.email.trim(),
    calendarUrl: calendarUrlWithFlags(addressOf(form.calendarUrl), {
      fullSync: form.fullSync,
      publicFeed: isPublicFeed(form),
    }),
    credential: calendarCredentialForSubmit(form),
    writeEnabled: form.provider === 'caldav' && form.writeEnabled,
  };
}

export function calendarFailureCopy(reason: string): string {
  switch (reason) {
    case 'bridge_unavailable':
    case 'engine_unavailable':
      return 'Calendar account add is unavailable (engine offline or not wired).';
    case 'provider_read_only':
      return 'This calendar provider is read-only and cannot enable writes.';
    case 'invalid_url':
    case 'calendar_url_required':
      return 'Enter a valid HTTPS calendar URL.';
    case 'credential_required':
      return 'A credential is required.';
    case 'email_required':
      return 'Email is required.';
    default:
      // Codes that begin with intent_ share one text, and the remaining unlisted ones are worded
      // by `calendarServerWords`.
      return reason.startsWith('intent_')
        ? 'Could not confirm this change. Try again.'
        : `Could not add calendar: ${calendarServerWords(reason)}`;
  }
}
