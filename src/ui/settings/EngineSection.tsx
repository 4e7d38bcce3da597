/** Whether mailboxes that are linked in the Tavren cloud are read by the engine on this computer. */
import { Switch } from '../design/Choice.tsx';
import { deviceNoun } from '../deviceNoun.ts';
import { HiddenImports } from './HiddenImports.tsx';
import { WriteFailure } from './SettingRow.tsx';
import { useSettings } from '../settingsStore.ts';

export function EngineSection() {
  const { settings, set } = useSettings();
  return (
    <>
      <WriteFailure />
      <Switch
        label="Serve Tavren-connected accounts from the local engine (recommended)"
        hint={
          <>
            For these accounts the local engine only reads; it never sends. Their mail is stored on {deviceNoun()}.
            <HiddenImports />
          </>
        }
        isChecked={settings.engineOAuthRail}
        onChange={(engineOAuthRail) => set({ engineOAuthRail })}
      />
      <p className="tavren-settings-note">
        The Tavren cloud is optional. Mailboxes that you add here yourself work without it, whatever you choose.
      </p>
    </>
  );
}
