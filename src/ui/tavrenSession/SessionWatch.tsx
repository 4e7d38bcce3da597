/** Keeps what the window knows of the sign-in to Tavren true, whatever else is open. It draws nothing. */
import { useTavrenSession } from './tavrenSession.ts';

export function SessionWatch() {
  useTavrenSession();
  return null;
}
