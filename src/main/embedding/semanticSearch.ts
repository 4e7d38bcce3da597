/**
 * The search by meaning as the user switches it. While it is off there is no vector file, and neither the model nor what runs it
 * is loaded. Read this first; `semanticSession.ts` has what happens while it is on.
 */
import { dirname, join } from 'node:path';
import { IPC } from '../../../bridge/channels.ts';
import type { SemanticSearchState } from '../../../bridge/settings.ts';
import type { StoreKeyring } from '../../data/store/storeConnection.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { failureText } from '../../shared/failureText.ts';
import { createTurns } from '../../shared/turns.ts';
import type { Channels } from '../channels/channels.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import { EMBEDDINGS_FILE } from '../secrets/encryptedMail.ts';
import type { SettingsStore } from '../settings/settingsStore.ts';
import { getMiniLmEmbedderStatus, getMiniLmLastIndexError, getMiniLmLastLoadError } from './embedderStatus.ts';
import { eraseVectorFile } from './eraseVectorFile.ts';
import {
  computeMiniLmModelSizeBytes,
  resolveBundledMiniLmLocalModelPath,
  resolveBundledMiniLmModelDir,
} from './modelFiles.ts';
import type { SemanticSession, SemanticSessionPorts } from './semanticSession.ts';
import type { SemanticLaneDeps } from './types.ts';
import { pruneAccountEmbeddingsAtPath } from './vectorFile.ts';

export interface SemanticSearchPorts extends Pick<SemanticSessionPorts, 'accountIds' | 'isAway'> {
  userData: string;
  /** What the application brought along; the model is in there. */
  resources: string;
  /** The mail store. */
  storePath: string;
  storeKey: StoreKeyring;
  engine: Pick<EngineCommandPort, 'onEvent'>;
  settings: Pick<SettingsStore, 'getAll' | 'setSemanticSearch'>;
  /** Whether the settings could be read. */
  areSettingsKnown(): boolean;
}

export type SemanticSearch = ReturnType<typeof createSemanticSearch>;

/** The window's first pictures come before. */
const START_AFTER_MS = 1500;
const NOTHING_INDEXED = { active: false, indexed: 0, attempted: 0 };

