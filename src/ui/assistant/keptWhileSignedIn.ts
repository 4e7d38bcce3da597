import type { TavrenConnector } from '../../connector/connector.ts';

/**
 * What outlives a closed Digest, though not the sign-in. Who undoes an action tells them apart: that stays the same while
 * only the user's own Claude comes or goes.
 */
export function keptWhileSignedIn<Kept>(create: (connector: TavrenConnector) => Kept) {
  const all = new WeakMap<TavrenConnector['actionUndo'], Kept>();
  return (connector: TavrenConnector): Kept => {
    const kept = all.get(connector.actionUndo) ?? create(connector);
    all.set(connector.actionUndo, kept);
    return kept;
  };
}

let lastKey = 0;
/** For views that must not show the next person what they hold of the one before, nor after an erase what was erased. */
export const signInKeyOf = keptWhileSignedIn(() => ++lastKey);
