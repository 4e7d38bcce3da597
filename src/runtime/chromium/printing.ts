/**
 * Prints documents and makes PDFs of them. A document is written into an empty page: it has no address, which the
 * browser would cut off at 2 MB and remember, and the page belongs to a private session, which leaves nothing behind.
 */
import { readFile } from 'node:fs/promises';
import type { AppWindow, PrintDocument, Printing, PrintResult } from '../desktop.ts';
import { evaluate, type Json, type Session } from './devtools.ts';
import { navigate } from './navigate.ts';
import { printOnQueue, readPrintQueues, type PrintChoice, type PrintQueues } from './printQueues.ts';
import type { RunProgram } from './programs.ts';
import { callSource } from './source.ts';
import type { Windows } from './windows.ts';

export interface PrintingPorts {
  isHeadless: boolean;
  /** The browser that shows windows. */
  open(): Promise<Windows>;
  /** One that draws pages without a window. */
  useUnseen<Result>(job: (windows: Windows) => Promise<Result>): Promise<Result>;
  /** The window that the user prints from. */
  focused(): AppWindow | undefined;
  appName: string;
  platform: NodeJS.Platform;
  run: RunProgram;
  /** Null when the user cancelled. */
  choose(queues: PrintQueues, parent: AppWindow | undefined): Promise<PrintChoice | null>;
}

/** The system's dialog needs a window to belong to. One so small lies hidden below it. */
const WINDOW_SIZE = { width: 500, height: 160 };
/** Characters that travel to the page at once; the browser takes several times as long for larger pieces. */
const PIECE_LENGTH = 250_000;

const TOO_LONG = 'too_long';
/** Some thousand pages, in pixels. With more the browser works for minutes and then gives up, or ends. */
const MOST_HEIGHT = 3_000_000;
const STEP_WITHIN_MS = 60_000;

/** Gives up on what a document keeps busy; closing the page ends it. */
async function inTime<Result>(step: Promise<Result>): Promise<Result> {
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(() => late.reject(new Error(TOO_LONG)), STEP_WITHIN_MS);
  try {
    return await Promise.race([step, late.promise]);
  } finally {
    clearTimeout(timer);
  }
}

/** Where a document names no paper, it gets what lies in the printers of the user's country. In inches. */
const LETTER_COUNTRIES = new Set('BZ CA CL CO CR GT MX NI PA PH PR SV US VE'.split(' '));
const LETTER = { paperWidth: 8.5, paperHeight: 11 };
const A4 = { paperWidth: 8.27, paperHeight: 11.69 };

function paperFor(language: string) {
  const { region = '' } = new Intl.Locale(language).maximize();
  return LETTER_COUNTRIES.has(region) ? LETTER : A4;
}

declare global {
  var tavrenPrintParts: string[];
}

/** Runs beside the page. Answers how high the document is. */
async function finishDocument(isMade: boolean): Promise<number> {
  const text = tavrenPrintParts.join('');
  const made = isMade ? makePrintDocument(text) : undefined;
  document.write(made?.html ?? text);
  document.close();
  made?.onParsed();
  if (document.readyState !== 'complete') {
    await new Promise((done) => window.addEventListener('load', done, { once: true }));
  }
  made?.onLoaded();
  return document.documentElement.scrollHeight;
}

/**
 * Runs in the page and answers whether the user chose to print. The system's dialog opens over a page that is laid out
 * for paper already. Only for a chosen printer it is laid out once more, and then it hears of its new medium.
 */
function printPage(): boolean {
  let isPrinted = false;
  const paper = matchMedia('print');
  paper.addEventListener('change', () => (isPrinted = true));
  // The dialog offers no choice for backgrounds.
  document.documentElement.style.printColorAdjust = 'exact';
  window.print();
  return isPrinted;
}

interface PrintPage {
  session: Session;
  /** Runs beside the document, whose own scripts are off. */
  run(expression: string): Promise<unknown>;
}

