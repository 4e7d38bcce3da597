/** Reads the mail of this computer as its own reader does, and says why there is none. */
import { isNonEmptyText } from '../../../../bridge/values.ts';
import { clampPage, DEFAULT_SEARCH_LIMIT } from '../../../data/readerPort.ts';
import { failureText } from '../../../shared/failureText.ts';
import type { DiagHandler } from '../diagContext.ts';
import { json, sendError } from '../router.ts';
import { WHILE_ERASING } from './engineAnswer.ts';
import { bodyFields, leadingInteger } from './requestBody.ts';

export const DEFAULT_THREADS_LIMIT = 50;

const SOURCE_NOTE =
  'Only the reader of the local engine store has answered. The window reads mailboxes in the cloud through platformGetThreadMessages, which also has their attachments. Empty attachments here may only mean that the engine has not filled attach_json yet.';

/**
 * Tested against the text of the error, so new wording in the reader would turn a 409 into a 502.
 */
const NO_LIVE_SOURCE = /mock mode|no live source/;

type Response = Parameters<typeof json>[0];

/**
 * Separates a reader that has no live source, a 409, from one that failed at its work, a 502.
 */
function readFailure(response: Response, error: unknown): Promise<void> {
  const message = failureText(error, 'the mail could not be read');
  return NO_LIVE_SOURCE.test(message)
    ? sendError(response, 409, 'not_live', message)
    : sendError(response, 502, 'reader_error', message);
}

export const registerReader: DiagHandler = (router, context) => {
  const { reader, env } = context;
  // A function, because the error can change with each attempt to open; a value taken at
  // registration would go stale.
  const openError = () => reader.openError?.message ?? null;

  router.add('GET', '/reader/state', async (_request, response) => {
    const { sourceMode, isLive } = reader;
    // Counts are an extra: if they can't be had, the state is still told, with null in their
    // place.
    const folderCounts = isLive ? await context.folderCounts().catch(() => null) : null;
    return json(response, 200, { sourceMode, isLive, openError: openError(), dbPath: env.dbPath, folderCounts });
  });

  router.add('POST', '/reader/ensure-live', (_request, response, { body }) => {
    const { accountId, dbPath: asked, folder } = bodyFields(body);
    if (!isNonEmptyText(accountId)) {
      return sendError(response, 400, 'bad_request', "field 'accountId' must be a non-empty string");
    }
    if (context.isErasing()) return sendError(response, 409, 'erase_in_progress', WHILE_ERASING);
    // Must be read before `ensureLive`, which can change it.
    const wasLive = reader.isLive;
    // Another store would take the place of the user's mail in the open window.
    const isForeign = isNonEmptyText(asked) && asked !== env.dbPath;
    // A foreign path opens nothing, so the state stays as it was. Otherwise the program's own path
    // is passed, never the caller's text. A folder that isn't a string counts as none.
    const nowLive = isForeign
      ? wasLive
      : reader.ensureLive(env.dbPath, accountId, typeof folder === 'string' ? folder : null);
    // The refusal of a foreign path comes first, even if the reader is live. After a success there
    // is null, and only a failed opening reports the reader's own error. `ok` is true in each
    // case, so callers must look at `nowLive`.
    const error = isForeign ? 'only the store of this program is opened here' : nowLive ? null : openError();
    return json(response, 200, { ok: true, wasLive, nowLive, sourceMode: reader.sourceMode, openError: error });
  });

  router.add('GET', '/reader/initial-page', async (_request, response) => {
    try {
      // The await is needed inside the try: a bare promise would carry its rejection past the
      // catch.
      return await json(response, 200, { ok: true, page: await reader.getInitialPage() });
    } catch (error) {
      return sendError(response, 502, 'reader_error', failureText(error, 'the mail could not be read'));
    }
  });

  router.add('GET', '/reader/threads', async (_request, response, { query }) => {
    const accountId = query.get('accountId');
    if (!accountId) return sendError(response, 400, 'bad_request', "query param 'accountId' is required");
    const folder = query.get('folder');
    // A missing limit gives 50. One that is there goes through `clampPage`, as a number or, for
    // text without leading digits, as NaN; "20abc" counts as 20.
    const limit = query.has('limit') ? clampPage(leadingInteger(query.get('limit')) ?? NaN) : DEFAULT_THREADS_LIMIT;
    // Text without a number gives 0, and a negative one is raised to it: -5 becomes 0.
    const offset = Math.max(0, leadingInteger(query.get('offset')) ?? 0);
    try {
      const headers = await reader.listThreads({ accountId, folder, limit, offset });
      // `limit` and `offset` are told as they were used, which can differ from what was asked, so
      // a caller should page by these.
      return await json(response, 200, { ok: true, accountId, folder, limit, offset, headers });
    } catch (error) {
      return readFailure(response, error);
    }
  });

  router.add('GET', '/reader/thread/:id', async (_request, response, { params }) => {
    // Already decoded by the router, which splits the path first: an id with a slash must come as
    // %2F to remain one part.
    const threadId = params['id'];
    if (!threadId) return sendError(response, 400, 'bad_request', 'thread id is required');
    try {
      const messages = await reader.getThreadMessages(threadId);
      // Names the store that answered, so that empty attachments aren't mistaken for a message
      // without any.
      const source = { source: 'engine-reader', sourceNote: SOURCE_NOTE };
      return await json(response, 200, { ok: true, threadId, ...source, messages });
    } catch (error) {
      return readFailure(response, error);
    }
  });

  router.add('GET', '/reader/search', async (_request, response, { query }) => {
    const [accountId, wanted] = [query.get('accountId'), query.get('q')];
    if (!accountId) return sendError(response, 400, 'bad_request', "query param 'accountId' is required");
    if (!wanted) return sendError(response, 400, 'bad_request', "query param 'q' is required");
    // The same rule as for the threads, with the reader port's own default when no limit is given.
    const limit = query.has('limit') ? clampPage(leadingInteger(query.get('limit')) ?? NaN) : DEFAULT_SEARCH_LIMIT;
    try {
      const headers = await reader.search({ accountId, query: wanted, limit });
      return await json(response, 200, { ok: true, accountId, query: wanted, limit, headers });
    } catch (error) {
      return readFailure(response, error);
    }
  });
};
