/**
 * Before a draft is saved, makes sure that it carries the very files that the user attached. Whoever wrote the draft names
 * each file with its digest; that claim ends here, and the message goes on as it is. Where a mark stands for a file, the
 * main process puts in the file of that digest itself, so nothing is left to check.
 */
import { createHash } from 'node:crypto';
import * as z from 'zod';
import type { ExecuteTaskCommand, Rejection } from '../../../bridge/gates.ts';
import type { StagedAttachmentClaim } from '../../engine/tasks.ts';
import { STAGED_FILE_MARKS } from '../../shared/compose/stagedFiles.ts';
import { table } from '../channels/schemas.ts';
import { createPace } from '../pace/pace.ts';
import { decodedPieces, findLeafParts } from './leafParts.ts';

export type AttachmentIntegrity =
  | { ok: true; command: ExecuteTaskCommand }
  | { ok: false; accepted: false; rejection: Rejection<'malformed_task'> };

const CLAIMS = z.array(z.object({ name: z.string(), sha256: z.string().regex(/^[0-9a-f]{64}$/) }));
/** A large file is hashed in pieces, and between them the main process answers others. */
const LONGEST_TURN_MS = 10;

const refuse = (reason: string): AttachmentIntegrity => ({
  ok: false,
  accepted: false,
  rejection: { code: 'malformed_task', message: `attachment_integrity: ${reason}` },
});

export async function assertSaveDraftAttachmentIntegrity(command: ExecuteTaskCommand): Promise<AttachmentIntegrity> {
  const task = table.parse(command?.task);
  if (task['op'] !== 'save_draft' || !('staged_attachments' in task)) return { ok: true, command };
  const { staged_attachments: claimed, ...plainTask } = task;
  if (!Array.isArray(claimed)) return refuse('staged_attachments must be a list');
  const claims = CLAIMS.safeParse(claimed).data;
  if (!claims) return refuse('staged_attachments entries must be {name, sha256 (64 lowercase hex)}');
  if (claims.length > 0) {
    const { rfc822 } = plainTask;
    if (typeof rfc822 !== 'string') return refuse('save_draft has no rfc822 to check staged attachments against');
    const marked = Array.from(rfc822.matchAll(STAGED_FILE_MARKS), ([, sha256]) => sha256!);
    const missing = await missingFiles(claims, marked, rfc822);
    if (missing.length > 0) {
      const names = missing.map((name) => JSON.stringify(name)).join(', ');
      return refuse(`the draft's bytes for ${names} are not the bytes that were attached; not saved`);
    }
  }
  return { ok: true, command: { ...command, task: plainTask as ExecuteTaskCommand['task'] } };
}

/** The same file attached twice has to be there twice. */
async function missingFiles(claims: StagedAttachmentClaim[], marked: string[], rfc822: string): Promise<string[]> {
  const unmarked = withoutThose(claims, marked);
  return unmarked.length === 0 ? [] : withoutThose(unmarked, await digestsWithin(rfc822)).map(({ name }) => name);
}

function withoutThose(claims: StagedAttachmentClaim[], digests: string[]): StagedAttachmentClaim[] {
  const left = [...digests];
  return claims.filter(({ sha256 }) => {
    const at = left.indexOf(sha256);
    if (at >= 0) left.splice(at, 1);
    return at < 0;
  });
}

async function digestsWithin(rfc822: string): Promise<string[]> {
  const digests: string[] = [];
  const pace = createPace(LONGEST_TURN_MS);
  for (const leaf of findLeafParts(rfc822)) {
    const hash = createHash('sha256');
    for (const piece of decodedPieces(leaf)) {
      hash.update(piece);
      if (pace.isSpent()) await pace.rest();
    }
    digests.push(hash.digest('hex'));
  }
  return digests;
}
