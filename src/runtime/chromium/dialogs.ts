/**
 * Message boxes and file dialogs: windows of the main process that no page can reach, cover or click. One is open at
 * a time, and whatever ends it without a choice is the cancel answer.
 */
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, delimiter, dirname, join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { commandKey, type PressedKey } from '../../shared/commandKey.ts';
import type { AppWindow, Dialogs, MessageBoxOptions, MessageBoxResult, Rectangle } from '../desktop.ts';
import { isProgram } from './browser.ts';
import { evaluate, ignoreGone, type Session } from './devtools.ts';
import {
  DIALOG_STYLE,
  drawFileBox,
  drawMessageBox,
  prepareDialog,
  FILE_STYLE,
  isEmptyThere,
  openDocument,
  tellEarlyKeys,
  untilSized,
  type DialogMessage,
  type FileBoxView,
  type MessageBoxView,
} from './dialogPages.ts';
import { clickAt, pressKeys } from './driver.ts';
import { splitStart, systemFileDialog, type FileRequest } from './fileDialogs.ts';
import { readFolder, usualPlaces } from './folders.ts';
import { leaveKeysToInputMethod } from './inputMethod.ts';
import { navigate } from './navigate.ts';
import { drawPrintBox, PRINT_STYLE } from './printDialogPage.ts';
import type { PrintChoice, PrintQueues } from './printQueues.ts';
import type { RunProgram } from './programs.ts';
import type { ScreenPlace } from './shellWorld.ts';
import { callSource } from './source.ts';
import { readFocus } from './spoken.ts';
import { startPage } from './startPage.ts';
import type { Windows } from './windows.ts';

/** An open dialog as a try-out or a test works it: with a real mouse and real keys. */
export interface ShownDialog {
  kind: 'message' | 'print' | FileRequest['kind'];
  /** Everything that the dialog says, as a user reads it. */
  text(): Promise<string>;
  /** What a screen reader says once it is open. */
  spoken(): Promise<string>;
  /** Clicks the button with this label. */
  click(label: string): Promise<void>;
  press(keys: string): Promise<void>;
  /** Ends a file dialog with these paths. */
  choose(paths: string[]): void;
  capture(): Promise<Buffer>;
}

export interface DialogPorts {
  appName: string;
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  isHeadless: boolean;
  /** Keeps where the user last found a file. */
  lastFolderFile: string;
  run: RunProgram;
  /** Where a question belongs that names no window. */
  windowInFront(): AppWindow | undefined;
  /** Whether the windows around the dialog show themselves dark. */
  isDark(parent: AppWindow | undefined): boolean;
  open(): Promise<Windows>;
  /** When somebody last typed or clicked in one of the windows, by the clock of `performance`. */
  lastUsedAt(): number;
  onDialog: ((dialog: ShownDialog) => void) | undefined;
}

interface OpenDialog {
  session: Session;
  deafMs: number;
  /** Runs one of the functions of `dialogPages.ts` in the dialog. */
  draw(source: string): Promise<unknown>;
  /** Makes the window as high as its content. */
  fit(height: number): Promise<void>;
  onMessage(listener: (message: DialogMessage) => void): void;
  /** Once there is something to type into: those keys that were pressed before it, in their order. */
  onEarlyKey(listener: (press: PressedKey) => void): void;
}

interface DialogWindow<Answer> {
  title: string;
  size: { width: number; height: number };
  style?: string;
  deafMs?: number;
  parent: AppWindow | undefined;
  /** Settles when the question is withdrawn. */
  cancelled: Promise<unknown>;
  /** The answer of a window that closed without one. */
  cancelAnswer: Answer;
  /** Whoever was in another program goes on there. */
  isUnexpected?: boolean;
  /** Who has asked for it may begin to type at once. */
  takesWords?: boolean;
  use(dialog: OpenDialog): Promise<Answer>;
}

/** A click or a key so soon after the dialog appeared was meant for what was there before. */
const DEAF_MS = 250;
/** Nobody looks out for it, and somebody may be in the middle of a row of clicks. Some of it passes before it is drawn. */
const UNEXPECTED_DEAF_MS = 600;
/** Whoever types makes shorter pauses. */
const PAUSE_MS = 2000;
const LONGEST_UNCOVER_MS = 300;
/** A page that hangs does not tell how much its user has enlarged it. */
const LONGEST_ZOOM_MS = 200;
/** Until a dialog of the system has appeared. */
const LONGEST_APPEARANCE_MS = 2000;
const MESSAGE_WIDTH = 480;
const GUESSED_MESSAGE_HEIGHT = 190;
const FILE_SIZE = { width: 820, height: 560 };
const PRINT_SIZE = { width: 420, height: 240 };

