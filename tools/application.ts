/** The whole application in a process of its own, worked from outside: for journeys, the try-out and the benchmark. */
import { fork, type ChildProcess, type ForkOptions } from 'node:child_process';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { PERSISTENT_STORE_OPTIONS } from '../src/main/settings/persistentStore.ts';
import { root } from './steps.ts';

export interface ApplicationStart {
  userData: string;
  /** The bundled pages and bridge. */
  programFolder: string;
  /** Opens real windows instead of unseen ones. */
  isVisible: boolean;
  argv: string[];
  /** Everything that pages are told is written there. */
  toldFile?: string;
}

export interface OpenOptions extends Partial<ApplicationStart> {
  userData: string;
  among?: ForkOptions;
  isFirstRun?: boolean;
}

export type ApplicationAction =
  | { do: 'evaluate'; expression: string }
  | { do: 'capture' }
  | { do: 'click'; selector: string }
  | { do: 'pointAt'; selector: string }
  | { do: 'clickTwice'; selector: string; pauseMs: number }
  /** Until the page's answer to the expression is truthy. */
  | { do: 'hold'; selector: string; until: string }
  | { do: 'type'; text: string }
  | { do: 'press'; keys: string }
  | { do: 'drag'; from: string; to: string }
  | { do: 'dropFiles'; selector: string; paths: string[] }
  /** For the browser's own file dialog, which nobody can work. */
  | { do: 'chooseFiles'; selector: string; paths: string[] }
  /** From now on all this is done in another window. The first that opened is 0. */
  | { do: 'turnTo'; window: number }
  | { do: 'closeWindow' }
  | { do: 'crashPage' }
  | { do: 'dialogText' }
  /** What a screen reader says of the place that has the keyboard, in the window or in the last dialog. */
  | { do: 'spoken' }
  | { do: 'dialogSpoken' }
  | { do: 'answerDialog'; button: string }
  | { do: 'chooseInDialog'; paths: string[] }
  | { do: 'captureDialog' }
  | { do: 'memory' }
  | { do: 'heap' }
  | { do: 'slowDown'; times: number }
  /** The longest time, in ms, for which the main process answered nobody since it was last asked this. */
  | { do: 'longestBlock' }
  /** From now on the channel answers with a text of that length. */
  | { do: 'answerAlike'; channel: string; characters: number }
  /** As a mail tool of the assistant does, with its arguments. */
  | { do: 'searchMail'; toolArgs: unknown }
  /** As if the user had locked the keychain, or unlocked it again. */
  | { do: 'lockKeychain'; isLocked: boolean }
  | { do: 'quit' };

export type ApplicationReply = { id: number; ok: true; value: unknown } | { id: number; ok: false; message: string };

const FOCUSED_NAME = `(({ activeElement: at }) => at.ariaLabel ?? (at.labels?.[0] ?? at).innerText.split('\\n')[0])(document)`;

function passFirstRun(userData: string): void {
  const path = join(userData, `${PERSISTENT_STORE_OPTIONS.name}.json`);
  if (existsSync(path)) return;
  mkdirSync(userData, { recursive: true, mode: 0o700 });
  writeFileSync(path, '{ "settings.onboardingCompleted": true }\n', { mode: PERSISTENT_STORE_OPTIONS.configFileMode });
}

export class Application {
  readonly process: ChildProcess;
  /** What the program printed, for the message of a failed test. */
  output = '';
  #waiting = new Map<number, { done: (value: unknown) => void; fail: (error: Error) => void }>();
  #lastId = 0;

