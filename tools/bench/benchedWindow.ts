/** The application's window with a watcher in it: tells how long a key press or a click waits for its effect. */
import { build } from 'esbuild';
import type { Application } from '../application.ts';
import { root } from '../steps.ts';

export class BenchedWindow {
  readonly application: Application;

  constructor(application: Application) {
    this.application = application;
  }

  /** Once, before anything is measured. */
  async prepare(): Promise<void> {
    const { outputFiles } = await build({
      absWorkingDir: root,
      entryPoints: ['tools/bench/mailboxPage.ts'],
      bundle: true,
      write: false,
      minify: true,
      format: 'iife',
    });
    await this.application.evaluate(`${outputFiles[0]!.text}; 0`);
  }

  /** How long it takes from the event that the work causes until its effect is painted. */
  async time(event: string, effect: string, work: () => Promise<unknown>, text = ''): Promise<number> {
    const args = [event, effect, text].map((arg) => JSON.stringify(arg)).join();
    await this.application.evaluate(`mailboxBench.watch(${args})`);
    await work();
    return this.application.evaluate<number>('mailboxBench.effect()');
  }

  /** What a key or a click waits for must also come soon on a slow machine. */
  atHalfSpeed(): Promise<unknown> {
    return this.application.act({ do: 'slowDown', times: 2 });
  }

  atFullSpeed(): Promise<unknown> {
    return this.application.act({ do: 'slowDown', times: 1 });
  }

  async frames(work: () => Promise<unknown>): Promise<number[]> {
    await this.application.evaluate('mailboxBench.recordFrames()');
    await work();
    return this.application.evaluate<number[]>('mailboxBench.recordedFrames()');
  }
}
