/** What a message's sender offers for fetching. Only the main process asks for it. */

export type FetchRemoteImageResult = { ok: true; dataUri: string } | { ok: false; reason: string };

export type UnsubscribeOneClickResult = { ok: true; status: number } | { ok: false; reason: string };
