/** Whether the program lives, and who is signed in. One part that can't be read takes nothing from the rest. */
import { getMiniLmEmbedderStatus } from '../../embedding/embedderStatus.ts';
import type { DiagAuthState, DiagContext } from '../diagContext.ts';
import { json, type DiagRouterImpl } from '../router.ts';
import { boundedDetail, safeAccountCounts } from './accountsRead.ts';

/**
 * The strict comparison turns a missing flag into false, so both routes give a real boolean.
 */
export const readPlatformSessionUsable = ({ platformSessionUsable }: DiagAuthState): boolean =>
  platformSessionUsable === true;

export function registerHealth(
  router: DiagRouterImpl,
  context: DiagContext,
  statusGetter: () => object = getMiniLmEmbedderStatus,
): void {
  // Catches here so that a failing getter costs this one member: it becomes status 'unknown' with
  // a bounded detail, and the rest of the health answer still goes out.
  function semanticSearch(): object {
    try {
      return statusGetter();
    } catch (error) {
      return { status: 'unknown', error: boundedDetail(error, 'its status could not be read') };
    }
  }

  router.add('GET', '/health', async (_request, response) => {
    const { phase, pid, restarts, totalRestarts = null } = context.status();
    const { engineOAuthRail, requireLiveSource } = context.env;
    // Other work can run during this await. The engine's numbers were taken before it and the
    // sign-in state is read after it, so the two can be moments apart.
    const { counts, unavailable } = await safeAccountCounts(context);
    const auth = context.authState();
    const platformSessionUsable = readPlatformSessionUsable(auth);
    // `ok` is a constant: it says that the handler got this far, not that the engine runs. Whoever
    // wants that must look at `engine.phase`. `brokerable` repeats `platformSessionUsable`.
    await json(response, 200, {
      ok: true,
      app: { version: context.appVersion, uptimeMs: Date.now() - context.startedAtMs },
      flags: { engineOAuthRail, requireLiveSource },
      engine: { phase, pid, restarts, totalRestarts },
      reader: { sourceMode: context.reader.sourceMode, isLive: context.reader.isLive },
      semanticSearch: semanticSearch(),
      auth: { signedIn: auth.signedIn, platformSessionUsable, brokerable: platformSessionUsable },
      accounts: counts,
      accountsUnavailable: unavailable,
    });
  });

  router.add('GET', '/session', (_request, response) => {
    const auth = context.authState();
    // Without a default, a missing email would vanish from the JSON instead of showing as null.
    const { signedIn, email = null } = auth;
    return json(response, 200, { signedIn, platformSessionUsable: readPlatformSessionUsable(auth), email });
  });
}
