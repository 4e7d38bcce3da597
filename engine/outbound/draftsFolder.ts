/** The server's Drafts folder: puts versions of drafts there, finds them again and takes them away. */
import type { ImapFlow } from 'imapflow';
import { isDeleted } from '../server/fetchedMessages.ts';
import { isGoogle, openMailbox } from '../server/imapClient.ts';
import {
  ask,
  deleteMessages,
  latestMessages,
  moveMessages,
  readFlags,
  search,
  toSequenceSet,
} from '../server/mailboxCommands.ts';
import type { ServerCopy } from '../store/types.ts';
import type { AccountSession } from '../types.ts';
import { sha256Hex } from '../system/digest.ts';

export interface DraftCopy extends ServerCopy {
  /** Another device or program wrote it. The user may miss those words, so they go to the Trash. */
  isForeign?: boolean;
}

export interface DraftVersion {
  draftId: string;
  sha256: string;
  /** Copies of which it is known which version they are. */
  known: ServerCopy[];
}

/** Such an id can stand in a header and be searched for on the server. */
export const DRAFT_ID = /^[A-Za-z0-9._+:-]{1,128}$/;

/** What is larger would hold up everything else on its way to the server. */
export const LONG_BYTES = 256 * 1024;

/** What every message that the composer writes for this draft has in its Message-ID. */
export const draftStamp = (draftId: string): string => `tavren-draft-id.${draftId}@`;

/** How Message-IDs of a draft begin: those of the composer, and those of answers to invitations. */
export const stampsOf = (draftId: string) => [`<${draftStamp(draftId)}`, `<${draftId}@tavren-`] as const;

/** The whole Message-ID of a draft that an agent composed. */
export const headerOfAgentDraft = (draftId: string): string => `<${draftId}@tavren-draft>`;

export const draftIdOf = (messageId: string): string | undefined => {
  const [, stamped, answer] = /^<(?:tavren-draft-id\.([^@]+)@|([^@]+)@tavren-)/.exec(messageId) ?? [];
  return [stamped, answer].find((id) => id !== undefined && DRAFT_ID.test(id));
};

export const generationOf = (client: ImapFlow): string => String(openMailbox(client).uidValidity);

/** Not every server can search. */
const hasMessage = async (client: ImapFlow, uid: number) => (await readFlags(client, [uid])).has(uid);

/** `onBegin` runs before the server gets the first byte, and hears whether the version before was taken away there. */
export async function putDraft(
  session: AccountSession,
  source: Buffer,
  version: DraftVersion,
  before: ServerCopy | undefined,
  onBegin: (isTaken: boolean) => void,
): Promise<ServerCopy> {
  const path = await session.pathOfRole('drafts');
  const put = async (client: ImapFlow) => {
    const isKnown = before && before.uid > 0 && before.path === path && before.uidValidity === generationOf(client);
    onBegin(isKnown === true && !(await hasMessage(client, before.uid).catch(() => true)));
    const answer = await ask(client, () => client.append(path, source, ['\\Draft', '\\Seen']));
    // Without UIDPLUS the library guesses, and may name what another program has put there in the same moment.
    const isTold = client.capabilities.has('UIDPLUS');
    const uid = isTold ? answer.uid : await findVersion(client, version, true).catch(() => undefined);
    return { path, uidValidity: generationOf(client), uid: uid ?? 0 };
  };
  return session.withImap(put, path, source.length > LONG_BYTES);
}

export async function findDraft(session: AccountSession, version: DraftVersion): Promise<ServerCopy | undefined> {
  const path = await session.pathOfRole('drafts');
  return session.withImap(async (client) => {
    const uid = await findVersion(client, version, false);
    return uid === undefined ? undefined : { path, uidValidity: generationOf(client), uid };
  }, path);
}

/**
 * Nothing unless the folder has the latest version from here, and none that others have written under the draft's name. In a
 * renumbered folder that version is known by its text, and the answer is its new places.
 */
