/** Tells the main process what the user looks at, in ids and names, for whoever has to find a fault. */
import { useEffect } from 'react';
import type { UiStateSnapshot } from '../../../bridge/diagnostics.ts';
import { getBridge } from '../bridge/bridge.ts';
import { useCommandBarState } from '../commandBar/commandBarStore.ts';
import type { createMailboxState } from '../mailbox/mailboxState.ts';

export interface UiStatePostsProps {
  route: string;
  activeAccountId: string | null;
  accountCount: number;
  /** Whether they are open, the uppermost first. */
  layers: Record<string, boolean>;
  mailbox: Pick<ReturnType<typeof createMailboxState>, 'snapshot' | 'subscribe'>;
}

/** Draws nothing. It is a component of its own so that the command bar, too, opens without drawing the window again. */
export function UiStatePosts({ route, activeAccountId, accountCount, layers, mailbox }: UiStatePostsProps) {
  const isCommandBarOpen = useCommandBarState();
  const open = Object.entries({ 'command-bar': isCommandBarOpen, ...layers }).find(([, isOpen]) => isOpen);
  const overlay = open?.[0] ?? null;

  useEffect(() => {
    const { diag, getAppearanceSync, onAppearanceChanged } = getBridge();
    let theme: string = getAppearanceSync()?.theme ?? '';
    let posted = '';
    // Beside the views: a key that opens the next conversation draws nothing for this.
    const post = () => {
      const { accountFilter, selection, open } = mailbox.snapshot();
      const state: UiStateSnapshot = {
        route,
        selectedAccountId: accountFilter ?? selection?.accountId ?? activeAccountId,
        selectedFolder: selection?.item.role ?? null,
        selectedThreadId: open?.threadId ?? null,
        accountCount,
        theme,
      };
      const text = JSON.stringify(state);
      if (text !== posted) diag.uiState(state);
      posted = text;
    };
    post();
    const endings = [
      mailbox.subscribe(post),
      onAppearanceChanged((appearance) => {
        ({ theme } = appearance);
        post();
      }),
    ];
    return () => endings.forEach((end) => end());
  }, [route, activeAccountId, accountCount, mailbox]);

  useEffect(() => {
    if (overlay === null) return undefined;
    const { diag } = getBridge();
    diag.uiState({ overlay });
    return () => diag.uiState({ overlay: null });
  }, [overlay]);

  return null;
}
