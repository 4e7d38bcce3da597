/**
 * One time that the search by meaning is on, until it is turned off, the mail store is replaced or the program ends: the vector
 * file is open, the model is loaded, and mail gets its vectors.
 */
import { existsSync } from 'node:fs';
import { DatabaseNotInitialisedError } from '../../data/store/storeConnection.ts';
import type { StoreKeyring } from '../../data/store/storeConnection.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { failureText } from '../../shared/failureText.ts';
import { SqliteEmbeddingStore } from './embeddingStore.ts';
import { type EmbedderOptions, scheduleMiniLmWarmup, stopMiniLmEmbedder } from './miniLmEmbedder.ts';
import { beginSemanticIndexing, type SemanticIndexing } from './semanticIndexing.ts';
import type { Embedder } from './types.ts';

export interface SemanticSessionPorts {
  storePath: string;
  vectorPath: string;
  storeKey: StoreKeyring;
  model: EmbedderOptions;
  accountIds(): Promise<AccountId[]>;
  /** Whether nobody works in the application. */
  isAway(): boolean;
}

export type SemanticSession = ReturnType<typeof beginSemanticSession>;

const reasonOf = (error: unknown) => failureText(error, 'no reason was given');

/** `loadAfterMs` is the usual pause before the model is loaded, unless somebody waits for it. */
export function beginSemanticSession(ports: SemanticSessionPorts, loadAfterMs?: number) {
  const { storePath, vectorPath, storeKey, model, accountIds, isAway } = ports;
  let isOver = false;
  let store: SqliteEmbeddingStore | undefined;
  let embedder: Embedder | undefined;
  let indexing: SemanticIndexing | undefined;
  let failure: string | undefined;
  let warmup: ReturnType<typeof scheduleMiniLmWarmup> | undefined;
  let isComingUp = false;

  /** Before there is any mail there is nothing to open, which is no failure. */
  function openStore(): void {
    if (store || !existsSync(storePath)) return;
    try {
      store = new SqliteEmbeddingStore(storePath, vectorPath, storeKey);
      failure = undefined;
    } catch (error) {
      if (error instanceof DatabaseNotInitialisedError) return;
      const reason = reasonOf(error);
      if (reason !== failure) {
        console.warn('[tavren-mail] embedding store unavailable — MiniLM lane disabled:', reason);
      }
      failure = reason;
    }
  }

  async function eraseOfRemovedAccounts(): Promise<void> {
    try {
      const erased = (await store?.pruneAccountsAbsentFromMail()) ?? 0;
      if (erased > 0) console.log(`[tavren-mail] embedding store: erased ${erased} vectors of removed accounts`);
    } catch (error) {
      if (!isOver) console.warn('[tavren-mail] embedding store: removed-account reconcile failed —', reasonOf(error));
    }
  }

  async function comeUp(): Promise<void> {
    openStore();
    if (failure !== undefined) return;
    await eraseOfRemovedAccounts();
    if (isOver) return;
    warmup = scheduleMiniLmWarmup(model, loadAfterMs);
    const loaded = await warmup.promise;
    if (isOver || loaded === undefined || loaded === 'cancelled') return;
    if (!embedder) console.log(`[tavren-mail] MiniLM embedder ready (${loaded.modelVersion})`);
    embedder = loaded;
    // The first mail may have come meanwhile.
    openStore();
    if (store) indexing = beginSemanticIndexing({ store, embedder, accountIds, isAway });
  }

  function tryToComeUp(): void {
    if (isComingUp) return;
    isComingUp = true;
    comeUp()
      .catch((error: unknown) =>
        console.warn('[tavren-mail] MiniLM embedder load failed — TF-IDF only:', reasonOf(error)),
      )
      .finally(() => (isComingUp = false));
  }

  tryToComeUp();
  return {
    liveEmbeddingStore: () => store,
    liveEmbedder: () => embedder,
    /** Why the vector file can't be used. */
    failure: () => failure,
    progress: () => indexing?.progress(),
    isOver: () => isOver,
    onNewMail: (accountId: AccountId) => indexing?.onNewMail(accountId),
    onSyncSettled(accountId: AccountId): void {
      if (indexing) indexing.onSyncSettled(accountId);
      // There may be mail for the first time, or whoever held the file has let it go.
      else if (!isOver) tryToComeUp();
    },
    /** Whatever comes late after the call is dropped. Settles when the vector file is closed. */
    async end(): Promise<void> {
      isOver = true;
      warmup?.cancel();
      const ended = indexing?.end();
      stopMiniLmEmbedder();
      await ended;
      store?.close();
    },
  };
}