export async function findAsLeft(
  session: AccountSession,
  { draftId, sha256, known }: DraftVersion,
  isArriving: () => boolean,
): Promise<ServerCopy[] | undefined> {
  const path = await session.pathOfRole('drafts');
  return session.withImap(async (client) => {
    const uidValidity = generationOf(client);
    const uids = known.map((copy) => (copy.path === path && copy.uidValidity === uidValidity ? copy.uid : 0));
    const isRenumbered = uids.at(-1) === 0;
    const isThere = !isRenumbered && (await hasMessage(client, uids.at(-1)!));
    // Also where the same text has come back: what was sent or deleted is put there again from here.
    if (!isThere && !isRenumbered) return undefined;
    const stamps = stampsOf(draftId);
    const latest = (await latestMessages(client))
      .filter((row) => !isDeleted(row) && stamps.some((stamp) => row.envelope?.messageId?.startsWith(stamp)))
      .map(({ uid }) => uid);
    const named = isThere || latest.length > 0 ? latest : await searchStamped(client, draftId);
    const others = named.filter((uid) => !uids.includes(uid));
    // A version that is still arriving would pass for somebody else's.
    if (others.length === 0 || isArriving()) return isThere ? [] : undefined;
    for (const uid of others) if ((await digestOf(client, uid)) !== sha256) return undefined;
    return others.map((uid) => ({ path, uidValidity, uid }));
  }, path);
}

const searchStamped = (client: ImapFlow, draftId: string) =>
  search(client, { or: stampsOf(draftId).map((text) => ({ header: { 'message-id': text } })) });

async function digestOf(client: ImapFlow, uid: number): Promise<string | undefined> {
  const row = await client.fetchOne(`${uid}`, { source: true }, { uid: true });
  return row && row.source ? sha256Hex(row.source) : undefined;
}

async function findVersion(client: ImapFlow, { draftId, sha256, known }: DraftVersion, isThere: boolean) {
  const stamped = await searchStamped(client, draftId);
  const uidValidity = generationOf(client);
  const unknown = stamped.filter((uid) => known.every((copy) => copy.uid !== uid || copy.uidValidity !== uidValidity));
  if (isThere && unknown.length === 1) return unknown[0];
  // Another device may have put its own version there.
  for (const uid of unknown.toReversed()) if ((await digestOf(client, uid)) === sha256) return uid;
  return undefined;
}

export async function removeDrafts(session: AccountSession, copies: DraftCopy[]): Promise<void> {
  const path = await session.pathOfRole('drafts');
  // There a draft that is deleted goes to the Trash, and stands in its conversation for as long as it lies in it.
  const isAtGoogle = await session.withImap(async (client) => isGoogle(client));
  const trash = isAtGoogle || copies.some(({ isForeign }) => isForeign) ? await session.pathOfRole('trash') : '';
  const binned = await session.withImap(async (client) => {
    const uidValidity = generationOf(client);
    const here = copies.filter((copy) => copy.path === path && copy.uidValidity === uidValidity && copy.uid > 0);
    const [own, foreign] = [false, true].map((is) =>
      here.filter((copy) => !!copy.isForeign === is).map(({ uid }) => uid),
    );
    const bin = async (uids: number[]) => {
      const left = uids.length > 0 ? await search(client, { uid: toSequenceSet(uids) }) : [];
      return left.length > 0 ? moveMessages(client, left, trash) : undefined;
    };
    await bin(foreign!);
    if (isAtGoogle) return bin(own!);
    // Also those that an earlier try has marked as deleted, and no more.
    if (own!.length > 0) await deleteMessages(client, own!);
    return undefined;
  }, path);
  const uids = [...(binned?.uidMap.values() ?? [])];
  if (uids.length === 0) return;
  await session.withImap(async (client) => {
    if (generationOf(client) === binned?.uidValidity) await deleteMessages(client, uids);
  }, trash);
}
