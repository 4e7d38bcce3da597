/** The address book as pages see and change it. */
import type { AccountId } from '../src/engine/accounts.ts';

export const CONTACT_SOURCES = ['provider', 'learned-from-mail', 'user'] as const;

export interface ContactRow {
  contact_id: string;
  account_id?: AccountId;
  display_name: string | null;
  given_name: string | null;
  family_name: string | null;
  org: string | null;
  title: string | null;
  photo_url: string | null;
  emails: string[];
  phones?: string[];
  source: string;
  interaction_count?: number;
  last_interaction_ms?: number;
}

export type ContactsRequest =
  /** Best first, or in the order of their names; without a prefix the whole address book. */
  | { prefix?: string; limit?: number; offset?: number; by_name?: boolean; contact_id?: string }
  | { command: 'upsert_contact'; contact: object }
  | { command: 'delete_contact'; account_id: AccountId; contact_id: string };

/** A change answers with no contacts: `contacts_changed` tells when to read them again. */
export type ContactsListResult = { ok: true; contacts: ContactRow[] } | { ok: false; reason: string };

export interface RecipientSuggestRequest {
  /** What was typed so far. */
  q: string;
  limit?: number;
}

export interface RecipientSuggestion {
  name: string | null;
  email: string;
  avatarUrl: string | null;
  source: 'recent' | 'contact';
}

export type RecipientSuggestResult = { ok: true; suggestions: RecipientSuggestion[] } | { ok: false; reason: string };
