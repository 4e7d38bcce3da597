/** Shows an address in a page of the runtime's own and waits until exactly that document has loaded. */
import type { Session } from './devtools.ts';

export async function navigate(session: Session, url: string): Promise<void> {
  const loaded = new Set<string>();
  const { promise, resolve } = Promise.withResolvers<void>();
  let wanted: string | undefined;
  // The event may come before the answer that says which document it is about.
  const end = session.on('Page.lifecycleEvent', ({ name, loaderId }) => {
    if (name !== 'load') return;
    loaded.add(loaderId as string);
    if (loaderId === wanted) resolve();
  });
  // Escape stops a page that loads. What is there of it by then has to do, or it would never end.
  const endStopped = session.on('Page.frameStoppedLoading', () => wanted !== undefined && resolve());
  try {
    await session.send('Page.enable');
    await session.send('Page.setLifecycleEventsEnabled', { enabled: true });
    const { loaderId, errorText } = await session.send('Page.navigate', { url });
    if (errorText) throw new Error(`The page did not load: ${errorText}`);
    wanted = loaderId as string;
    if (!loaded.has(wanted)) await promise;
  } finally {
    end();
    endStopped();
    session.tell('Page.setLifecycleEventsEnabled', { enabled: false });
  }
}
