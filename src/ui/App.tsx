/** The page of each window: the application, or one letter alone. */
import { useEffect } from 'react';
import { useAppearance } from './appearance.ts';
import type { MailtoComposeSeed } from '../../bridge/compose.ts';
import { PageDataSource } from '../data/live/DataSourceProvider.tsx';
import { useAccounts } from './accountsHub/accountsHub.ts';
import { getBridge } from './bridge/bridge.ts';
import { Announcer } from './design/Announcer.tsx';
import { TooltipHost } from './design/TooltipHost.tsx';
import { DirectionProvider } from './graphics/direction.tsx';
import { draftIdFromPopoutUrl } from '../shared/compose/popout.ts';
import { mailtoMode, requestCompose } from './composer/composeBus.ts';
import { asStep } from './focus.ts';
import { later } from './later.tsx';
import { forgetRemovedMailboxes } from './mailbox/removedMailboxes.ts';
import { awaitLettersOfMenu, carryOutMenuAction } from './shell/menuActions.ts';
import { Shell } from './shell/Shell.tsx';
import { LocalRuleToastListener } from './toast/LocalRuleToastListener.tsx';
import { followSaves } from './toast/savesToast.ts';
import { ToastHost } from './toast/ToastHost.tsx';

/**
 * Imported dynamically, because only a window whose address names a draft renders it.
 */
const ComposerWindowRoot = later(async () => (await import('./shell/ComposerWindowRoot.tsx')).ComposerWindowRoot);

/** From a mail link, or from the menu without a word in it. */
function openSeed(seed: MailtoComposeSeed): void {
  // Texts and lists both have a length, so a seed with nothing but empty fields, or with no
  // fields, becomes a new letter. A single filled field sends it through `mailtoMode`.
  const isEmpty = Object.values(seed).every(({ length }) => length === 0);
  asStep(() => requestCompose(isEmpty ? { kind: 'new' } : mailtoMode(seed)));
}

/**
 * Effects placed here run in both kinds of window; those that only the full application needs
 * belong in Application.
 */
export function App() {
  const { appearance } = useAppearance();
  const draftId = draftIdFromPopoutUrl(location.href);
  // The function is itself the effect, so what it returns is what React calls on unmount.
  useEffect(forgetRemovedMailboxes, []);
  useEffect(() => followSaves(getBridge().export), []);

  return (
    <DirectionProvider dir={appearance.direction}>
      <Announcer />
      {draftId ? <ComposerWindowRoot draftId={draftId} /> : <Application platform={appearance.platform} />}
      <ToastHost />
      <TooltipHost />
    </DirectionProvider>
  );
}

/**
 * A component of its own because hooks can't be called conditionally: in the window of a single
 * letter it isn't rendered, so that window never subscribes to the menu or to mail links here.
 */
function Application({ platform }: { platform: string }) {
  useEffect(awaitLettersOfMenu, []);
  // The arrow hands on what `onMenuAction` returns, which React uses as the cleanup. With braces
  // and no `return`, each remount would leave a listener behind.
  useEffect(() => getBridge().compose.onMenuAction((chosen) => asStep(() => carryOutMenuAction(chosen))), []);
  useEffect(() => getBridge().compose.onComposeOpen((seed) => asStep(() => openSeed(seed))), []);
  const { activeAccountId } = useAccounts();
  return (
    <PageDataSource deps={{ readerBridge: getBridge().live }} activeAccountId={activeAccountId}>
      <Shell platform={platform} />
      <LocalRuleToastListener />
    </PageDataSource>
  );
}
