/** What pages may ask of the move of cloud-linked mailboxes onto this device. */
import type { BrokeredMigrationListResult, BrokeredMigrationRunResult } from '../../../bridge/accounts.ts';
import { IPC } from '../../../bridge/channels.ts';
import { type AccountId, isPlatformShapedAccountId } from '../../engine/accounts.ts';
import { failureText } from '../../shared/failureText.ts';
import type { Channels } from '../channels/channels.ts';

/**
 * What the channels need from whoever carries out the moves. A run reports no ok of its own, since
 * the run channel derives it from the outcome, whereas a decline states it directly.
 */
export interface BrokeredMigrationIpcPort {
  list(): Promise<BrokeredMigrationListResult>;
  run(platformId: AccountId): Promise<Omit<BrokeredMigrationRunResult, 'ok'>>;
  decline(platformId: AccountId): Promise<{ ok: boolean; detail?: string }>;
}

const refused = (detail: string): BrokeredMigrationRunResult => ({ ok: false, outcome: 'refused', detail });

export function registerMigrationChannels(channels: Channels, controller?: BrokeredMigrationIpcPort): void {
  // Puts the same checks before run and decline. The id is judged first, so a malformed one gives
  // 'bad_platform_id' even when there is no controller.
  const handle = (
    channel: typeof IPC.accountsMigrationRun | typeof IPC.accountsMigrationDecline,
    answer: (controller: BrokeredMigrationIpcPort, platformId: AccountId) => Promise<BrokeredMigrationRunResult>,
  ) =>
    channels.handle(channel, async (_event, platformId): Promise<BrokeredMigrationRunResult> => {
      if (typeof platformId !== 'string' || !isPlatformShapedAccountId(platformId)) return refused('bad_platform_id');
      if (!controller) return refused('migration_not_wired');
      try {
        // The await keeps a rejection inside this try; returning the bare promise would let it
        // pass the catch and reach the page as an error.
        return await answer(controller, platformId);
      } catch (error) {
        return { ok: false, outcome: 'failed', detail: failureText(error, 'migration failed') };
      }
    });

  channels.handle(IPC.accountsMigrationList, async (): Promise<BrokeredMigrationListResult> => {
    // Shares its reason with a failed list, so only the detail tells the two apart.
    if (!controller) return { ok: false, reason: 'unavailable', detail: 'migration_not_wired' };
    try {
      return await controller.list();
    } catch (error) {
      return { ok: false, reason: 'unavailable', detail: failureText(error, 'migration list failed') };
    }
  });
  handle(IPC.accountsMigrationRun, async (migration, platformId) => {
    const result = await migration.run(platformId);
    // A mailbox that was moved earlier counts as success, so asking twice does no harm to the
    // answer; other outcomes give ok false and keep their detail.
    return { ok: result.outcome === 'migrated' || result.outcome === 'already_migrated', ...result };
  });
  handle(IPC.accountsMigrationDecline, async (migration, platformId) => {
    // What is left besides ok is at most a detail, so the spread cannot replace the outcome set
    // before it.
    const { ok, ...why } = await migration.decline(platformId);
    return { ok, outcome: ok ? 'declined' : 'refused', ...why };
  });
}
