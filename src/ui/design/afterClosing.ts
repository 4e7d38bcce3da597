/**
 * Carries out what was chosen in a menu once the menu is gone and its button has the focus again. A dialog that opens
 * then keeps the focus, and gives it back to the button.
 */
import { useRef } from 'react';
import { claimFocus } from '../focus.ts';

export function useAfterClosing() {
  const chosenRef = useRef<(() => void) | null>(null);
  return {
    choose(action: () => void): void {
      const { fulfil } = claimFocus();
      chosenRef.current = () => fulfil(action);
    },
    onCloseAutoFocus(): void {
      const action = chosenRef.current;
      chosenRef.current = null;
      // The focus moves right after this call.
      if (action) queueMicrotask(action);
    },
  };
}
