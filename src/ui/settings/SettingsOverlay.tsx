/** The settings: a dialog over the mailbox, its sections at the side and one of them open. */
import { Tabs } from 'radix-ui';
import { useEffect, useRef, useState, type ReactNode } from 'react';
import { Dialog } from '../design/Dialog.tsx';
import { ErrorBoundary } from '../design/ErrorBoundary.tsx';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { SETTINGS_SECTIONS, type SettingsSectionId } from './settingsSections.tsx';
import { settingsStore } from '../settingsStore.ts';

export type { SettingsSectionId } from './settingsSections.tsx';

export interface SettingsOverlayProps {
  initialSection?: SettingsSectionId;
  onClose(): void;
  /** What belongs to the window around it; without one, the section says so. */
  accountsSection?: ReactNode;
}

export function SettingsOverlay({ initialSection = 'appearance', onClose, accountsSection }: SettingsOverlayProps) {
  const [open, setOpen] = useState<string>(initialSection);
  const openTabRef = useRef<HTMLButtonElement>(null);
  useEffect(() => settingsStore.forgetWriteFailure(), []);
  /** What is open within a section, such as the field for a link or a question, closes by itself first. */
  const close = () => {
    if (!document.activeElement?.closest('.link-field, [data-closes-first]')) onClose();
  };

  return (
    <Dialog title="Settings" width="wide" initialFocus={openTabRef} onClose={close}>
      <Tabs.Root className="tavren-settings" orientation="vertical" value={open} onValueChange={setOpen}>
        <Tabs.List className="tavren-settings-sections" aria-label="Sections">
          {SETTINGS_SECTIONS.map(({ id, label, icon }) => (
            <Tabs.Trigger key={id} ref={id === open ? openTabRef : undefined} value={id}>
              <TavrenIcon name={icon} />
              {label}
            </Tabs.Trigger>
          ))}
        </Tabs.List>
        {SETTINGS_SECTIONS.map(({ id, label, Body }) => (
          <Tabs.Content key={id} className="tavren-settings-body" value={id} tabIndex={-1}>
            <h3>{label}</h3>
            <ErrorBoundary label={label}>{(id === 'accounts' && accountsSection) || <Body />}</ErrorBoundary>
          </Tabs.Content>
        ))}
      </Tabs.Root>
    </Dialog>
  );
}
