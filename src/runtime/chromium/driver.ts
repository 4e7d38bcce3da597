/** Works a window as a user would, with a real mouse and real keys: for journeys, try-outs and tests. */
import { setTimeout as sleep } from 'node:timers/promises';
import { parseAccelerator } from './accelerators.ts';
import { ignoreGone, type Session } from './devtools.ts';
import { readFocus } from './spoken.ts';

export interface WindowDriver {
  /** Clicks the middle of the first element that matches, after scrolling to it. */
  click(selector: string, button?: 'left' | 'right'): Promise<void>;
  /** Moves the mouse there, over the page. */
  pointAt(selector: string): Promise<void>;
  /** At one place, whatever the first click changes there. */
  clickTwice(selector: string, pauseMs: number): Promise<void>;
  /** Holds the mouse down on it until `end` has settled, and slips a little like any hand. */
  hold(selector: string, end: () => Promise<void>): Promise<void>;
  /** Writes into whatever has the focus. */
  type(text: string): Promise<void>;
  /** A key with its modifiers, for example "Enter" or "Ctrl+Shift+U". */
  press(keys: string): Promise<void>;
  /** Takes the first element that matches to another one, with the mouse. */
  drag(from: string, to: string): Promise<void>;
  /** What a screen reader says of the place that has the keyboard. */
  spoken(): Promise<string>;
  dropFiles(selector: string, paths: string[]): Promise<void>;
  chooseFiles(selector: string, paths: string[]): Promise<void>;
  /** What the page still uses after its garbage is gone, its documents included. */
  heapBytes(): Promise<number>;
  /** Lets the page work as on a processor that is so many times slower. */
  slowDown(times: number): Promise<unknown>;
  /** Ends the page's process, as a fault in the browser would. */
  crash(): void;
  /** The browser's own reload, as by a key that the page never sees. */
  reload(): void;
}

const KEY_CODES: Record<string, [key: string, code: number]> = {
  backspace: ['Backspace', 8],
  tab: ['Tab', 9],
  enter: ['Enter', 13],
  escape: ['Escape', 27],
  ' ': [' ', 32],
  pageup: ['PageUp', 33],
  pagedown: ['PageDown', 34],
  end: ['End', 35],
  home: ['Home', 36],
  arrowleft: ['ArrowLeft', 37],
  arrowup: ['ArrowUp', 38],
  arrowright: ['ArrowRight', 39],
  arrowdown: ['ArrowDown', 40],
  delete: ['Delete', 46],
};

/** Of the keys that write neither letters nor space: what they write alone and with Shift, their code and their place. */
const SIGNS: readonly (readonly [signs: string, code: number, place: string])[] = [
  ...Array.from(')!@#$%^&*(', (sign, digit) => [`${digit}${sign}`, 48 + digit, `Digit${digit}`] as const),
  [';:', 186, 'Semicolon'],
  ['=+', 187, 'Equal'],
  [',<', 188, 'Comma'],
  ['-_', 189, 'Minus'],
  ['.>', 190, 'Period'],
  ['/?', 191, 'Slash'],
  ['`~', 192, 'Backquote'],
  ['[{', 219, 'BracketLeft'],
  ['\\|', 220, 'Backslash'],
  [']}', 221, 'BracketRight'],
  [`'"`, 222, 'Quote'],
];

/** The key that is pressed for it on a US keyboard. */
function keyOf(name: string, isShifted: boolean): { key: string; code: number; place: string; shift: boolean } {
  const sign = SIGNS.find(([signs]) => signs.includes(name));
  if (sign) {
    const [signs, code, place] = sign;
    const shift = isShifted || signs[1] === name;
    return { key: signs[shift ? 1 : 0]!, code, place, shift };
  }
  const upper = name.toUpperCase();
  if (/^f\d+$/.test(name)) return { key: upper, code: 111 + Number(name.slice(1)), place: upper, shift: isShifted };
  const [key, code] = KEY_CODES[name] ?? [isShifted ? upper : name, upper.charCodeAt(0)];
  return { key, code, place: /^[a-z]$/.test(name) ? `Key${upper}` : key, shift: isShifted };
}

function keyEvent(keys: string, platform: NodeJS.Platform) {
  const wanted = parseAccelerator(keys, platform);
  if (!wanted) throw new Error(`There is no key "${keys}"`);
  const { ctrl, meta, alt } = wanted;
  const { key, code, place, shift } = keyOf(wanted.key, wanted.shift);
  const modifiers = Number(alt) + 2 * Number(ctrl) + 4 * Number(meta) + 8 * Number(shift);
  const isText = !ctrl && !meta && !alt && (key.length === 1 || key === 'Enter');
  const text = isText ? { text: key === 'Enter' ? '\r' : key } : {};
  return { key, code: place, windowsVirtualKeyCode: code, modifiers, ...text };
}

