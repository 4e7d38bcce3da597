/** Adds a mailbox to a fresh application and puts the cursor on its first conversation. */
import type { AccountConfig } from '../../src/engine/accounts.ts';
import type { Application } from '../application.ts';

export async function showMailbox(application: Application, account: AccountConfig): Promise<void> {
  await application.ready();
  // Listens before the account is added, so that an early idle state is not missed. The closing 0
  // lets this call return at once; the promise as its result would be waited for, as happens
  // below.
  await application.evaluate(`globalThis.synchronised = new Promise((done) => tavren.live.onEngineEvent((event) => {
    if (event.event === 'sync_status' && event.state.state === 'idle') done(true);
  })); 0`);
  const isAdded = await application.evaluate(`tavren.accounts.add(${JSON.stringify(account)}).then(({ ok }) => ok)`);
  if (!isAdded) throw new Error('the mailbox could not be added');
  await application.evaluate('synchronised');
  // The comma makes the second part the result: each try clicks the button if it is there, then
  // asks whether a row has appeared.
  await application.until(
    `[...document.querySelectorAll('button')].find((button) => button.innerText.includes('Open mail'))?.click(),
    document.querySelector('[role=option]') !== null`,
  );
  await application.settled();
  await application.evaluate(`document.querySelector('[role=listbox]').focus()`);
  await application.press('Home');
}
