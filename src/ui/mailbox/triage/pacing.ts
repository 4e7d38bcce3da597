/** Lets long work go on without holding up the window. */

const SLICE_MS = 8;

/** Unlike a timer, it is not slowed down while the window is in the background. */
function nextTurn(): Promise<void> {
  return new Promise((done) => {
    const { port1, port2 } = new MessageChannel();
    port1.addEventListener('message', () => {
      port1.close();
      done();
    });
    port1.start();
    port2.postMessage(null);
  });
}

export function createPace(now: () => number = () => performance.now()) {
  let beganAt = now();
  return {
    isSpent: () => now() - beganAt > SLICE_MS,
    async rest(): Promise<void> {
      await nextTurn();
      beganAt = now();
    },
  };
}
