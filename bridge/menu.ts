/** Clicks in the application's menu that the page carries out. */
import { Relay } from './relay.ts';
import { fieldsOf, isOneOf } from './values.ts';

export const KNOWN_ACTIONS = [
  'reply',
  'replyAll',
  'forward',
  'markAsRead',
  'print',
  'preferences',
  'keyboardShortcuts',
] as const;

export type MenuActionName = (typeof KNOWN_ACTIONS)[number];

export interface MenuActionPayload {
  action: MenuActionName;
}

/**
 * Builds a new payload from the action alone, so other fields never reach subscribers. An unlisted
 * action, or a raw value that is no record, gives null, which makes Relay.push drop it without
 * queueing.
 */
export function sanitizeMenuActionPayload(raw: unknown): MenuActionPayload | null {
  const { action } = fieldsOf(raw);
  return isOneOf(KNOWN_ACTIONS, action) ? { action } : null;
}

export class MenuActionRelay extends Relay<MenuActionPayload> {
  constructor() {
    super(sanitizeMenuActionPayload);
  }
}
