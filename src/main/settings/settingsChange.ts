/** Stores a change of the settings, and brings in line at once what runs by them: no setting waits for a restart. */
import type { SettingsSetResult } from '../../../bridge/settings.ts';
import { table } from '../channels/schemas.ts';
import { reconcileAgentAccessAfterWrite, type AgentAccessStatus } from './agentAccessOutcome.ts';
import type { SettingsStore } from './settingsStore.ts';
import { parseSyncFrequencySecs } from './syncFrequency.ts';

/** Each reads the stored value itself. A service that has yet to start does so then, and is absent here. */
export interface SettingsFollowers {
  /** Stores the choice itself: what the search knows of the mail is erased before "off" stands anywhere. */
  switchSemanticSearch?(isOn: boolean): Promise<unknown>;
  /** Lists the mailboxes that are linked in the cloud, or takes them away. */
  reapplyPlatformImport?(): void;
  pushSyncFrequency(seconds: number): void;
  armBrokeredTokenBridge?(): void;
  broadcastAccountRoutesChanged(): void;
  agentAccess?(): Promise<AgentAccessStatus> | null;
}

export function createSettingsChange(settings: SettingsStore, followers: SettingsFollowers) {
  return async (patch: unknown): Promise<SettingsSetResult> => {
    const { switchSemanticSearch } = followers;
    const fields = table.parse(patch);
    const changes = (field: keyof SettingsSetResult) => field in fields;
    const { semanticSearch, ...others } = fields;
    const stored = settings.setPartial(switchSemanticSearch ? others : fields);

    if (changes('ingestionAutoPopulate')) followers.reapplyPlatformImport?.();
    if (changes('syncFrequencySec')) {
      const seconds = parseSyncFrequencySecs(stored.syncFrequencySec);
      if (seconds === undefined) throw new Error('sync frequency read-back unavailable');
      followers.pushSyncFrequency(seconds);
    }
    if (changes('engineOAuthRail')) {
      followers.armBrokeredTokenBridge?.();
      followers.reapplyPlatformImport?.();
      followers.broadcastAccountRoutesChanged();
    }
    if (changes('semanticSearch')) await switchSemanticSearch?.(semanticSearch === true);
    if (!changes('agentAccess')) return settings.getAll();

    const agentAccessRuntime = await reconcileAgentAccessAfterWrite(followers.agentAccess?.() ?? null);
    if (agentAccessRuntime.state === 'failed') {
      console.warn(`[tavren-mail][agent-access] sync failed: ${agentAccessRuntime.error}`);
    }
    // Others may have changed something meanwhile, and the page shows the latest answer.
    return { ...settings.getAll(), agentAccessRuntime };
  };
}
