/** How mail behaves: for all mailboxes, and what each of them writes. */
import { SYNC_FREQUENCIES_SEC } from '../../shared/settings/settingsFields.ts';
import { Switch } from '../design/Choice.tsx';
import { Select } from '../design/Field.tsx';
import { DefaultMailApp } from './DefaultMailApp.tsx';
import { MeaningSearch } from './MeaningSearch.tsx';
import { PlainTextCompose } from './PlainTextCompose.tsx';
import { SettingGroup, WriteFailure } from './SettingRow.tsx';
import { useSettings } from '../settingsStore.ts';
import { SignatureSettings } from './signatures/SignatureSettings.tsx';
import { UndoSendDelay } from './UndoSendDelay.tsx';

/**
 * Draws the general settings from the shared settings store, and its own controls write each
 * change straight back through set, so no draft is kept here. The choices of interval are built
 * once, when the module loads: the shared list of seconds gives their order, and the table of
 * labels gives their words. Select works with strings, so a stored 300 goes in as "300" and comes
 * back through Number as 300.
 */
const FREQUENCY_LABELS: Record<(typeof SYNC_FREQUENCIES_SEC)[number], string> = {
  0: 'Automatic',
  15: 'Every 15 seconds',
  60: 'Every minute',
  300: 'Every 5 minutes',
  900: 'Every 15 minutes',
};
/**
 * An interval that stands in the shared list but not in the table above would become an option
 * without a label.
 */
const FREQUENCIES = SYNC_FREQUENCIES_SEC.map((seconds) => ({
  value: String(seconds),
  label: FREQUENCY_LABELS[seconds],
}));

/**
 * The switch for images shows the opposite of what is stored: while loadRemoteImagesByDefault is
 * false it is on, and turning it off stores true. Both its reading and its writing negate the
 * value, so one can't be changed without the other.
 */
export function GeneralSection() {
  const { settings, set } = useSettings();
  return (
    <>
      <WriteFailure />
      <Switch
        label="Block remote images until I ask"
        hint="Senders can see when their images are loaded. Known trackers stay blocked either way."
        isChecked={!settings.loadRemoteImagesByDefault}
        onChange={(isBlocking) => set({ loadRemoteImagesByDefault: !isBlocking })}
      />
      <DefaultMailApp />
      <Select
        label="Sync frequency"
        hint="How often all folders are checked. New mail in the Inbox usually arrives at once."
        options={FREQUENCIES}
        value={String(settings.syncFrequencySec)}
        onChange={(seconds) => set({ syncFrequencySec: Number(seconds) })}
      />
      <MeaningSearch />
      <Switch
        label="Single-key shortcuts"
        hint="One key deletes, stars or moves a conversation. The keys for reply, forward and archive are always on."
        isChecked={settings.gmailShortcuts}
        onChange={(gmailShortcuts) => set({ gmailShortcuts })}
      />
      <UndoSendDelay />
      <PlainTextCompose />
      <SettingGroup title="Signatures">
        <SignatureSettings />
      </SettingGroup>
    </>
  );
}
