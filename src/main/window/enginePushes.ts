/** The two ways on which engine events reach windows. There is no third. */
import { type ContractPushes, IPC } from '../../../bridge/channels.ts';
import { isPlatformShapedAccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { isSaidOnce } from '../../engine/notices.ts';
import type { AppWindow, PageContents, Unsubscribe } from '../../runtime/desktop.ts';
import { isLongAnswer, mayLeaveMainProcess, wireEnginePublisherWithReload } from '../engine/publisher.ts';
import type { EngineEventSource } from '../engine/publisher.ts';
import { createLatestReports } from './latestReports.ts';
import { type PlatformRowGate, shouldForwardEngineEventToRenderer } from './platformRows.ts';
import { createSyncReports } from './syncReports.ts';

export interface EnginePushPorts {
  engine: EngineEventSource;
  mainWindow(): AppWindow | null;
  /** For mailboxes of the cloud; absent without one. */
  platformRowGate?(): PlatformRowGate;
  /** Hears all that windows are told of, also while there is none. */
  observe?(event: EngineEvent): void;
}

/** The engine knows nothing of what the cloud does for its mailboxes, so the main process alone tells of those. */
const isToldByUs = (event: EngineEvent) =>
  event.event === 'account_state' && isPlatformShapedAccountId(event.account_id);

export function createEnginePushes({ engine, mainWindow, platformRowGate, observe }: EnginePushPorts) {
  let enginePublisherUnsub: Unsubscribe = () => {};
  const syncReports = createSyncReports(Date.now);
  const latestReports = createLatestReports();
  let hasPage = false;
  /** What was said once while no page was there to hear it: mostly the engine starts before the window does. */
  let untold: EngineEvent[] = [];
  /** Windows that a letter has to itself. */
  const composers = new Map<AppWindow, Unsubscribe>();
  const isForLater = (event: EngineEvent) => !hasPage && event.event === 'error' && isSaidOnce(event.message);
  const stopObserving = engine.onEvent((event) => {
    syncReports.observe(event);
    latestReports.observe(event);
    observe?.(event);
    if (isForLater(event)) untold.push(event);
    // By this question a calendar begins that was not open before.
    if (event.event === 'calendar_accounts') for (const report of latestReports.ofCalendars()) push(report);
  });

  function send(page: ContractPushes & Pick<PageContents, 'isDestroyed'>, event: EngineEvent): void {
    if (!mayLeaveMainProcess(event) || isLongAnswer(event) || page.isDestroyed()) return;
    if (platformRowGate && !shouldForwardEngineEventToRenderer(event, platformRowGate())) return;
    page.send(IPC.engineEvent, event);
  }

  function push(event: EngineEvent): void {
    for (const window of [hasPage && mainWindow(), ...composers.keys()]) if (window) send(window.contents, event);
  }

  return {
    /** From now on the main window gets every event of the engine. */
    publishTo({ contents }: AppWindow): Unsubscribe {
      const stopEvents = wireEnginePublisherWithReload(engine, contents, (event) => {
        if (!isForLater(event) && !isToldByUs(event)) send(contents, event);
      });
      const stopReports = contents.on('load-finished', () => {
        hasPage = true;
        for (const report of [...untold, ...syncReports.all(), ...latestReports.all()]) send(contents, report);
        untold = [];
      });
      return (enginePublisherUnsub = () => {
        hasPage = false;
        stopEvents();
        stopReports();
      });
    },
    /** The same for a window that was opened beside it, so that its saves and sends are answered there. */
    publishToComposer(window: AppWindow): Unsubscribe {
      const { contents } = window;
      composers.set(
        window,
        wireEnginePublisherWithReload(engine, contents, (event) => {
          if (!isToldByUs(event)) send(contents, event);
        }),
      );
      return () => {
        composers.get(window)?.();
        composers.delete(window);
      };
    },
    stopPublishing(): void {
      enginePublisherUnsub();
      for (const end of composers.values()) end();
      stopObserving();
    },
    /** For an event that the main process made itself. Without a page it is dropped: a new one asks for everything. */
    pushEngineEventToRenderer(event: EngineEvent): void {
      observe?.(event);
      push(event);
    },
  };
}
