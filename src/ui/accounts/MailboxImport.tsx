/** The import into one mailbox, wherever it is offered. It goes on when this view is left, and is found again here. */
import { useState } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import { ImportMail, type ImportMailProps } from './ImportMail.tsx';
import { makeImportRunner } from './importRunner.ts';
import { keepingImports, runningImports } from './runningImports.ts';

export interface MailboxImportProps {
  accountId: AccountId;
  displayName: string;
  onSkip?(): void;
  onDone?(): void;
  onWaiting?: ImportMailProps['onWaiting'];
}

/** Another mailbox wants another key. */
export function MailboxImport({ accountId, displayName, ...props }: MailboxImportProps) {
  const [startImport] = useState(() => keepingImports(accountId, displayName, makeImportRunner(accountId)));
  const [running] = useState(() => runningImports.snapshot().get(accountId));
  return <ImportMail onStartImport={startImport} running={running} {...props} />;
}
