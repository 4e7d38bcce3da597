/** The mail engine as a program, whose clock the test puts forward. */
import { runEngine } from '../engine/process.ts';
import { createTrialClock } from './trialClock.ts';

const clock = createTrialClock();
process.on('message', (ms: number) => {
  clock.pass(ms);
  process.send!('passed');
});
runEngine(new URL('../engine/main.ts', import.meta.url), clock);
