/** One window's page: its start-up scripts, what it may load and how it fares. */
import { setTimeout as wait } from 'node:timers/promises';
import { commandKey } from '../../shared/commandKey.ts';
import type { NavigationPolicy, PageContents, PageEvents } from '../desktop.ts';
import type { Channels } from './channels.ts';
import { codec, createCodec } from './codec.ts';
import { evaluate, ignoreGone, type Json, type Session } from './devtools.ts';
import { createEmitter } from './emitter.ts';
import { answerFileChooser, type ChooseFiles } from './fileChooser.ts';
import { trackFrames, type Frames } from './frames.ts';
import { leaveKeysToInputMethod } from './inputMethod.ts';
import { createLiveness } from './liveness.ts';
import { createMenuView } from './menuView.ts';
import { createPageMessages } from './pageMessages.ts';
import { installTransport, type TransportSeed } from './pageTransport.ts';
import { mayLoad } from './requests.ts';
import { callSource } from './source.ts';
import { receiveObject, showObject } from './shownObject.ts';
import { startTokenOf } from './startPage.ts';
import { installShell, type Shell, type ShellMessage, type ShellSeed } from './shellWorld.ts';

export interface PagePorts {
  channels: Channels;
  platform: NodeJS.Platform;
  /** The bridge layer's source; null for a page without it. */
  bridgeScript: string | null;
  developmentOrigin: string | undefined;
  menuBar(): ShellSeed['menuBar'];
  /** The shell's signals that concern the window or the desktop. */
  onShell(message: ShellMessage): void;
  /** Lets the browser grant a page that has loaded what it may use. */
  onDocument(url: string): void;
  /** Whether a page may ask to stay. */
  mayStay(): boolean;
  /** The user wanted to close the page, and it stays. */
  onStay(): void;
  chooseFiles: ChooseFiles;
}

export type Page = ReturnType<typeof createPage>;

/** The script world of the runtime beside each page. */
const RUNTIME_WORLD = 'tavren-runtime';
/** That of scripts which are not the program's own. */
const GUEST_WORLD = 'tavren-guest';
/** Nothing of the application's keeps its page busy for so long. */
const LONGEST_TASK_MS = 2000;
const FIRST_PICTURE_MS = 2000;
const LONGEST_PICTURE_MS = 8000;
const NET_ERRORS: Record<string, number> = {
  ERR_FAILED: -2,
  ERR_ABORTED: -3,
  ERR_FILE_NOT_FOUND: -6,
  ERR_ACCESS_DENIED: -10,
  ERR_BLOCKED_BY_CLIENT: -20,
  ERR_CONNECTION_REFUSED: -102,
  ERR_NAME_NOT_RESOLVED: -105,
};
const CONSOLE_LEVELS: Record<string, 1 | 2 | 3> = { info: 1, warning: 2, error: 3, assert: 3 };

/** A mouse has a button that leads back, and a page may close its window only where nothing lies behind it. */
const forgetHistory = (session: Session) => session.tell('Page.resetNavigationHistory');

