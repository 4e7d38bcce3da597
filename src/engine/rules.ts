/** Rules for new mail: those that a provider keeps, and those that the engine runs itself. */

/** All that are there must hold. Blanks are no condition. */
export interface RuleConditions {
  /** Whole addresses, of which one must be the sender's. */
  from?: string[];
  sender_domain?: string;
  /** Words, of which one must stand in the subject. */
  subject_contains?: string[];
  has_attachment?: boolean;
}

export interface MailRuleActions {
  /** Into the Trash. */
  delete?: boolean;
  /** A folder as the store names it. */
  move_to_folder?: string;
  mark_read?: boolean;
  star?: boolean;
  /** To whom the provider passes it on. Such a rule shows here, and is made at the provider alone. */
  forward?: string;
}

/** Kept and run by the provider. */
export interface MailRule {
  /** The provider's own; without one it cannot be changed from here. */
  id?: string;
  name: string;
  /** Absent means on. */
  enabled?: boolean;
  conditions: RuleConditions;
  actions: MailRuleActions;
}

export interface LocalRuleActions {
  move_to_folder?: string;
  archive?: boolean;
  mark_read?: boolean;
  star?: boolean;
  add_label?: { custom: string };
}

/** Kept in the engine's store and run by it. */
export interface LocalRule {
  id?: number;
  name: string;
  enabled: boolean;
  /** Its place in the order in which they run. */
  position: number;
  conditions: RuleConditions;
  actions: LocalRuleActions;
}

/** Why no rule is kept that would concern every message, or do nothing. */
export const NO_CONDITIONS = 'rule has no conditions — it would match EVERY message; refusing to create (fail-closed)';
export const NO_ACTIONS = 'rule has no actions — nothing to do; refusing to create (fail-closed)';
