/** How the application looks on this computer. Every choice shows at once. */
import { useState } from 'react';
import type { Density, MotionPreference, TextDirection, ThemeMode } from '../../../bridge/appearance.ts';
import { useAppearance } from '../appearance.ts';
import type { ChoiceOption } from '../design/Choice.tsx';
import { FeedbackLine } from '../design/FeedbackLine.tsx';
import { ChoiceRow } from './SettingRow.tsx';
import { settingsWriteFailureMessage } from '../settingsStore.ts';

const THEMES: ChoiceOption<ThemeMode>[] = [
  { value: 'light', label: 'Light' },
  { value: 'dark', label: 'Dark' },
  { value: 'system', label: 'System' },
];
const DENSITIES: ChoiceOption<Density>[] = [
  { value: 'comfortable', label: 'Comfortable' },
  { value: 'compact', label: 'Compact' },
];
const MOTIONS: ChoiceOption<MotionPreference>[] = [
  { value: 'system', label: 'Match system' },
  { value: 'reduced', label: 'Reduced' },
];
const DIRECTIONS: ChoiceOption<TextDirection>[] = [
  { value: 'ltr', label: 'Left to right' },
  { value: 'rtl', label: 'Right to left' },
];

export function AppearanceSection() {
  const { appearance, setTheme, setDensity, setMotion, setDirection } = useAppearance();
  const [failure, setFailure] = useState<string | null>(null);

  const keeping =
    <Value,>(set: (value: Value) => Promise<void>) =>
    (value: Value): void => {
      set(value).then(
        () => setFailure(null),
        (error: unknown) => setFailure(settingsWriteFailureMessage(error)),
      );
    };

  return (
    <>
      <ChoiceRow label="Theme" options={THEMES} value={appearance.themePreference} onChange={keeping(setTheme)} />
      <ChoiceRow label="Density" options={DENSITIES} value={appearance.density} onChange={keeping(setDensity)} />
      <ChoiceRow label="Motion" options={MOTIONS} value={appearance.motion} onChange={keeping(setMotion)} />
      <ChoiceRow
        label="Text direction"
        options={DIRECTIONS}
        value={appearance.direction}
        onChange={keeping(setDirection)}
      />
      <FeedbackLine feedback={failure === null ? null : { isFault: true, text: failure }} />
    </>
  );
}
