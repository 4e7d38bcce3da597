/** The sections of the settings, in their order. A later version fills one by giving it its own body. */
import type { ComponentType } from 'react';
import type { IconName } from '../graphics/names.ts';
import { AboutSection } from './AboutSection.tsx';
import { AgentAccessPanel } from './agents/AgentAccessPanel.tsx';
import { AppearanceSection } from './AppearanceSection.tsx';
import { ClaudeSection } from './ClaudeSection.tsx';
import { ContactsSection } from './contacts/ContactsSection.tsx';
import { DataSection } from './DataSection.tsx';
import { DiagnosticsSection } from './DiagnosticsSection.tsx';
import { DomainSending } from './domainSend/DomainSendPanel.tsx';
import { EngineSection } from './EngineSection.tsx';
import { ExportSection } from './ExportSection.tsx';
import { GeneralSection } from './GeneralSection.tsx';
import { ImportSection } from './ImportSection.tsx';
import { NotificationsSection } from './NotificationsSection.tsx';
import { OutOfOfficeSection } from './outOfOffice/OutOfOfficeSection.tsx';
import { RulesSection } from './rules/RulesSection.tsx';
import { NothingToSet } from './SettingRow.tsx';
import { TavrenSection } from './TavrenSection.tsx';
import { TemplatesSection } from './templates/TemplatesSection.tsx';

/**
 * Each entry of SETTINGS_SECTIONS is checked against this shape, but the array does not take on
 * its wider types.
 */
export interface SettingsSection {
  /**
   * Must differ from the other ids. The types do not catch a duplicate, since two equal literals
   * merge into one member of SettingsSectionId.
   */
  id: string;
  /** In the sidebar, and above the section itself. */
  label: string;
  icon: IconName;
  /**
   * Rendered without props, so a component that requires some does not fit here.
   */
  Body: ComponentType;
}

/**
 * Gives back a component, not an element. It is called once, while the module loads, so the
 * component keeps its identity; called during a render, it would make a new type each time, and
 * React would mount the section afresh.
 */
const later = (sentence: string) => () => <NothingToSet>{sentence}</NothingToSet>;

/**
 * `as const` keeps each id as a literal, and `satisfies` checks the entries without widening them.
 * With a plain `SettingsSection[]` annotation instead, every id would be a `string`, and
 * SettingsSectionId would accept any text.
 */
export const SETTINGS_SECTIONS = [
  { id: 'appearance', label: 'Appearance', icon: 'appearance', Body: AppearanceSection },
  {
    id: 'accounts',
    label: 'Accounts',
    icon: 'account',
    Body: later('Your mailboxes are looked after in the main window.'),
  },
  { id: 'contacts', label: 'Contacts', icon: 'contacts', Body: ContactsSection },
  { id: 'tavren', label: 'Tavren', icon: 'tavren-cloud', Body: TavrenSection },
  { id: 'ai-claude', label: 'AI · Claude', icon: 'ai-marker', Body: ClaudeSection },
  { id: 'agent-access', label: 'Agent access', icon: 'unlock', Body: AgentAccessPanel },
  { id: 'domain-sending', label: 'Domain sending', icon: 'sent', Body: DomainSending },
  { id: 'notifications', label: 'Notifications', icon: 'notifications', Body: NotificationsSection },
  { id: 'general', label: 'General', icon: 'general', Body: GeneralSection },
  { id: 'rules', label: 'Rules', icon: 'rules', Body: RulesSection },
  { id: 'out-of-office', label: 'Out of office', icon: 'out-of-office', Body: OutOfOfficeSection },
  { id: 'templates', label: 'Templates', icon: 'templates', Body: TemplatesSection },
  { id: 'import', label: 'Import', icon: 'import', Body: ImportSection },
  { id: 'export', label: 'Export', icon: 'export', Body: ExportSection },
  { id: 'engine', label: 'Sync engine', icon: 'sync-engine', Body: EngineSection },
  { id: 'diagnostics', label: 'Diagnostics', icon: 'diagnostics', Body: DiagnosticsSection },
  { id: 'data', label: 'Data', icon: 'data', Body: DataSection },
  { id: 'about', label: 'About', icon: 'about', Body: AboutSection },
] as const satisfies readonly SettingsSection[];

/**
 * The union of the ids above, so a new entry extends it by itself. Without the entry 'about', for
 * instance, `settingsPlace.open('about')` no longer compiles. The same goes for 'appearance',
 * which settingsPlace opens by default.
 */
export type SettingsSectionId = (typeof SETTINGS_SECTIONS)[number]['id'];