async function openPage(session: Session, frameId: string): Promise<PrintPage> {
  session.on('Fetch.requestPaused', ({ requestId, request }: Json) => {
    if (/^(data|about):/i.test(request.url)) session.tell('Fetch.continueRequest', { requestId });
    else session.tell('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
  });
  await Promise.all([
    session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
    session.send('Emulation.setScriptExecutionDisabled', { value: true }),
  ]);
  session.tell('Runtime.runIfWaitingForDebugger');
  await navigate(session, 'about:blank');
  const { executionContextId } = await session.send('Page.createIsolatedWorld', { frameId });
  return { session, run: (expression) => evaluate(session, expression, executionContextId as number) };
}

async function writeDocument({ run }: PrintPage, wanted: PrintDocument) {
  const { script, data } = typeof wanted === 'string' ? { script: '', data: wanted } : wanted;
  await run(`${script}\n;globalThis.tavrenPrintParts = [];0`);
  const sent: Promise<unknown>[] = [];
  for (let at = 0; at < data.length; at += PIECE_LENGTH) {
    sent.push(run(`tavrenPrintParts.push(${JSON.stringify(data.slice(at, at + PIECE_LENGTH))})`));
  }
  await Promise.all(sent);
  const height = (await inTime(run(callSource(finishDocument, script !== '')))) as number;
  if (height > MOST_HEIGHT) throw new Error(TOO_LONG);
}

/** On Linux the browser borrows GTK's dialog. Without it, whoever prints is told at once that the user cancelled. */
async function hasSystemDialog({ browser }: Windows): Promise<boolean> {
  const { processInfo } = await browser.send('SystemInfo.getProcessInfo');
  const { id } = processInfo.find(({ type }: Json) => type === 'browser');
  const maps = await readFile(`/proc/${id}/maps`, 'utf8').catch(() => undefined);
  return maps === undefined || maps.includes('/libgtk-');
}

export function createPrinting(ports: PrintingPorts): Printing {
  const { open, useUnseen, focused, run: runProgram } = ports;
  let needsOwnDialog = ports.isHeadless;

  async function withDocument<Result>(
    windows: Windows,
    wanted: PrintDocument,
    use: (page: PrintPage) => Promise<Result>,
  ) {
    const { session, targetId, close } = await windows.openPrivateTarget(WINDOW_SIZE, focused()?.bounds());
    try {
      const page = await openPage(session, targetId);
      await writeDocument(page, wanted);
      return await use(page);
    } finally {
      close();
    }
  }

  const toPdf = (wanted: PrintDocument) =>
    useUnseen((windows) =>
      withDocument(windows, wanted, async ({ session, run }) => {
        const paper = paperFor((await run('navigator.language')) as string);
        const options = { ...paper, printBackground: true, preferCSSPageSize: true };
        const { data } = await inTime(session.send('Page.printToPDF', options));
        return Buffer.from(data as string, 'base64');
      }),
    );

  /** Undefined where the system has no dialog. */
  async function printInSystemDialog(wanted: PrintDocument): Promise<PrintResult | undefined> {
    const parent = focused();
    const windows = await open();
    try {
      if (await withDocument(windows, wanted, ({ run }) => run(callSource(printPage)))) return { ok: true };
    } finally {
      if (parent && !parent.isDestroyed()) parent.focus();
    }
    if (ports.platform !== 'linux' || (await hasSystemDialog(windows))) return { ok: false, reason: 'canceled' };
    return undefined;
  }

  async function printInOwnDialog(wanted: PrintDocument): Promise<PrintResult> {
    const queues = await readPrintQueues(runProgram);
    if (queues.names.length === 0) return { ok: false, reason: 'no_printer' };
    const choice = await ports.choose(queues, focused());
    if (!choice) return { ok: false, reason: 'canceled' };
    const refusal = await printOnQueue(runProgram, await toPdf(wanted), ports.appName, choice);
    if (!refusal) return { ok: true };
    console.error('The system did not take what was printed:', refusal);
    return { ok: false, reason: 'print_failed' };
  }

  return {
    async print(wanted) {
      const result = needsOwnDialog ? undefined : await printInSystemDialog(wanted);
      if (result) return result;
      needsOwnDialog = true;
      return printInOwnDialog(wanted);
    },
    toPdf,
  };
}
