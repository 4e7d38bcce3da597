/** By which addresses the owner of a calendar invites, and is invited. */

export interface CalendarOwner {
  email: string | null;
  /** As the server of the calendar tells them; absent where it tells none. */
  addresses?: readonly string[];
}

export function isOwnAddress({ email, addresses = [] }: CalendarOwner, address: string | null): boolean {
  const wanted = address?.trim().toLowerCase();
  return !!wanted && [email, ...addresses].some((own) => own?.toLowerCase() === wanted);
}
