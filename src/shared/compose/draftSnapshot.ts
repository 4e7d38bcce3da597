/**
 * A letter that is being written, as it is kept on the disk against a crash and handed from one window to another. Files
 * are named by their digest, so that each new version carries only words.
 */
import * as z from 'zod';
import type { AccountId } from '../../engine/accounts.ts';
import { isEngineDraftId } from '../sending/draftIds.ts';
import { isSha256 } from './stagedFiles.ts';

/** In a draft's text a picture stands as `cid:`; this tells which one is meant. */
export interface DraftInlinePart {
  /** Without angle brackets. */
  cid: string;
  mime: string;
  sizeBytes: number;
  sha256: string;
  filename?: string;
}

export interface DraftFile {
  /** Unique within the draft. */
  id: string;
  name: string;
  mime: string;
  sizeBytes: number;
  sha256: string;
}

export interface ComposerDraftSnapshot {
  draftId: string;
  /** The mailbox that it leaves from. */
  accountId: AccountId;
  to: string[];
  cc: string[];
  bcc: string[];
  subject: string;
  bodyHtml: string;
  /** Absent for a letter with formatting. */
  bodyFormat?: 'plain';
  /** Empty: whoever opens it keeps the sender of its own. */
  fromAddress: string;
  attachments: DraftFile[];
  inlineParts: DraftInlinePart[];
  /** The letter that this one answers, and those before it, the oldest first. */
  inReplyTo?: string;
  references?: string[];
  /** Epoch milliseconds. */
  savedAt: number;
  /** When its mailbox last took a version; zero for never. */
  serverSavedAt: number;
  /** Names the version, the same one until a word or a file of it changes. Zero where nobody knows of an earlier one. */
  revision: number;
  /** The window that wrote this version. */
  writerId: string;
  /** Who was signed in to Tavren, for a mailbox there. Added by the main process. */
  owner?: string | undefined;
}

/** What a mailbox has too is kept for so long. */
export const COMPOSER_JOURNAL_MAX_AGE_MS = 30 * 24 * 60 * 60 * 1000;

/** Far above any letter that can be edited; what is longer is no letter. */
const MAX_CHARS = 16 * 1024 * 1024;
const MAX_ENTRIES = 10_000;

const texts = z.array(z.string()).max(MAX_ENTRIES);
/** Empty for a file whose bytes could not be had: it stands in the draft until its writer takes it out. */
const digest = z.string().refine((text) => text === '' || isSha256(text));
const draftFile = z.object({
  id: z.string(),
  name: z.string(),
  mime: z.string(),
  sizeBytes: z.number(),
  sha256: digest,
});
const inlinePart = z.object({
  cid: z.string(),
  mime: z.string(),
  sizeBytes: z.number(),
  sha256: digest,
  filename: z.string().optional(),
});
const snapshot: z.ZodType<ComposerDraftSnapshot> = z.object({
  draftId: z.string().refine(isEngineDraftId),
  accountId: z.string().trim().min(1),
  to: texts,
  cc: texts,
  bcc: texts,
  subject: z.string(),
  bodyHtml: z.string(),
  bodyFormat: z.literal('plain').optional(),
  fromAddress: z.string(),
  attachments: z.array(draftFile).max(MAX_ENTRIES),
  inlineParts: z.array(inlinePart).max(MAX_ENTRIES),
  inReplyTo: z.string().optional(),
  references: texts.optional(),
  savedAt: z.number(),
  serverSavedAt: z.number(),
  revision: z.number(),
  writerId: z.string().min(1),
  owner: z.string().optional(),
});

function countChars(value: unknown): number {
  if (typeof value === 'string') return value.length;
  if (typeof value !== 'object' || value === null) return 0;
  return Object.values(value).reduce((sum: number, member) => sum + countChars(member), 0);
}

/** Refuses the whole for one row that is not as it should be: half a letter would look like a whole one. */
export function parseComposerSnapshot(value: unknown): ComposerDraftSnapshot | null {
  const { data } = snapshot.safeParse(value);
  return data && countChars(data) <= MAX_CHARS ? data : null;
}

/** Every file that the letter needs. */
export const filesOfDraft = ({ attachments, inlineParts }: ComposerDraftSnapshot): string[] =>
  [...attachments, ...inlineParts].map(({ sha256 }) => sha256).filter(Boolean);