export async function pressKeys(session: Session, keys: string, platform: NodeJS.Platform) {
  const { text, ...event } = keyEvent(keys, platform);
  const down = { type: text ? 'keyDown' : 'rawKeyDown', ...event, text };
  // The key's effect may close the window, even before the browser answers.
  await session.send('Input.dispatchKeyEvent', down).catch(ignoreGone);
  session.tell('Input.dispatchKeyEvent', { type: 'keyUp', ...event });
}

export async function clickAt(
  session: Session,
  at: { x: number; y: number; timestamp?: number },
  button: 'left' | 'right' = 'left',
  clickCount = 1,
) {
  const event = { ...at, button, clickCount };
  await session.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...at });
  await session.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...event });
  session.tell('Input.dispatchMouseEvent', { type: 'mouseReleased', ...event });
}

export function createDriver(session: Session, platform: NodeJS.Platform): WindowDriver {
  async function find(selector: string) {
    const expression = `document.querySelector(${JSON.stringify(selector)})`;
    const { result } = await session.send('Runtime.evaluate', { expression });
    if (!result.objectId) throw new Error(`The page shows nothing that matches "${selector}"`);
    return result.objectId as string;
  }
  async function middleOf(selector: string) {
    const objectId = await find(selector);
    const { result } = await session.send('Runtime.callFunctionOn', {
      objectId,
      returnByValue: true,
      functionDeclaration: `function() {
        this.scrollIntoView({ block: 'nearest', inline: 'nearest' });
        const { x, y, width, height } = this.getBoundingClientRect();
        return { x: x + width / 2, y: y + height / 2 };
      }`,
    });
    return result.value as { x: number; y: number };
  }
  async function dropAt(at: { x: number; y: number }, data: object) {
    for (const type of ['dragEnter', 'dragOver', 'drop']) {
      await session.send('Input.dispatchDragEvent', { type, ...at, data });
      // Until the page has said that it takes the data, a drop only ends the drag.
      await session.send('Runtime.evaluate', { expression: 'new Promise(requestAnimationFrame)', awaitPromise: true });
    }
  }
  return {
    click: async (selector, button) => clickAt(session, await middleOf(selector), button),
    async pointAt(selector) {
      const { x, y } = await middleOf(selector);
      for (const at of [
        { x: x - 4, y },
        { x, y },
      ]) {
        await session.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...at });
      }
    },
    async clickTwice(selector, pauseMs) {
      const place = await middleOf(selector);
      // As the hand makes it, however long a busy browser takes for the first one.
      const timestamp = Date.now() / 1000;
      await clickAt(session, { ...place, timestamp });
      await sleep(pauseMs);
      await clickAt(session, { ...place, timestamp: timestamp + pauseMs / 1000 }, 'left', 2);
    },
    async hold(selector, end) {
      const place = await middleOf(selector);
      const held = { button: 'left', buttons: 1, clickCount: 1 };
      await session.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...place });
      await session.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...place, ...held });
      const beside = { ...place, y: place.y - 40 };
      await session.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...beside, ...held });
      await end();
      const release = { type: 'mouseReleased', ...beside, button: 'left', clickCount: 1 };
      await session.send('Input.dispatchMouseEvent', release);
    },
    async type(text) {
      await session.send('Input.insertText', { text });
    },
    press: (keys) => pressKeys(session, keys, platform),
    async drag(from, to) {
      const start = await middleOf(from);
      const held = { button: 'left', buttons: 1, clickCount: 1 };
      // The system's own drag would take no part in this.
      await session.send('Input.setInterceptDrags', { enabled: true });
      let stop = () => {};
      const begun = new Promise<object>((done) => {
        stop = session.on('Input.dragIntercepted', ({ data }) => done(data as object));
      });
      await session.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...start });
      await session.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...start, ...held });
      for (const moved of [4, 12]) {
        session.tell('Input.dispatchMouseEvent', { type: 'mouseMoved', ...start, x: start.x + moved, ...held });
      }
      const data = await begun;
      stop();
      const end = await middleOf(to);
      await dropAt(end, data);
      await session.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...end, button: 'left', clickCount: 1 });
      await session.send('Input.setInterceptDrags', { enabled: false });
    },
    spoken: () => readFocus(session),
    async dropFiles(selector, paths) {
      await dropAt(await middleOf(selector), { items: [], files: paths, dragOperationsMask: 1 });
    },
    async chooseFiles(selector, paths) {
      await session.send('DOM.setFileInputFiles', { files: paths, objectId: await find(selector) });
    },
    async heapBytes() {
      await session.send('HeapProfiler.collectGarbage');
      const { usedSize, embedderHeapUsedSize = 0, backingStorageSize = 0 } = await session.send('Runtime.getHeapUsage');
      return usedSize + embedderHeapUsedSize + backingStorageSize;
    },
    slowDown: (times) => session.send('Emulation.setCPUThrottlingRate', { rate: times }),
    crash: () => session.tell('Page.crash'),
    reload: () => session.tell('Page.reload'),
  };
}
