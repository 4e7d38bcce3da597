/**
 * Prints documents and makes PDFs of them. A document is written into an empty page: it has no address, which the
 * browser would cut off at 2 MB and remember, and the page belongs to a private session, which leaves nothing behind.
 */
import type { AppWindow, Printing } from '../desktop.ts';
import { evaluate, type Json, type Session } from './devtools.ts';
import { navigate } from './navigate.ts';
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
}

/** The system's dialog needs a window to belong to. One so small lies hidden below it. */
const WINDOW_SIZE = { width: 500, height: 160 };
/** Characters that travel to the page at once; the browser takes several times as long for larger pieces. */
const PIECE_LENGTH = 250_000;

/** Where a document names no paper, it gets what lies in the printers of the user's country. In inches. */
const LETTER_COUNTRIES = new Set('BZ CA CL CO CR GT MX NI PA PH PR SV US VE'.split(' '));
const LETTER = { paperWidth: 8.5, paperHeight: 11 };
const A4 = { paperWidth: 8.27, paperHeight: 11.69 };

function paperFor(language: string) {
  const { region = '' } = new Intl.Locale(language).maximize();
  return LETTER_COUNTRIES.has(region) ? LETTER : A4;
}

/** Runs in the page. */
function finishDocument(): Promise<void> {
  document.close();
  return new Promise((done) => {
    if (document.readyState === 'complete') done();
    else window.addEventListener('load', () => done());
  });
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

async function writeDocument({ run }: PrintPage, html: string) {
  for (let at = 0; at < html.length; at += PIECE_LENGTH) {
    await run(`document.write(${JSON.stringify(html.slice(at, at + PIECE_LENGTH))})`);
  }
  await run(callSource(finishDocument));
}

export function createPrinting({ isHeadless, open, useUnseen, focused }: PrintingPorts): Printing {
  async function withDocument<Result>(windows: Windows, html: string, use: (page: PrintPage) => Promise<Result>) {
    const { session, targetId, close } = await windows.openPrivateTarget(WINDOW_SIZE, focused()?.bounds());
    try {
      const page = await openPage(session, targetId);
      await writeDocument(page, html);
      return await use(page);
    } finally {
      close();
    }
  }

  return {
    async print(html) {
      if (isHeadless) return { ok: false, reason: 'no_display' };
      const parent = focused();
      try {
        const isPrinted = await withDocument(await open(), html, ({ run }) => run(callSource(printPage)));
        return isPrinted ? { ok: true } : { ok: false, reason: 'canceled' };
      } finally {
        if (parent && !parent.isDestroyed()) parent.focus();
      }
    },
    toPdf: (html) =>
      useUnseen((windows) =>
        withDocument(windows, html, async ({ session, run }) => {
          const paper = paperFor((await run('navigator.language')) as string);
          const options = { ...paper, printBackground: true, preferCSSPageSize: true };
          const { data } = await session.send('Page.printToPDF', options);
          return Buffer.from(data as string, 'base64');
        }),
      ),
  };
}
