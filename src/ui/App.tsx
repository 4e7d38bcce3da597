/** The main window's page: what it shows, and what it listens to. */
import { useEffect } from 'react';
import { useAppearance } from './appearance.ts';
import { getBridge } from './bridge/bridge.ts';
import { TooltipHost } from './design/TooltipHost.tsx';
import { DirectionProvider } from './graphics/direction.tsx';
import { carryOutMenuAction, openComposer } from './shell/menuActions.ts';
import { Shell } from './shell/Shell.tsx';
import { LocalRuleToastListener } from './toast/LocalRuleToastListener.tsx';
import { ToastHost } from './toast/ToastHost.tsx';

export function App() {
  const { appearance } = useAppearance();
  useEffect(() => getBridge().compose.onMenuAction(carryOutMenuAction), []);
  useEffect(() => getBridge().compose.onComposeOpen(openComposer), []);

  return (
    <DirectionProvider dir={appearance.direction}>
      <Shell platform={appearance.platform} />
      <LocalRuleToastListener />
      <ToastHost />
      <TooltipHost />
    </DirectionProvider>
  );
}
