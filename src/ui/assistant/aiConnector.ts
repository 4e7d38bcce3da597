/** The assistant as this page has it now. Where there is none, nothing is asked, and the views say so. */
import { useSyncExternalStore } from 'react';
import type { TavrenConnector } from '../../connector/connector.ts';
import type { Entitlement } from '../../connector/session.ts';
import { createStore } from '../createStore.ts';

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
