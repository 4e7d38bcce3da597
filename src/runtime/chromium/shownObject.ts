/**
 * Shows the page an object whose functions run in the runtime's own script world. A page script can call them and do
 * nothing else to them: whatever it replaces or pollutes is its own alone. Between the worlds pass only texts and
 * files, through events at a target that the two ends share.
 *
 * The host sends the source text of both functions, so they may use nothing from outside themselves.
 */
import type { createCodec } from './codec.ts';

type Anything = (...args: unknown[]) => unknown;

/** What the page builds its copy from. */
type Shape = { call: number } | { value: unknown } | { members: [name: string, shape: Shape][] };

/** Functions and files cross only as direct arguments. */
type Argument = { value: unknown } | 'function' | 'file';

type Call = [id: number, functionNumber: number, args: Argument[]];

type Told =
  | [kind: 'object', name: string, shape: Shape]
  /** What a call gave at once; the answer of a promise follows. */
  | [kind: 'value' | 'promise' | 'ending' | 'fault', value: unknown]
  | [kind: 'answer' | 'failure', call: number, value: unknown]
  /** Functions that were arguments of calls are called themselves, all with the same values. */
  | [kind: 'event', listeners: Listener[], values: unknown[]];

type Listener = [call: number, argument: number];

/** The page's end. It runs before the other one, and both before any script of the page. */
export function receiveObject(makeCodec: typeof createCodec) {
  if (window.top !== window) return;
  const { encode, decode } = makeCodec();
  const promises = new Map<number, { done: (value: unknown) => void; fail: (error: Error) => void }>();
  const argumentsOf = new Map<number, unknown[]>();
  let target: EventTarget;
  let lastCall = 0;
  let outcome: Told;

  function call(functionNumber: number, args: unknown[]): unknown {
    const id = ++lastCall;
    const described = args.map((arg): Argument => {
      if (typeof arg === 'function') return 'function';
      if (!(arg instanceof File)) return { value: arg };
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(arg);
      target.dispatchEvent(new DragEvent('file', { dataTransfer }));
      return 'file';
    });
    if (described.includes('function')) argumentsOf.set(id, args);
    const message: Call = [id, functionNumber, described];
    target.dispatchEvent(new CustomEvent('call', { detail: encode(message) }));
    const [kind, value] = outcome;
    if (kind === 'fault') throw new Error(String(value));
    if (kind === 'promise') return new Promise((done, fail) => promises.set(id, { done, fail }));
    if (kind !== 'ending') return value;
    return () => {
      if (argumentsOf.delete(id)) target.dispatchEvent(new CustomEvent('end', { detail: id }));
    };
  }

  function build(shape: Shape): unknown {
    if ('call' in shape) return (...args: unknown[]) => call(shape.call, args);
    if ('value' in shape) return shape.value;
    return Object.freeze(Object.fromEntries(shape.members.map(([name, member]) => [name, build(member)])));
  }

  function hear(told: Told) {
    switch (told[0]) {
      case 'object':
        Object.defineProperty(window, told[1], { value: build(told[2]), enumerable: true });
        break;
      case 'answer':
        promises.get(told[1])?.done(told[2]);
        promises.delete(told[1]);
        break;
      case 'failure':
        promises.get(told[1])?.fail(new Error(String(told[2])));
        promises.delete(told[1]);
        break;
      case 'event':
        for (const [id, argument] of told[1]) {
          try {
            (argumentsOf.get(id)?.[argument] as Anything | undefined)?.(...told[2]);
          } catch (error) {
            // The others are called all the same.
            reportError(error);
          }
        }
        break;
      default:
        outcome = told;
    }
  }

  window.addEventListener(
    'tavren-worlds-meet',
    (event) => {
      target = (event as MouseEvent).relatedTarget!;
      target.addEventListener('tell', (message) => hear(decode((message as CustomEvent<string>).detail) as Told));
    },
    { once: true },
  );
}

/** The runtime's end. */
export function showObject(makeCodec: typeof createCodec, name: string, object: object) {
  const { encode, decode } = makeCodec();
  const functions = new Map<number, Anything>();
  const endings = new Map<number, Anything>();
  const files: File[] = [];
  const target = new EventTarget();
  const tell = (told: Told) => target.dispatchEvent(new CustomEvent('tell', { detail: encode(told) }));

  /** Crossing costs more than most listeners do, so those that hear the same thing at once share the way. */
  let heard: { listeners: Listener[]; values: unknown[] } | undefined;
  let isCalling = false;
  function tellListener(listener: Listener, values: unknown[]) {
    if (heard && heard.values.length === values.length && heard.values.every((value, at) => value === values[at])) {
      heard.listeners.push(listener);
      return;
    }
    tellHeard();
    heard = { listeners: [listener], values };
    // What a listener is told while it is being added, it hears before the call returns.
    if (isCalling) tellHeard();
    else queueMicrotask(tellHeard);
  }
  function tellHeard() {
    const told = heard;
    heard = undefined;
    if (told) tell(['event', told.listeners, told.values]);
  }

  function shapeOf(value: unknown): Shape {
    if (typeof value === 'function') {
      functions.set(functions.size, value as Anything);
      return { call: functions.size - 1 };
    }
    if (typeof value !== 'object' || value === null) return { value };
    return { members: Object.entries(value).map(([key, member]) => [key, shapeOf(member)]) };
  }

  function carryOut([id, functionNumber, described]: Call): Told {
    const args = described.map((arg, index) => {
      if (arg === 'file') return files.shift();
      return arg === 'function' ? (...values: unknown[]) => tellListener([id, index], values) : arg.value;
    });
    const result = functions.get(functionNumber)!(...args);
    if (result instanceof Promise) {
      result.then(
        (value) => tell(['answer', id, value]),
        (error: unknown) => tell(['failure', id, error instanceof Error ? error.message : String(error)]),
      );
      return ['promise', undefined];
    }
    if (typeof result !== 'function') return ['value', result];
    endings.set(id, result as Anything);
    return ['ending', undefined];
  }

  target.addEventListener('file', (event) => void files.push((event as DragEvent).dataTransfer!.files[0]!));
  target.addEventListener('call', (event) => {
    tellHeard();
    isCalling = true;
    try {
      tell(carryOut(decode((event as CustomEvent<string>).detail) as Call));
    } catch (error) {
      tell(['fault', (error as Error).message]);
    }
    isCalling = false;
  });
  target.addEventListener('end', (event) => {
    const { detail: id } = event as CustomEvent<number>;
    endings.get(id)?.();
    endings.delete(id);
  });

  // Of all that an event can carry, only this arrives as the same object in the other world.
  window.dispatchEvent(new MouseEvent('tavren-worlds-meet', { relatedTarget: target }));
  tell(['object', name, shapeOf(object)]);
}
