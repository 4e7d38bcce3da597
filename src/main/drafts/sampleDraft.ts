/** A letter in the making, and a place to keep it, for tests. */
import { createCipheriv, createDecipheriv } from 'node:crypto';
import type { ComposerDraftSnapshot } from '../../shared/compose/draftSnapshot.ts';
import type { Seal } from '../secrets/storeKey.ts';

/**
 * With serverSavedAt at 0 the letter counts as being nowhere but here, so keptDrafts offers it
 * however old it is. The given fields come last and win over the defaults.
 */
export const draftOf = (draftId: string, fields: Partial<ComposerDraftSnapshot> = {}): ComposerDraftSnapshot => ({
  draftId,
  accountId: 'acc:a',
  to: ['Jürgen <juergen@x.example>'],
  cc: [],
  bcc: [],
  subject: 'Harbour dues',
  bodyHtml: '<p>Dear Jürgen</p>',
  fromAddress: 'ada@x.example',
  attachments: [],
  inlineParts: [],
  savedAt: Date.now(),
  serverSavedAt: 0,
  revision: 1,
  writerId: 'window-1',
  ...fields,
});

/**
 * The name serves as the id, so two files of one letter need different names. Size and digest are
 * not worked out from any content.
 */
export const fileOf = (sha256: string, name = 'a.txt') => ({
  id: name,
  name,
  mime: 'text/plain',
  sizeBytes: 1,
  sha256,
});

/** Tells a changed byte, as the real one does. */
export const testSeal: Seal = {
  seal(bytes) {
    // Key and nonce are fixed, so the same bytes seal to the same result in each run.
    const cipher = createCipheriv('aes-256-gcm', Buffer.alloc(32, 1), Buffer.alloc(12, 2));
    const sealed = Buffer.concat([cipher.update(bytes), cipher.final()]);
    // The tag of 16 bytes goes first, so that open can split the two without a stored length.
    return Buffer.concat([cipher.getAuthTag(), sealed]);
  },
  open(sealed) {
    const decipher = createDecipheriv('aes-256-gcm', Buffer.alloc(32, 1), Buffer.alloc(12, 2));
    decipher.setAuthTag(sealed.subarray(0, 16));
    // final throws when the tag does not match, which is how a changed byte is noticed.
    return Buffer.concat([decipher.update(sealed.subarray(16)), decipher.final()]);
  },
};