/** As a name in that folder, or with the way to another one. */
const typedPath = (folder: string, name: string) =>
  resolve(
    folder,
    name.replace(/^~(?=$|[\\/])/, () => homedir()),
  );

/** A question is read as easily as the window that it belongs to. */
async function zoomOf(page: Session | undefined): Promise<number> {
  const told = page?.send('Page.getLayoutMetrics').then(({ cssVisualViewport }) => Number(cssVisualViewport.zoom));
  const zoom = await Promise.race([told, delay(LONGEST_ZOOM_MS)]).catch(() => undefined);
  return Math.max(zoom ?? 1, 1);
}

const isFolder = (path: string) => statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;

async function lastFolderIn(file: string): Promise<string> {
  try {
    const path = readFileSync(file, 'utf8');
    if ((await stat(path)).isDirectory()) return path;
  } catch {
    // Nothing was chosen yet, or the folder is gone.
  }
  return homedir();
}

function noteLastFolder(file: string, path: string): void {
  try {
    writeFileSync(file, path, { mode: 0o600 });
  } catch {
    // The next dialog begins where this one did.
  }
}

function messageView(options: MessageBoxOptions, platform: NodeJS.Platform): MessageBoxView {
  const buttons = options.buttons.map((label, id) => ({ id, label }));
  // Windows puts the main button first, the other systems put it last.
  if (platform !== 'win32') buttons.reverse();
  return {
    type: options.type,
    title: options.title ?? '',
    message: options.message,
    detail: options.detail ?? '',
    buttons,
    defaultId: options.defaultId ?? 0,
    cancelId: options.cancelId,
    checkboxLabel: options.checkboxLabel ?? '',
    isChecked: options.checkboxChecked ?? false,
    isUnexpected: options.isUnexpected ?? false,
  };
}

/** Over the window, and with all of it on the screen. */
function centred(on: Rectangle | undefined, size: { width: number; height: number }, screen = on) {
  if (!on || !screen) return undefined;
  const within = (wanted: number, start: number, room: number) =>
    Math.round(Math.max(start, Math.min(wanted, start + room)));
  const x = within(on.x + (on.width - size.width) / 2, screen.x, screen.width - size.width);
  const y = within(on.y + (on.height - size.height) / 3, screen.y, screen.height - size.height);
  return { x, y };
}

/** Also for what the desktop draws around it. */
const roomIn = (displayPx = 900) => displayPx - 40;

/** The screen on which most of the window lies, or the first one. */
function areaAround(window: Rectangle | undefined, areas: readonly Rectangle[]): Rectangle | undefined {
  const x = window && window.x + window.width / 2;
  const y = window && window.y + window.height / 2;
  const holdsMiddle = (area: Rectangle) =>
    x! >= area.x && x! < area.x + area.width && y! >= area.y && y! < area.y + area.height;
  return (window && areas.find(holdsMiddle)) ?? areas[0];
}

/** Escape stops a page that loads. Nobody has seen a question by then, so that answers none. */
async function openPage(session: Session, url: string, tries = 5): Promise<void> {
  const isThere = await navigate(session, url).then(
    () => evaluate(session, 'document.body !== null'),
    (error: unknown) => (tries > 1 ? false : Promise.reject(error)),
  );
  if (!isThere) await openPage(session, url, tries - 1);
}

export interface RuntimeDialogs extends Dialogs {
  isOpen(): boolean;
  /** Brings the question that is open in front, for somebody who wonders where the application is. */
  raise(): void;
  /** For systems whose browser has no print dialog. Null when the user cancelled; rejects when it could not be shown. */
  showPrintDialog(queues: PrintQueues, parent?: AppWindow): Promise<PrintChoice | null>;
}