export function createPage(id: string, ports: PagePorts) {
  const events = createEmitter<PageEvents>();
  let session: Session | undefined;
  let frames: Frames | undefined;
  let mainFrameId = '';
  /** The browser's names for those of the scripts that each new document starts with that change. */
  const startScripts = new Map<'bridge' | 'shell', Promise<string>>();
  let policy: NavigationPolicy | undefined;
  let isLoading = false;
  /** The page being loaded has replaced the one before. */
  let hasCommitted = false;
  /** The browser's last navigation is a reload. The application itself asks for the page anew instead. */
  let isReload = false;
  let hasCrashed = false;
  /** Set while the host itself ends the page's process. */
  let onProcessEnded: (() => void) | undefined;
  let showsDark: boolean | undefined;
  let isDestroyed = false;
  /** The address that the application itself asked for: the one navigation that no policy judges. */
  let ownUrl = '';
  /** Until the application asks for a page, there is only the start page. */
  let isStartPage = true;
  /** The start page has been replaced. */
  let hasShownPage = false;

  const liveness = createLiveness({
    onHung: () => void events.emit('unresponsive'),
    onAnswering() {
      if (!isDestroyed) events.emit('responsive');
    },
  });
  const messages = createPageMessages({
    channels: ports.channels,
    contents: () => contents,
    session: () => session,
    frames: () => frames,
    watch: liveness.watch,
  });

  // ------------------------------------------------------------------------------- loading the page

  function startScript(bridgeScript: string): string {
    const snapshots = Object.fromEntries(
      [...ports.channels.snapshots()].map(([channel, value]) => [channel, codec.encode(value)]),
    );
    const seed: TransportSeed = { platform: ports.platform, snapshots };
    return `(() => {
      ${callSource(installTransport, createCodec, showObject, seed)};
      if (globalThis.__tavrenTransport) { ${bridgeScript}
      }
    })()`;
  }

  async function addStartScript(own: Session, source: string, worldName?: string): Promise<string> {
    const { identifier } = await own.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName });
    return identifier as string;
  }

  /** Takes the place of the one before. Both would run in a document that begins in between; the second finds no binding and ends. */
  async function renewStartScript(own: Session, name: 'bridge' | 'shell', source: string) {
    const previous = startScripts.get(name);
    const added = addStartScript(own, source, RUNTIME_WORLD);
    startScripts.set(name, added);
    void previous?.then(
      (identifier) => own.tell('Page.removeScriptToEvaluateOnNewDocument', { identifier }),
      () => {},
    );
    await added;
  }

  /** The next document starts with the snapshots of this moment. */
  async function renewBridge(own: Session) {
    if (ports.bridgeScript !== null) await renewStartScript(own, 'bridge', startScript(ports.bridgeScript));
  }

  /** The next document starts with the menu bar of this moment, so that the page is laid out below it at once. */
  function renewShell(own: Session) {
    const seed: ShellSeed = { platform: ports.platform, menuBar: ports.menuBar() };
    const drawn = callSource(installShell, createMenuView, commandKey, seed);
    return renewStartScript(own, 'shell', `${callSource(leaveKeysToInputMethod)}; ${drawn}`);
  }

  function judgeRequest(own: Session, { requestId, request, resourceType, frameId }: Json, mainFrameId: string) {
    const url: string = request.url;
    const isPageLoad = resourceType === 'Document' && frameId === mainFrameId;
    const isAllowed = isPageLoad
      ? mayReplacePage(url)
      : mayLoad(url, { pageUrl: ownUrl, developmentOrigin: ports.developmentOrigin });
    if (isAllowed) {
      const proceed = () => own.tell('Fetch.continueRequest', { requestId });
      if (!isPageLoad) return proceed();
      if (!isStartPage) startLoading();
      // No document may begin without the scripts that belong to it. A page that has crashed takes none before this.
      const scripts = hasCrashed ? [] : [...startScripts.values()];
      Promise.all(scripts).then(proceed, ignoreGone);
      return;
    }
    // An aborted document leaves the old one in place; any other reason would show the browser's error page.
    const errorReason = resourceType === 'Document' ? 'Aborted' : 'BlockedByClient';
    own.tell('Fetch.failRequest', { requestId, errorReason });
    // It took the place of a page that was about to come.
    if (isPageLoad && isLoading && !hasCommitted) navigate(own).catch(ignoreGone);
  }

  function mayReplacePage(url: string): boolean {
    // In the place of a crashed page the browser offers a reload, by which nothing more is lost.
    if (isReload && !hasCrashed) return false;
    // The start page may still be on its way when the application asks for its own.
    const isStarting = isStartPage || (startTokenOf(url) !== undefined && !hasShownPage);
    const isAllowed = isStarting || url === withoutHash(ownUrl) || (policy?.mayNavigate(url) ?? false);
    if (!isAllowed) policy?.refused(url);
    return isAllowed;
  }

  function startLoading() {
    if (isLoading && !hasCommitted) return;
    isLoading = true;
    hasCommitted = false;
    events.emit('load-started');
  }

  function failLoad(description: string) {
    const name = description.replace(/^net::/, '');
    isLoading = false;
    events.emit('load-failed', { code: NET_ERRORS[name] ?? -2, description: name, isMainFrame: true });
  }

  // ------------------------------------------------------------------------------------- the shell

  function onShell(contextId: number, payload: string) {
    const message = JSON.parse(payload) as ShellMessage;
    switch (message.kind) {
      case 'refused':
        // A frame may navigate by itself, as mail with a refresh does; only the user's own click counts there.
        if (message.isByUser || frames?.isTop(contextId)) policy?.refused(message.url);
        break;
      case 'painted':
        events.emit('paint');
        break;
      case 'theme':
        showsDark = message.isDark;
        break;
      case 'context-menu': {
        const { isEditable, canChange, selectionText, linkUrl } = message;
        const hasSelection = selectionText !== '';
        void frameOffset(contextId).then((offset) =>
          events.emit('context-menu', {
            x: message.x + offset.x,
            y: message.y + offset.y,
            isEditable,
            selectionText,
            linkUrl,
            // The browser keeps its spelling suggestions to itself.
            misspelledWord: '',
            spellingSuggestions: [],
            editFlags: { canCut: hasSelection && canChange, canCopy: hasSelection, canPaste: canChange },
          }),
        );
        break;
      }
      case 'key':
        if (!frames?.isTop(contextId)) shell('openByKey', message.press).catch(ignoreGone);
        ports.onShell(message);
        break;
      default:
        ports.onShell(message);
    }
  }

  async function frameOffset(contextId: number): Promise<{ x: number; y: number }> {
    const frameId = frames?.frameOf(contextId);
    if (!session || !frameId || frames?.isTop(contextId)) return { x: 0, y: 0 };
    try {
      await session.send('DOM.enable');
      const { backendNodeId } = await session.send('DOM.getFrameOwner', { frameId });
      const { model } = await session.send('DOM.getBoxModel', { backendNodeId });
      session.tell('DOM.disable');
      return { x: model.content[0], y: model.content[1] };
    } catch {
      return { x: 0, y: 0 };
    }
  }

  /** Calls the runtime's own script in the top frame. */
  async function shell<Name extends keyof Shell>(name: Name, ...args: Parameters<Shell[Name]>): Promise<unknown> {
    const contextId = frames?.topContext(RUNTIME_WORLD);
    // The browser would keep it for the page that takes the place of a crashed one.
    if (!session || hasCrashed || contextId === undefined) return undefined;
    const { result } = await session.send('Runtime.evaluate', {
      contextId,
      expression: `__tavrenShell.${name}(...${JSON.stringify(args)})`,
      returnByValue: true,
      userGesture: true,
    });
    return result.value;
  }

  /** Ends what runs in the page when that no longer answers. Otherwise it would hit a script of the page's own. */
  async function endIfStuck(own: Session): Promise<void> {
    const answering = evaluate(own, 'true').then(
      () => true,
      () => true,
    );
    const isAnswering = await Promise.race([answering, wait(LONGEST_TASK_MS, false, { ref: false })]);
    if (!isAnswering) own.tell('Runtime.terminateExecution');
  }

  // --------------------------------------------------------------------------------------- contents

  /** What the page is asked from now on waits in the browser until all this is in place. */
  function attach(own: Session, targetId: string) {
    session = own;
    mainFrameId = targetId;
    isStartPage = true;
    hasShownPage = false;
    hasCrashed = false;
    messages.disconnect();
    startScripts.clear();
    const record = trackFrames(own, targetId);
    frames = record;

    own.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === '__tavrenPost') messages.receive(executionContextId, payload);
      else if (name === '__tavrenShellPost') onShell(executionContextId, payload);
    });
    own.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }: Json) => {
      const message = args.map((arg: Json) => String(arg.value ?? arg.description ?? arg.type)).join(' ');
      const source = stackTrace?.callFrames[0];
      const level = CONSOLE_LEVELS[type] ?? 0;
      events.emit('console', { level, message, source: source?.url, line: source && source.lineNumber + 1 });
    });
    own.on('Runtime.exceptionThrown', ({ exceptionDetails: details }: Json) => {
      const message = details.exception?.description ?? details.text;
      events.emit('console', { level: 3, message, source: details.url, line: details.lineNumber + 1 });
    });
    own.on('Fetch.requestPaused', (paused) => judgeRequest(own, paused, targetId));
    own.on('Page.windowOpen', ({ url }) => policy?.refused(url));
    own.on('Page.javascriptDialogOpening', ({ type }) => {
      const isLeaving = type === 'beforeunload';
      // The application itself goes where it wants to.
      const stays = isLeaving && !isLoading && ports.mayStay();
      own.tell('Page.handleJavaScriptDialog', { accept: isLeaving && !stays });
      if (stays) ports.onStay();
    });
    own.on('Page.fileChooserOpened', (asked) => {
      answerFileChooser(own, asked, ports.chooseFiles).catch((error: unknown) => {
        console.error('No file could be chosen:', error);
      });
    });
    own.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
      if (frameId === targetId) isReload = navigationType.startsWith('reload');
    });
    own.on('Page.frameNavigated', ({ frame }: Json) => {
      if (frame.id !== targetId) return;
      // Not the one that the application has asked for meanwhile.
      if (!isStartPage && !hasShownPage && startTokenOf(frame.url)) return;
      hasShownPage = !isStartPage;
      hasCommitted = true;
      hasCrashed = false;
      messages.disconnect();
      if (frame.unreachableUrl) {
        if (isLoading) failLoad('net::ERR_FAILED');
      } else if (ports.bridgeScript !== null && /^(file|https?):/.test(frame.url) && !startTokenOf(frame.url)) {
        ports.onDocument(frame.url);
      }
      forgetHistory(own);
    });
    own.on('Page.loadEventFired', () => {
      // The page before, or the start page, may finish only after the next one was asked for.
      if (!isLoading || !hasCommitted || startTokenOf(record.mainUrl())) return;
      isLoading = false;
      // The browser may have been too busy with the new document to do it before.
      forgetHistory(own);
      events.emit('load-finished');
    });

    const enabled = [
      own.send('Page.enable'),
      own.send('Runtime.enable'),
      own.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      own.send('Runtime.addBinding', { name: '__tavrenShellPost', executionContextName: RUNTIME_WORLD }),
      ...(ports.bridgeScript === null
        ? []
        : [
            own.send('Runtime.addBinding', { name: '__tavrenPost', executionContextName: RUNTIME_WORLD }),
            addStartScript(own, callSource(receiveObject, createCodec)),
          ]),
    ];
    if (ports.platform === 'linux') {
      own.tell('Page.setInterceptFileChooserDialog', { enabled: true });
      // Many systems have their browser without its languages. It would write and read the days of a calendar as in America.
      const { locale } = new Intl.DateTimeFormat().resolvedOptions();
      if (locale !== 'und') own.tell('Emulation.setLocaleOverride', { locale });
    }
    own.tell('Runtime.runIfWaitingForDebugger');
    return Promise.all(enabled);
  }

  function live(): Session {
    if (!session || session.isClosed || isDestroyed) throw new Error('The page is gone');
    return session;
  }

  const contents: PageContents = {
    id,
    url: () => frames?.mainUrl() ?? '',
    isDestroyed: () => isDestroyed,
    isLoading: () => isLoading,
    send: (channel, ...args) => messages.post(['push', channel, args]),
    reload() {
      void load(ownUrl).catch(() => {}); // reported as 'load-failed'
    },
    invalidate() {
      shell('reportPaint').catch(ignoreGone);
    },
    runScript: async (expression) => evaluate(live(), expression),
    async runBeside(script, longestMs) {
      const own = live();
      let isLate = false;
      let hasBegun = false;
      const late = Promise.withResolvers<never>();
      const timer = setTimeout(() => {
        isLate = true;
        if (hasBegun) void endIfStuck(own);
        late.reject(new Error('eval_timeout'));
      }, longestMs);
      async function run() {
        const world = { frameId: mainFrameId, worldName: GUEST_WORLD };
        // A busy page keeps this waiting, too. What was given up meanwhile must not run later.
        const { executionContextId } = await own.send('Page.createIsolatedWorld', world);
        if (isLate) return undefined;
        hasBegun = true;
        return evaluate(own, script, executionContextId as number);
      }
      try {
        return await Promise.race([run(), late.promise]);
      } finally {
        clearTimeout(timer);
      }
    },
    async capturePage() {
      const own = live();
      // The first picture of a minimised window may wait for ever, and the next one comes at once.
      for (const longestMs of [FIRST_PICTURE_MS, LONGEST_PICTURE_MS]) {
        const picture = own.send('Page.captureScreenshot', { format: 'png' });
        const answer = await Promise.race([picture, wait(longestMs, undefined, { ref: false })]);
        if (answer) return Buffer.from(answer['data'] as string, 'base64');
      }
      throw new Error('the window makes no picture');
    },
    edit(command) {
      // An editor with a history of its own hears only the keys.
      const modifiers = (ports.platform === 'darwin' ? 4 : 2) + (command === 'redo' ? 8 : 0);
      const isStep = command === 'undo' || command === 'redo';
      const key = isStep ? { key: 'z', code: 'KeyZ', windowsVirtualKeyCode: 90, modifiers } : {};
      session?.tell('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command], ...key });
      session?.tell('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
    },
    replaceMisspelling(word) {
      shell('selectWord')
        .then(() => session?.tell('Input.insertText', { text: word }))
        .catch(ignoreGone);
    },
    setNavigationPolicy: (chosen) => void (policy = chosen),
    on: events.on,
    once: events.once,
  };

  /** A hung page takes no command any more, so its process has to go first. */
  async function endHungProcess(own: Session) {
    const ended = new Promise<void>((done) => (onProcessEnded = done));
    own.tell('Page.crash');
    await ended;
    onProcessEnded = undefined;
  }

  /** Only a navigation brings a new process, and without one the browser answers nothing else. */
  async function revive(own: Session) {
    isLoading = false;
    const loaded = new Promise<void>((done) => {
      const end = own.on('Page.loadEventFired', () => {
        end();
        done();
      });
    });
    await own.send('Page.navigate', { url: 'about:blank' });
    await loaded;
  }

  async function navigate(own: Session) {
    const { errorText } = await own.send('Page.navigate', { url: ownUrl });
    if (errorText && errorText !== 'net::ERR_ABORTED') failLoad(errorText);
  }

  async function load(url: string): Promise<void> {
    ownUrl = url;
    const own = live();
    if (liveness.isHung()) await endHungProcess(own);
    if (hasCrashed) await revive(own);
    isStartPage = false;
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const ends = [
      events.once('load-finished', resolve),
      events.once('load-failed', ({ description }) => reject(new Error(`The page did not load: ${description}`))),
      events.once('destroyed', () => reject(new Error('The page closed while it loaded'))),
    ];
    // It may fail while the browser still takes the scripts.
    promise.catch(() => {});
    try {
      startLoading();
      await Promise.all([renewBridge(own), renewShell(own), navigate(own)]);
      await promise;
    } finally {
      for (const end of ends) end();
    }
  }

  return {
    contents,
    attach,
    load,
    shell,
    session: () => session,
    /** Where the runtime's own script runs in the top frame. */
    runtimeContext: () => frames?.topContext(RUNTIME_WORLD),
    /** Whether the page shows itself dark; undefined before it has loaded. */
    showsDark: () => showsDark,
    /** Closes it as the user does: the page may ask to stay. Undefined when it can't be asked. */
    leave: () => (liveness.isHung() ? undefined : session?.send('Page.close')),
    /** Asks for a sign of life. */
    ping() {
      if (!session || session.isClosed || liveness.owesAnswer()) return;
      liveness.watch(session.send('Runtime.evaluate', { expression: '0' }));
    },
    sendSnapshot(channel: string, value: unknown) {
      messages.post(['snapshot', channel, value]);
      if (session) renewBridge(session).catch(ignoreGone);
    },
    processGone(reason: string, exitCode: number) {
      hasCrashed = true;
      messages.disconnect();
      if (onProcessEnded) onProcessEnded();
      else events.emit('process-gone', { reason, exitCode });
    },
    /** The browser has ended; the page is attached to another one and then resumed. */
    detach() {
      messages.disconnect();
      onProcessEnded?.();
      if (ownUrl) startLoading();
    },
    resume() {
      if (ownUrl) contents.reload();
    },
    destroy() {
      if (isDestroyed) return;
      isDestroyed = true;
      messages.disconnect();
      liveness.end();
      events.emit('destroyed');
    },
  };
}

const withoutHash = (url: string) => url.replace(/#.*$/s, '');
