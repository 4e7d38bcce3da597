/** The assistant beside the mail: a chat, and what it found in the letter that is read. Nothing is sent from here. */
import { useLayoutEffect, type KeyboardEvent } from 'react';
import type { TavrenConnector } from '../../connector/connector.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { signInKeyOf } from '../assistant/keptWhileSignedIn.ts';
import type { ShieldVerdict } from '../assistant/shield.ts';
import { ShieldBadge } from '../assistant/ShieldBadge.tsx';
import type { OnCompose } from '../composer/draft.ts';
import { IconButton } from '../design/Button.tsx';
import type { InboundSelection } from '../mailbox/inboundSelection.ts';
import { goToRail, railPlace } from './railPlace.ts';
import { TavrenPanel } from './TavrenPanel.tsx';
import { MicPill } from './voice/MicPill.tsx';
import './assistantRail.css';

export interface AssistantRailProps {
  open: boolean;
  /** What is in it goes on while it is closed. */
  keepMounted: boolean;
  onClose(): void;
  platformSessionUsable?: boolean;
  connector?: TavrenConnector | undefined;
  /** Whoever speaks writes from it. */
  accountId?: AccountId | undefined;
  onCompose?: OnCompose;
  /** The letter that is being read. It is scanned while the rail is open. */
  inboundMessage?: Pick<InboundSelection, 'messageId' | 'purifiedHtml'> | null;
  onShieldVerdict?(messageId: string, verdict: ShieldVerdict): void;
}

export function AssistantRail(props: AssistantRailProps) {
  const { open, keepMounted, onClose, platformSessionUsable, connector, accountId, onCompose } = props;
  const { inboundMessage, onShieldVerdict } = props;
  // Opened for the first time, it comes a moment after the key.
  useLayoutEffect(goToRail, []);
  if (!open && !keepMounted) return null;
  const closeByKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return;
    event.preventDefault();
    event.stopPropagation();
    onClose();
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- keys from anything inside
    <aside
      className="assistant-rail"
      aria-label="Tavren assistant"
      data-open={open}
      data-over-mail
      hidden={!open}
      tabIndex={-1}
      onFocus={({ relatedTarget }) => railPlace.comeFrom(relatedTarget)}
      onKeyDown={closeByKey}
    >
      <header>
        <h2>Tavren</h2>
        {open && connector && inboundMessage && (
          <ShieldBadge
            connector={connector}
            messageId={inboundMessage.messageId}
            purifiedHtml={inboundMessage.purifiedHtml}
            onVerdict={onShieldVerdict && ((verdict) => onShieldVerdict(inboundMessage.messageId, verdict))}
            variant="expanded"
          />
        )}
        {onCompose && <IconButton icon="compose" label="Compose" onClick={() => onCompose({ kind: 'new' })} />}
        <IconButton icon="close" label="Close Tavren assistant" data-tooltip="Close Tavren · Esc" onClick={onClose} />
      </header>
      <TavrenPanel isOpen={open} {...(platformSessionUsable !== undefined && { platformSessionUsable })} />
      {connector && <MicPill key={signInKeyOf(connector)} connector={connector} accountId={accountId} />}
    </aside>
  );
}
