/** Lets a letter leave from a domain of the user's own, where Resend sends for one. */
import { useEffect, useId, useSyncExternalStore } from 'react';
import { Checkbox } from '../design/Choice.tsx';
import { domainSendStatus, verifiedDomainsOf, type DomainSendLoad } from '../domainSendStatus.ts';
import type { DomainRoute } from './domainRoute.ts';

function reasonOf(load: DomainSendLoad): { short: string; whole?: string } {
  if (load.kind === 'loading') return { short: '' };
  if (load.kind === 'error') return { short: load.message };
  const { available, configured, reason } = load.status;
  if (available || !reason) return { short: '' };
  // A key that can't be read is there all the same.
  const isUnset = !configured && reason.startsWith('No Resend API key');
  return isUnset ? { short: 'not set up', whole: reason } : { short: reason };
}

export function DomainChoice({ domain, isDisabled }: { domain: DomainRoute; isDisabled: boolean }) {
  const { isChosen } = useSyncExternalStore(domain.subscribe, domain.snapshot);
  const load = useSyncExternalStore(domainSendStatus.subscribe, domainSendStatus.snapshot);
  useEffect(() => {
    void domainSendStatus.load();
    // The key may come from another window, and the connection back.
    const lookAgain = () => {
      if (verifiedDomainsOf(domainSendStatus.snapshot()).length === 0) void domainSendStatus.load();
    };
    window.addEventListener('focus', lookAgain);
    window.addEventListener('online', lookAgain);
    return () => {
      window.removeEventListener('focus', lookAgain);
      window.removeEventListener('online', lookAgain);
    };
  }, []);
  const isAvailable = domain.canSend && verifiedDomainsOf(load).length > 0;
  const { short, whole = short } = reasonOf(load);
  return (
    <div className="composer-domain">
      <Checkbox
        label="Send from my domain"
        isChecked={isChosen}
        // Whoever has chosen it can always go back to the mailbox.
        isDisabled={isDisabled || (!isAvailable && !isChosen)}
        onChange={domain.choose}
      />
      {short && (
        <span role="status" data-tooltip={whole} aria-label={whole}>
          · {short}
        </span>
      )}
    </div>
  );
}

/** In the place of the mailbox's own addresses. */
export function DomainSender({ domain, isDisabled }: { domain: DomainRoute; isDisabled: boolean }) {
  const { from } = useSyncExternalStore(domain.subscribe, domain.snapshot);
  const load = useSyncExternalStore(domainSendStatus.subscribe, domainSendStatus.snapshot);
  const id = useId();
  const [first = 'your-domain'] = verifiedDomainsOf(load);
  return (
    <div className="composer-row">
      <label className="composer-label" htmlFor={id}>
        Send as
      </label>
      <input
        id={id}
        className="domain-from"
        placeholder={`you@${first}`}
        autoComplete="off"
        spellCheck={false}
        value={from}
        readOnly={isDisabled}
        onChange={(event) => domain.writeFrom(event.target.value)}
      />
    </div>
  );
}
