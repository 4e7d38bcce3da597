/** The user's wish to open mail links with this application, beside what the operating system says. */
import type { MailtoDefaultClientState } from '../../../bridge/compose.ts';
import type { ProtocolClients } from '../../runtime/desktop.ts';
import type { PersistentStore } from '../settings/persistentStore.ts';

const PREFERENCE_KEY = 'mailto.preferredClient';

export type DefaultMailClient = ReturnType<typeof createDefaultMailClient>;

export function createDefaultMailClient(settings: PersistentStore, protocols: ProtocolClients) {
  async function readMailtoDefaultClientState(): Promise<MailtoDefaultClientState> {
    const isDefault = await protocols.isDefaultFor('mailto').catch(() => false);
    return { preferred: settings.get(PREFERENCE_KEY, false) === true, isDefault };
  }

  return {
    readMailtoDefaultClientState,
    /** Answers what is true afterwards, so a refusal by the operating system never looks like success. */
    async setPreferred(preferred: boolean): Promise<MailtoDefaultClientState> {
      settings.set(PREFERENCE_KEY, preferred);
      await protocols.setDefaultFor('mailto', preferred).catch((error: unknown) => {
        console.warn('[tavren-mail][mailto] the system did not change its mail application', error);
      });
      return readMailtoDefaultClientState();
    },
  };
}
