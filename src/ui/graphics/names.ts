/** The names under which the rest of the program asks for a picture. */
import type { IconName } from './icons.ts';

export type { IconName };

/** The icons with a second, filled drawing for their "on" state. */
export type FilledIconName = 'star' | 'vip' | 'pin' | 'select' | 'mic';

export type SceneName =
  | 'ai-gated'
  | 'digest-clear'
  | 'empty-inbox-zero'
  | 'empty-no-mailbox'
  | 'onboarding-done'
  | 'onboarding-welcome';

export type PlateName =
  | 'ai-marker'
  | 'outbox'
  | 'status-danger'
  | 'status-info'
  | 'status-success'
  | 'status-warning'
  | 'tracker-blocked'
  | 'trackers-clean';

export type Direction = 'ltr' | 'rtl';
