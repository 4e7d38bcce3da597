/** Says so when a mail rule of this computer fails, whatever page is open. */
import { useEffect } from 'react';
import type { EventOf } from '../../engine/events.ts';
import { getBridge } from '../bridge/bridge.ts';
import { toasts } from './toasts.ts';

type RuleFailure = Pick<EventOf<'local_rule_error'>, 'rule_id' | 'message_id' | 'error'>;

/** Leaves the account out: its id is often the mailbox address. */
export function localRuleErrorToastMessage({ rule_id, message_id, error }: RuleFailure): string {
  const rule = typeof rule_id === 'number' ? `Rule ${rule_id}` : 'Rules';
  const message = message_id == null ? '' : ` on message ${message_id}`;
  return `A rule failed to run. ${rule}${message}: ${error}`;
}

export function LocalRuleToastListener(): null {
  useEffect(() => {
    const { live } = getBridge();
    if (typeof live?.onEngineEvent !== 'function') return;
    return live.onEngineEvent((event) => {
      if (event.event === 'local_rule_error') toasts.danger(localRuleErrorToastMessage(event));
    });
  }, []);
  return null;
}