export function createDialogs(ports: DialogPorts): RuntimeDialogs {
  let isShowing = false;
  let last: Promise<unknown> = Promise.resolve();
  let waitingCount = 0;
  /** Ends the dialog of the system that is open. */
  let giveUp: (() => void) | undefined;
  /** Brings the question that is open in front, which may lie behind another window. */
  let raise: ((isUnexpected?: boolean) => void) | undefined;

  /** Waits for the dialog before. `cancelled` settles it early, also while it waits. */
  function inTurn<Answer>(cancelled: Promise<Answer>, show: () => Promise<Answer>): Promise<Answer> {
    // Nobody can bring a dialog of the system to the front again. Who has turned from it to a window does without it.
    if (ports.windowInFront()?.isFocused()) giveUp?.();
    // Whoever asks for the next one has to answer that first.
    raise?.();
    let isOver = false;
    void cancelled.then(() => (isOver = true));
    waitingCount++;
    const shown = last.then(async () => {
      waitingCount--;
      if (isOver) return cancelled;
      isShowing = true;
      try {
        return await show();
      } finally {
        isShowing = false;
      }
    });
    last = shown.catch(() => {});
    return Promise.race([cancelled, shown]);
  }

  /** Settles when the parent closes or the signal is aborted. */
  function watchCancel(parent: AppWindow | undefined, signal: AbortSignal | undefined) {
    const { promise, resolve } = Promise.withResolvers<void>();
    if (signal?.aborted || parent?.isDestroyed()) resolve();
    signal?.addEventListener('abort', () => resolve(), { once: true });
    const stop = parent?.on('closed', resolve);
    return { cancelled: promise, stop: () => stop?.() };
  }

  /** Opens a dialog window for `use`; it closes with the answer. */
  async function withWindow<Answer>({
    title,
    size: plainSize,
    style = '',
    deafMs = DEAF_MS,
    parent,
    cancelled,
    cancelAnswer,
    isUnexpected = false,
    takesWords = false,
    use,
  }: DialogWindow<Answer>) {
    const windows = await ports.open();
    const focused = () => windows.all().find((window) => window.isFocused());
    let inUse = focused();
    const isFrontOurs = !isUnexpected || inUse !== undefined;
    const below = parent && !parent.isDestroyed() ? parent.bounds() : undefined;
    const display = areaAround(
      below,
      windows.displays().map(({ workArea }) => workArea),
    );
    const isDark = ports.isDark(parent);
    const backgroundColor = isDark ? '#18181b' : '#ffffff';
    const browser = windows.browser;
    let showInFront = () => {};
    const writeOn = (press: PressedKey): void => {
      const written = inUse && windows.pageOf(inUse)?.shell('write', press);
      written?.catch(() => {});
    };
    const earlyKeys: PressedKey[] = [];
    // Whoever has not asked for it types on in their field.
    let takeKey = isUnexpected ? writeOn : (press: PressedKey): void => void earlyKeys.push(press);
    // Until the dialog has the keyboard, also the frames of the page get no key. A page that ignores all input would not
    // notice that the user turns to it, nor what is typed for the dialog.
    const page = parent && windows.pageOf(parent)?.session();
    const ignoreInput = (ignore: boolean) => page?.tell('Input.setIgnoreInputEvents', { ignore });
    const cover = () => {
      if (!takesWords && !isUnexpected) ignoreInput(true);
      return (
        parent &&
        windows.cover(parent, (press) => {
          if (press) takeKey(press);
          showInFront();
        })
      );
    };
    // Who has asked for it means it from now on. Of one that comes by itself nobody knows before it is there.
    let uncover = isUnexpected ? undefined : cover();
    const zoom = await zoomOf(page);
    const size = {
      width: Math.min(Math.round(plainSize.width * zoom), roomIn(display?.width)),
      height: Math.min(Math.round(plainSize.height * zoom), roomIn(display?.height)),
    };
    const position = centred(below ?? display, size, display);
    const target = await windows.openTarget({ title, size, position, backgroundColor }).catch((error: unknown) => {
      ignoreInput(false);
      void uncover?.();
      throw error;
    });
    const { session, targetId } = target;
    const closed = Promise.withResolvers<Answer>();
    const stopClosed = browser.on('Target.targetDestroyed', (event) => {
      if (event.targetId === targetId) closed.resolve(cancelAnswer);
    });
    void cancelled.then(() => closed.resolve(cancelAnswer));
    void windows.ended().then(() => closed.resolve(cancelAnswer));
    showInFront = () => browser.tell('Target.activateTarget', { targetId });
    raise = (isUnexpected) => {
      if (isUnexpected) {
        evaluate(session, 'globalThis.__tavrenDialogTools?.turnDeaf()').catch(ignoreGone);
        const bounds = { windowState: 'normal' };
        windows
          .windowOf(target)
          .then((windowId) => browser.tell('Browser.setWindowBounds', { windowId, bounds }), ignoreGone);
      }
      showInFront();
    };
    inUse = focused() ?? inUse;
    let clicked: ScreenPlace | undefined;
    session.on('Runtime.bindingCalled', ({ payload }) => {
      const message = JSON.parse(payload) as DialogMessage;
      if (message.kind === 'early') takeKey(message.press);
    });
    try {
      // In one go: the window may have the keyboard already, and takes no key as long as it is paused.
      session.tell('Runtime.enable');
      session.tell('Runtime.addBinding', { name: '__tavrenDialogPost' });
      session.tell('Page.enable');
      const source = takesWords || isUnexpected ? callSource(tellEarlyKeys) : '';
      if (source) session.tell('Page.addScriptToEvaluateOnNewDocument', { source, runImmediately: true });
      session.tell('Runtime.runIfWaitingForDebugger');
      const windowId = await windows.windowOf(target);
      await browser.send('Browser.setWindowBounds', {
        windowId,
        bounds: { ...size, ...(position ? { left: position.x, top: position.y } : {}) },
      });
      // The browser's first window has a start page.
      const isEmpty = await evaluate(session, callSource(isEmptyThere)).catch(() => false);
      if (isEmpty) await evaluate(session, `${callSource(openDocument)}; ${source}; ${callSource(untilSized)}`);
      else await openPage(session, startPage('dialog', { title, backgroundColor }));
      const draw = (source: string) => evaluate(session, source);
      // A reload key that the dialog did not see empties it, and nobody could answer any more.
      session.on('Page.frameNavigated', () => closed.resolve(cancelAnswer));
      const preparation = callSource(prepareDialog, title, DIALOG_STYLE + style, isDark, deafMs, zoom, commandKey);
      await draw(`${callSource(leaveKeysToInputMethod)}; ${preparation}`);
      const setHeight = async (wanted: number) => {
        const height = Math.min(wanted, roomIn(display?.height));
        // Its buttons are at its end.
        const lowest = display && display.y + display.height - height;
        const isTooLow = position && lowest !== undefined && position.y > lowest;
        const bounds = { height, ...(isTooLow && { top: lowest }) };
        await browser.send('Browser.setWindowBounds', { windowId, bounds });
      };
      // Measured while a busy desktop still gives it another size, it would hide its own buttons.
      const mendHeight = async () => {
        for (let look = 0; look < 5; look++) {
          const wanted = (await draw('__tavrenDialogTools.misfit()')) as number | undefined;
          if (wanted !== undefined && wanted <= roomIn(display?.height)) await setHeight(wanted);
        }
      };
      const dialog: OpenDialog = {
        session,
        deafMs,
        draw,
        onMessage: (listener) =>
          void session.on('Runtime.bindingCalled', ({ payload }) => {
            const message = JSON.parse(payload) as DialogMessage;
            clicked = message.clicked;
            if (message.kind !== 'typed') return listener(message);
            return writeOn(message.press);
          }),
        onEarlyKey(listener) {
          takeKey = listener;
          earlyKeys.splice(0).forEach(listener);
        },
        async fit(wanted) {
          await setHeight(wanted);
          // Whoever answers has closed it by then.
          void mendHeight().catch(() => {});
        },
      };
      const answer = use(dialog);
      uncover ??= cover();
      // Over another program the desktop decides whether it comes in front, or only asks for attention.
      if (isFrontOurs) showInFront();
      ignoreInput(false);
      return await Promise.race([answer, closed.promise]);
    } finally {
      raise = undefined;
      stopClosed();
      ignoreInput(false);
      // The next key is meant for the page, which may be busy, or hang.
      await Promise.race([uncover?.(clicked), delay(LONGEST_UNCOVER_MS)]);
      windows.closeTarget(targetId);
      // It would come in front of the next question.
      if (parent && !parent.isDestroyed() && waitingCount === 0 && isFrontOurs) parent.focus();
    }
  }

  /** Lets a test work the dialog once it listens. */
  async function present(
    kind: ShownDialog['kind'],
    { session, deafMs, draw }: OpenDialog,
    choose: ShownDialog['choose'],
  ) {
    if (!ports.onDialog) return;
    await delay(deafMs);
    ports.onDialog({
      kind,
      choose,
      text: async () => String(await draw('document.body.innerText')),
      spoken: () => readFocus(session),
      async click(label) {
        const box = (await draw(`(() => {
          const button = [...document.querySelectorAll('button, label')].find((one) => one.innerText === ${JSON.stringify(label)});
          return button && button.getBoundingClientRect().toJSON();
        })()`)) as Rectangle | undefined;
        if (!box) throw new Error(`The dialog has no button "${label}"`);
        await clickAt(session, { x: box.x + box.width / 2, y: box.y + box.height / 2 });
      },
      press: (key) => pressKeys(session, key, ports.platform),
      async capture() {
        const { data } = await session.send('Page.captureScreenshot', { format: 'png' });
        return Buffer.from(data as string, 'base64');
      },
    });
  }

  /** Shows a dialog when its turn has come, unless its question is withdrawn before. */
  async function ask<Answer>(
    parent: AppWindow | undefined,
    cancelAnswer: Answer,
    show: (cancelled: Promise<void>) => Promise<Answer>,
    signal?: AbortSignal,
  ): Promise<Answer> {
    const { cancelled, stop } = watchCancel(parent, signal);
    try {
      return await inTurn(
        cancelled.then(() => cancelAnswer),
        () => show(cancelled),
      );
    } finally {
      stop();
    }
  }

  async function showMessageBox(options: MessageBoxOptions, parent = ports.windowInFront()): Promise<MessageBoxResult> {
    const { cancelId, checkboxChecked = false, isUnexpected = false } = options;
    const cancelAnswer = { response: cancelId, checkboxChecked };
    if (isUnexpected && (isShowing || waitingCount > 0)) return { ...cancelAnswer, isUnasked: true };
    const size = { width: MESSAGE_WIDTH, height: GUESSED_MESSAGE_HEIGHT };
    const show = (cancelled: Promise<void>) =>
      withWindow({
        title: options.title ?? ports.appName,
        size,
        deafMs: isUnexpected ? UNEXPECTED_DEAF_MS : DEAF_MS,
        parent,
        cancelled,
        cancelAnswer,
        isUnexpected,
        use: async (dialog) => {
          const answered = Promise.withResolvers<MessageBoxResult>();
          let { buttons } = options;
          dialog.onMessage((message) => {
            if (message.kind !== 'answer' || buttons[message.response] === undefined) return;
            answered.resolve({ response: message.response, checkboxChecked: message.isChecked });
          });
          const draw = async (shown: MessageBoxOptions) => {
            ({ buttons } = shown);
            cancelAnswer.response = shown.cancelId;
            const view = messageView(shown, ports.platform);
            await dialog.fit((await dialog.draw(callSource(drawMessageBox, view))) as number);
          };
          await draw(options);
          options.next?.then(draw).catch(ignoreGone);
          void present('message', dialog, () => {});
          return answered.promise;
        },
      });
    try {
      return await ask(parent, cancelAnswer, show, options.signal);
    } catch (error) {
      // A question that nobody could see has not been answered with yes.
      console.error('A dialog could not be shown:', error);
      return cancelAnswer;
    }
  }

  async function untilPause(signal: AbortSignal): Promise<void> {
    const leftMs = ports.lastUsedAt() + PAUSE_MS - performance.now();
    if (leftMs <= 0 || signal.aborted) return;
    await delay(leftMs, undefined, { signal }).catch(() => {});
    await untilPause(signal);
  }

  function drawOwnFileDialog(request: FileRequest, parent: AppWindow | undefined, cancelled: Promise<void>) {
    const isSave = request.kind === 'save';
    const start = splitStart(request, isFolder);
    const view: FileBoxView = {
      isSave,
      canChooseFiles: isSave || request.files,
      canChooseFolders: !isSave && request.folders,
      isMultiple: !isSave && Boolean(request.multiple),
      actionLabel: isSave ? 'Save' : 'Open',
      fileName: start.name ?? '',
      places: usualPlaces(),
      filters: request.filters ?? [],
    };
    const title = request.title ?? (isSave ? 'Save' : 'Open');
    return withWindow<string[] | null>({
      title,
      size: FILE_SIZE,
      style: FILE_STYLE,
      parent,
      cancelled,
      cancelAnswer: null,
      takesWords: isSave,
      use: async (dialog) => {
        const answered = Promise.withResolvers<string[] | null>();
        let replacing = '';
        const list = async (path: string, fileName?: string) => {
          const values = [await readFolder(path, !isSave), ...(fileName === undefined ? [] : [fileName])];
          await dialog.draw(`__tavrenShowFolder(${values.map((value) => JSON.stringify(value)).join()})`);
        };
        dialog.onMessage((message) => {
          if (message.kind === 'cancelled') answered.resolve(null);
          else if (message.kind === 'list') list(message.path).catch(answered.reject);
          else if (message.kind === 'chosen') {
            const paths = message.names.map((name) => (isSave ? typedPath : join)(message.folder, name));
            const [path = message.folder] = paths;
            const folder = isFolder(path) ? path : dirname(path);
            // Whoever types a folder goes there, and whoever types one that is not there sees that.
            const isElsewhere = isSave && (folder === path || !isFolder(folder));
            if (isElsewhere) list(folder, folder === path ? view.fileName : basename(path)).catch(answered.reject);
            else if (isSave && existsSync(path) && replacing !== path) {
              replacing = path;
              dialog.draw(`__tavrenAskReplace(${JSON.stringify(basename(path))})`).catch(answered.reject);
            } else {
              if (!isSave) noteLastFolder(ports.lastFolderFile, message.folder);
              answered.resolve(paths.length > 0 ? paths : [path]);
            }
          }
        });
        await dialog.draw(callSource(drawFileBox, view));
        dialog.onEarlyKey(({ key }) => {
          if (isSave) dialog.draw(`__tavrenTypeAhead(${JSON.stringify(key)})`).catch(answered.reject);
        });
        const first = start.folder ?? (isSave ? homedir() : await lastFolderIn(ports.lastFolderFile));
        await list(first);
        void present(request.kind, dialog, answered.resolve);
        return answered.promise;
      },
    });
  }

  /** A dialog of the system takes its time, and nothing tells when it is there. What is typed until then is meant for it. */
  async function coverUntilLeft(parent: AppWindow | undefined): Promise<() => void> {
    const uncover = parent && !parent.isDestroyed() && (await ports.open()).cover(parent, () => {});
    if (!uncover) return () => {};
    const end = () => {
      clearTimeout(timer);
      stop();
      void uncover();
    };
    const timer = setTimeout(end, LONGEST_APPEARANCE_MS);
    const stop = parent.on('blur', end);
    return end;
  }

  function showFileDialog(request: FileRequest, parent = ports.windowInFront()): Promise<string[] | null> {
    const searched = (ports.env['PATH'] ?? '').split(delimiter).filter(Boolean);
    const isOwn = ports.isHeadless || ports.onDialog;
    const command = isOwn ? undefined : systemFileDialog(request, { ...ports, searched, isProgram, isFolder });
    if (!command) {
      return ask<string[] | null>(parent, null, (cancelled) => drawOwnFileDialog(request, parent, cancelled));
    }
    const given = new AbortController();
    const show = async (cancelled: Promise<void>) => {
      giveUp = () => given.abort();
      const abort = new AbortController();
      void cancelled.then(() => abort.abort());
      const { program, args, env = {}, read } = command;
      const uncover = await coverUntilLeft(parent);
      try {
        return read(await ports.run(program, args, { env, signal: abort.signal }));
      } finally {
        giveUp = undefined;
        uncover();
      }
    };
    return ask<string[] | null>(parent, null, show, given.signal);
  }

  function showPrintDialog(
    { names, preferred }: PrintQueues,
    parent = ports.windowInFront(),
  ): Promise<PrintChoice | null> {
    const view = { printers: names, preferred: names.find((name) => name === preferred) ?? names[0]! };
    return ask<PrintChoice | null>(parent, null, (cancelled) =>
      withWindow<PrintChoice | null>({
        title: 'Print',
        size: PRINT_SIZE,
        style: PRINT_STYLE,
        parent,
        cancelled,
        cancelAnswer: null,
        use: async (dialog) => {
          const answered = Promise.withResolvers<PrintChoice | null>();
          dialog.onMessage((message) => {
            if (message.kind === 'cancelled') answered.resolve(null);
            else if (message.kind === 'print' && names.includes(message.printer)) answered.resolve(message);
          });
          await dialog.fit((await dialog.draw(callSource(drawPrintBox, view))) as number);
          void present('print', dialog, () => {});
          return answered.promise;
        },
      }),
    );
  }

  return {
    isOpen: () => isShowing,
    raise: () => raise?.(true),
    showPrintDialog,
    showMessageBox,
    untilPause,
    showOpenDialog: (options, parent) => showFileDialog({ kind: 'open', ...options }, parent),
    async showSaveDialog(options, parent) {
      const paths = await showFileDialog({ kind: 'save', ...options }, parent);
      return paths?.[0] ?? null;
    },
  };
}