export function createSemanticSearch(ports: SemanticSearchPorts) {
  const { userData, resources, storePath, storeKey, engine, settings, areSettingsKnown, accountIds, isAway } = ports;
  const vectorPath = join(dirname(storePath), EMBEDDINGS_FILE);
  const model = {
    cacheDir: join(userData, 'minilm-cache'),
    localModelPath: resolveBundledMiniLmLocalModelPath(resources),
    allowRemoteModels: false as const,
  };
  const turns = createTurns();
  /** Nobody opens the vector file while another is erasing it. */
  const inTurn = <Value>(work: () => Promise<Value>) => turns('vector file', work);
  const isOn = () => settings.getAll().semanticSearch;

  let session: SemanticSession | undefined;
  /** The mail store is not there to be read, or not yet. */
  let isHeld = true;
  /** Why it could not be turned off when that was last tried. */
  let eraseFailure: string | undefined;
  let modelSizeBytes: number | undefined;
  let startTimer: NodeJS.Timeout | undefined;
  let unfollow = () => {};
  let isQuitting = false;

  async function begin(loadAfterMs?: number): Promise<void> {
    eraseFailure = undefined;
    // A start with the search turned off does without all that it needs.
    const { beginSemanticSession } = await import('./semanticSession.ts');
    if (isHeld) return;
    session = beginSemanticSession({ storePath, vectorPath, storeKey, model, accountIds, isAway }, loadAfterMs);
  }

  async function end(): Promise<void> {
    const ended = session;
    session = undefined;
    await ended?.end();
  }

  /** Does what the setting says. */
  async function takeUp(): Promise<void> {
    clearTimeout(startTimer);
    isHeld = isQuitting;
    await end();
    if (isHeld) return;
    if (isOn()) return begin();
    // Settings that were lost say "off" too, and vectors must not outlive that. Those that can't be read may say "on" again.
    if (areSettingsKnown()) await eraseVectorFile(vectorPath);
  }

  const takeUpInTurn = () =>
    inTurn(takeUp).catch((error: unknown) => {
      console.warn('[tavren-mail][embeddings] vectors of a search that is off could not be erased', error);
    });

  function status(): SemanticSearchState {
    const { active, indexed, attempted } = session?.progress() ?? NOTHING_INDEXED;
    const lastError =
      getMiniLmLastLoadError() ?? eraseFailure ?? session?.failure() ?? (session && getMiniLmLastIndexError());
    modelSizeBytes ??= computeMiniLmModelSizeBytes(resolveBundledMiniLmModelDir(resources));
    // It may have been loaded for an earlier session.
    const { model: lastLoad } = getMiniLmEmbedderStatus();
    const modelStatus = lastLoad === 'ready' && !session?.liveEmbedder() ? 'unloaded' : lastLoad;
    return {
      enabled: isOn(),
      modelStatus,
      ...(lastError !== undefined && { lastError }),
      ...(modelSizeBytes !== undefined && { modelSizeBytes }),
      indexing: { active, indexed, attempted },
    };
  }

  const enable = () =>
    inTurn(async () => {
      settings.setSemanticSearch(true);
      if (!isHeld && !session) await begin(0);
      return status();
    });

  /** Rejects, and it stays on, when what it knows of the mail could not be erased. */
  const disable = () =>
    inTurn(async () => {
      await end();
      try {
        await eraseVectorFile(vectorPath);
      } catch (error) {
        eraseFailure = failureText(error, 'no reason was given');
        throw new Error(`what it has noted of your mail could not be erased (${eraseFailure})`, { cause: error });
      }
      settings.setSemanticSearch(false);
      return status();
    });

  return {
    vectorPath,
    status,
    /** A change of the setting, from wherever it comes. */
    choose: (isWanted: boolean) => (isWanted ? enable() : disable()),

    registerChannels(channels: Channels): void {
      channels.handle(IPC.semanticSearchStatus, status);
      channels.handle(IPC.semanticSearchEnable, enable);
      channels.handle(IPC.semanticSearchDisable, disable);
    },

    startSoon(): void {
      startTimer = setTimeout(() => void takeUpInTurn(), START_AFTER_MS);
    },

    /** New mail is indexed soon after it has come. Most of it does between two synchronisations, which may lie far apart. */
    followSynchronisations(): void {
      unfollow = engine.onEvent((event) => {
        if (event.event === 'sync_status' && event.state.state === 'idle') session?.onSyncSettled(event.account_id);
        if (event.event === 'delta' && event.arrived?.length !== 0) session?.onNewMail(event.account_id);
      });
    },

    /** What a search by meaning needs, at this moment. */
    lane(): SemanticLaneDeps {
      const current = session;
      return {
        embedder: current?.liveEmbedder(),
        embeddingStore: current?.liveEmbeddingStore(),
        isTurnedOn: () => current?.isOver() === false,
      };
    },

    /** For an account that was removed. Answers how many vectors were erased. */
    pruneAccountEmbeddings: (accountId: AccountId): Promise<number> =>
      inTurn(async () => {
        const store = session?.liveEmbeddingStore();
        return store ? store.pruneAccount(accountId) : pruneAccountEmbeddingsAtPath(vectorPath, accountId, storeKey);
      }),

    /** Lets go of the mail store and of the vector file, until `reopen`. */
    close: (): Promise<void> =>
      inTurn(async () => {
        clearTimeout(startTimer);
        isHeld = true;
        await end();
      }),
    /** There may be another mail store now. */
    reopen: takeUpInTurn,

    async stop(): Promise<void> {
      isQuitting = isHeld = true;
      clearTimeout(startTimer);
      unfollow();
      await end();
    },
  };
}
