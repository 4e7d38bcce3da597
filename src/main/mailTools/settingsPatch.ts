/** What an agent may set for a mailbox. Each setting that it names is done as it stands there, or nothing is done at all. */
import * as z from 'zod';
import type { AutonomyLevel, OutOfOffice, SettingsPatch } from '../../engine/commands.ts';
import type { ToolArguments } from '../auth/toolRequest.ts';

/**
 * "as const" keeps the exact words, which z.enum needs for its type, while "satisfies" makes the
 * compiler reject a word that is no AutonomyLevel.
 */
export const PERSISTABLE_AUTONOMY = ['observe', 'propose', 'confirm', 'auto'] as const satisfies AutonomyLevel[];

const text = z.string().optional();
/**
 * Strict, so a misspelt key fails the whole setting instead of being dropped unseen. Without
 * external_audience the value becomes "none", so nobody outside is answered unless that is asked
 * for.
 */
const OUT_OF_OFFICE = z.strictObject({
  enabled: z.boolean(),
  start: text,
  end: text,
  internal_html: text,
  external_html: text,
  external_audience: z.enum(['none', 'contacts', 'all']).default('none'),
  subject: text,
});

/**
 * Each key is both the argument's name and the key in the patch, and "wanted" ends the sentence "…
 * must be …". The slice(1) leaves out "enabled" because it is declared first in the shape, so it
 * must stay there.
 */
const SETTINGS = {
  signature_html: { schema: z.string(), wanted: 'a text' },
  autonomy_level: { schema: z.enum(PERSISTABLE_AUTONOMY), wanted: `one of ${PERSISTABLE_AUTONOMY.join(', ')}` },
  rules_scope_granted: { schema: z.boolean(), wanted: 'true or false' },
  out_of_office: {
    schema: OUT_OF_OFFICE,
    wanted: `an object with "enabled" and, where wanted, ${Object.keys(OUT_OF_OFFICE.shape).slice(1).join(', ')}`,
  },
};

export type ReadSettingsPatch = { ok: true; patch: SettingsPatch } | { ok: false; error: string };

export function readSettingsPatch(args: ToolArguments): ReadSettingsPatch {
  // Refused even when valid settings stand beside it, since a partial success would let the agent
  // believe that this one was saved too.
  if ('auto_archive' in args) {
    return {
      ok: false,
      error: 'auto_archive is not supported yet — nothing in Tavren Mail acts on it, so it was not saved',
    };
  }
  const patch: Record<string, unknown> = {};
  for (const [name, { schema, wanted }] of Object.entries(SETTINGS)) {
    // Tests for presence, not for truth, so false and an empty text count as values to set.
    if (!(name in args)) continue;
    const read = schema.safeParse(args[name]);
    if (!read.success) return { ok: false, error: `${name} must be ${wanted} — nothing was saved` };
    // The parsed value is taken, not the argument, because only it carries the default for
    // external_audience. The patch is handed out after the loop, so a later bad setting discards
    // the earlier good ones.
    patch[name] = read.data;
  }
  if (Object.keys(patch).length > 0) return { ok: true, patch };
  return { ok: false, error: `name at least one of ${Object.keys(SETTINGS).join(', ')} — nothing was saved` };
}

/** What is kept for a mailbox whose provider has no reply. */
export const NO_REPLY: OutOfOffice = { enabled: false, external_audience: 'none' };