  private constructor(host: string, start: ApplicationStart, among: ForkOptions) {
    this.process = fork(host, [JSON.stringify(start)], {
      ...among,
      serialization: 'advanced',
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    });
    for (const stream of [this.process.stdout, this.process.stderr]) {
      stream?.on('data', (chunk: Buffer) => (this.output += chunk.toString()));
    }
    this.process.on('message', (reply: ApplicationReply) => {
      const waiter = this.#waiting.get(reply.id);
      this.#waiting.delete(reply.id);
      if (reply.ok) waiter?.done(reply.value);
      else waiter?.fail(new Error(reply.message));
    });
    this.process.on('exit', (code) => {
      for (const { fail } of this.#waiting.values()) fail(new Error(`the application ended (${code}): ${this.output}`));
      this.#waiting.clear();
    });
  }

  /**
   * `host` runs the program from its sources, unless a bundle of `applicationHost.ts` is named. `among` are the
   * `forkOptions` of the providers that it is to meet. A new profile is past its introduction, unless `isFirstRun` asks
   * for that.
   */
  static async open(
    { among = {}, isFirstRun = false, ...start }: OpenOptions,
    host = join(root, 'tools', 'applicationHost.ts'),
  ): Promise<Application> {
    if (!isFirstRun) passFirstRun(start.userData);
    const programFolder = join(root, 'dist', 'main');
    const application = new Application(host, { programFolder, isVisible: false, argv: [], ...start }, among);
    await new Promise((done, fail) => application.#waiting.set(0, { done, fail }));
    return application;
  }

  act(action: ApplicationAction): Promise<unknown> {
    const id = ++this.#lastId;
    return new Promise((done, fail) => {
      this.#waiting.set(id, { done, fail });
      this.process.send({ id, action });
    });
  }

  /** Runs an expression in the page, awaited; `tavren` is the bridge there. */
  evaluate<Value = unknown>(expression: string): Promise<Value> {
    return this.act({ do: 'evaluate', expression }) as Promise<Value>;
  }

  async press(...keys: string[]): Promise<void> {
    for (const key of keys) await this.act({ do: 'press', keys: key });
  }

  /** Writes over whatever the field with the focus holds. */
  async type(text: string): Promise<void> {
    await this.press('Ctrl+A');
    await this.act({ do: 'type', text });
  }

  /**
   * Presses a key until the control with this name has the focus. Fails where the keyboard never leads, also once all that
   * is still on its way had time to come.
   */
  async goTo(name: string, key = 'Tab'): Promise<void> {
    const patience = Date.now() + 10_000;
    for (let presses = 0; presses < 60 || Date.now() < patience; presses++) {
      await this.press(key);
      // Menus move the focus a moment after the key.
      await sleep(key === 'Tab' ? 0 : 30);
      if ((await this.evaluate(FOCUSED_NAME)) === name) return;
    }
    throw new Error(`${key} never leads to "${name}"\nthe window says:\n${await this.text()}`);
  }

  /** A new letter to Joerg, with the cursor in its text. */
  async writeLetter(subject: string): Promise<void> {
    await this.press('g', 'i', '/', 'Escape');
    await this.until(`document.activeElement.matches('[role=listbox]')`);
    await this.press('c');
    await this.untilFocusOn('To');
    await this.act({ do: 'type', text: 'joerg@two.example' });
    await this.press('Enter');
    await this.goTo('Subject');
    await this.act({ do: 'type', text: subject });
    await this.goTo('Message body');
    await this.act({ do: 'type', text: `All of ${subject}` });
  }

  /** Reviews the letter that is being written, up to the question that only the user can answer. */
  async askToSend(): Promise<string> {
    await this.press('Ctrl+Enter');
    await this.untilFocusOn('Back to editing');
    await this.goTo('Send…');
    await this.press('Enter');
    return this.untilAsked(/Send this message\?/);
  }

  async send(): Promise<void> {
    await this.askToSend();
    await this.act({ do: 'answerDialog', button: 'Send' });
  }

  async addMailbox(account: object): Promise<void> {
    const { ok, error } = await this.evaluate<{ ok: boolean; error?: string }>(
      `tavren.accounts.add(${JSON.stringify(account)})`,
    );
    if (!ok) throw new Error(`the mailbox was not added: ${error}`);
  }

  /** Opens the conversation with this subject, wherever it stands in the list. */
  async openConversation(subject: string): Promise<void> {
    await this.untilShown(subject);
    await this.evaluate(`document.querySelector('[role=listbox]').focus()`);
    await this.press('Home');
    const isThere = `document.getElementById(document.activeElement.getAttribute('aria-activedescendant'))?.innerText.includes(${JSON.stringify(subject)})`;
    for (let steps = 0; !(await this.evaluate(isThere)); steps++) {
      if (steps === 40) throw new Error(`the keyboard never reaches "${subject}"`);
      await this.press('j');
    }
    await this.press('Enter');
    await this.until(`document.querySelector('article')?.ariaLabel === ${JSON.stringify(`Conversation: ${subject}`)}`);
  }

  /** Waits until the control with this name has the focus. */
  untilFocusOn(name: string): Promise<boolean> {
    return this.until<boolean>(`${FOCUSED_NAME} === ${JSON.stringify(name)}`);
  }

  /** Everything that a user can read in the window. */
  text(): Promise<string> {
    return this.evaluate<string>("document.body?.innerText ?? ''");
  }

  picture(): Promise<Buffer> {
    return this.act({ do: 'capture' }) as Promise<Buffer>;
  }

  /** Waits until the page's answer to the expression is truthy, and gives it. */
  async until<Value = unknown>(expression: string, { withinMs = 90_000 } = {}): Promise<Value> {
    const deadline = Date.now() + withinMs;
    for (;;) {
      const value = await this.evaluate<Value>(expression).catch((error: unknown) => {
        // Between two documents, and after a crash, nobody answers for a moment.
        if (Date.now() > deadline) throw error;
      });
      if (value) return value;
      if (Date.now() > deadline) {
        throw new Error(
          `not within ${withinMs} ms: ${expression}\nthe window says:\n${await this.text()}\n${this.output}`,
        );
      }
      await sleep(25);
    }
  }

  /** Waits until the window has stopped changing. */
  async settled({ withinMs = 60_000 } = {}): Promise<void> {
    const deadline = Date.now() + withinMs;
    let last = '';
    for (let sameSince = Date.now(); Date.now() - sameSince < 1500; await sleep(100)) {
      const now = await this.text();
      if (now !== last) [last, sameSince] = [now, Date.now()];
      if (Date.now() > deadline) throw new Error(`the window never came to rest:\n${now}`);
    }
  }

  /** Waits until the page shows something and its bridge is there. */
  async ready(): Promise<void> {
    await this.until('globalThis.tavren && document.body?.innerText');
  }

  /** Waits for a dialog that says this, and gives all that it says. */
  async untilAsked(words: RegExp): Promise<string> {
    for (const deadline = Date.now() + 60_000; ; await sleep(50)) {
      const answer = await this.act({ do: 'dialogText' }).catch(() => null);
      const text = typeof answer === 'string' ? answer : '';
      if (words.test(text)) return text;
      if (Date.now() > deadline) throw new Error(`no dialog says ${words}; the last says: ${text}\n${this.output}`);
    }
  }

  untilShown(words: string, options?: { withinMs?: number }): Promise<boolean> {
    return this.until<boolean>(`document.body?.innerText.includes(${JSON.stringify(words)})`, options);
  }

  async quit(): Promise<void> {
    if (this.process.exitCode !== null) return;
    const ended = new Promise((done) => this.process.once('exit', done));
    this.act({ do: 'quit' }).catch(() => {
      // The process is gone before it can answer.
    });
    await ended;
  }
}
