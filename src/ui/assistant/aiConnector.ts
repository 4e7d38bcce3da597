/** The assistant as this page has it now. Where there is none, nothing is asked, and the views say so. */
import { useSyncExternalStore } from 'react';
import { disconnectedConnector, type TavrenConnector } from '../../connector/connector.ts';
import type { Entitlement } from '../../connector/session.ts';
import { createStore, until } from '../createStore.ts';

export interface Assistant {
  /** It stays the same while only the sign-in behind it is renewed: whoever follows it would ask anew each time. */
  connector?: TavrenConnector;
  /** What the user may have done in other services. */
  entitlements: readonly Entitlement[];
  /** Only the cloud transcribes, previews and undoes. */
  hasCloud: boolean;
  /** It may be asked, and the user pays for each answer. */
  hasOwnClaude?: boolean;
  /** False for a moment after the page's start. */
  isKnown: boolean;
}

export const assistantOfPage = createStore<Assistant>({
  entitlements: [],
  hasCloud: false,
  isKnown: false,
});

export const useAssistant = (): Assistant => useSyncExternalStore(assistantOfPage.subscribe, assistantOfPage.snapshot);

/** For who asks whichever assistant there is. Right after a start that is not known yet. */
export const anyAssistant: Pick<TavrenConnector, 'commandInterpret'> = {
  async commandInterpret(request) {
    await until(() => assistantOfPage.snapshot().isKnown, [assistantOfPage.subscribe]);
    const { connector = disconnectedConnector() } = assistantOfPage.snapshot();
    return connector.commandInterpret(request);
  },
};
