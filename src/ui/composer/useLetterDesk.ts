/** Ties this window's open letter to what the page knows of mailboxes and settings, and to the main process. */
import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { getBridge } from '../bridge/bridge.ts';
import type { MailTasks } from '../mailTasks.ts';
import { settingsStore, useSettings } from '../settings/settingsStore.ts';
import { readAccountComposeFormat } from './composePrefs.ts';
import type { ComposerFacts } from './composerSession.ts';
import { createLetterDesk, type LetterDesk } from './letterDesk.ts';
import { cleanForSending } from './outgoingMarkup.ts';

/** Tells this window's versions of a letter from another's. */
const WRITER_ID = crypto.randomUUID();

export interface LetterDeskOptions {
  tasks: Pick<MailTasks, 'run'>;
  /** The mailbox that a new letter leaves from. */
  activeAccountId(): string | null;
  onClosed(): void;
}

export function useLetterDesk(options: LetterDeskOptions): LetterDesk {
  const { accounts } = useAccounts();
  const { settings, isStored } = useSettings();
  const { signatures, lastIdentity } = settings;
  const facts = useMemo(
    (): ComposerFacts => ({
      accounts,
      signatures,
      lastIdentity: isStored ? lastIdentity : undefined,
      formatOf: (accountId) => readAccountComposeFormat(accountId).format,
    }),
    [accounts, signatures, lastIdentity, isStored],
  );
  const activeAccountId = useEffectEvent(options.activeAccountId);
  const onClosed = useEffectEvent(options.onClosed);
  const [desk] = useState(() => {
    const bridge = getBridge();
    return createLetterDesk(
      {
        bridge,
        desk: bridge.compose,
        runTask: options.tasks.run,
        sanitize: cleanForSending,
        writerId: WRITER_ID,
        activeAccountId: () => activeAccountId(),
        onClosed: () => onClosed(),
        isPlatformSend: (accountId) => accountId.startsWith('platform:'),
        rememberSender: (accountId, address) =>
          void settingsStore.update(({ lastIdentity }) => ({
            lastIdentity: { ...lastIdentity, [accountId]: address },
          })),
      },
      facts,
    );
  });
  useEffect(() => desk.know(facts), [desk, facts]);
  useEffect(() => getBridge().compose.onDraftNews((news) => desk.snapshot()?.session.hear(news)), [desk]);
  useEffect(() => {
    const keep = () => desk.snapshot()?.session.keepLastWords();
    window.addEventListener('pagehide', keep);
    return () => window.removeEventListener('pagehide', keep);
  }, [desk]);
  return desk;
}
