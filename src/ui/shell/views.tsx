/** The views that open over the mail, a record each: keys, title bar, command bar and the page itself draw from here. */
import { useState, type ComponentType, type KeyboardEvent } from 'react';
import { getBridge } from '../bridge/bridge.ts';
import { takeNewEventKey } from '../calendar/wantedEvent.ts';
import type { CommandView } from '../commandBar/commands.ts';
import { VIEW_KEYS } from '../commandBar/shellKeys.ts';
import type { IconName } from '../graphics/names.ts';
import { later } from '../later.tsx';
import type { DisplayEvent } from '../calendar/types.ts';
import { attachmentDragStart } from '../message/attachmentDragSource.ts';

const CalendarView = later(async () => (await import('../calendar/CalendarView.tsx')).CalendarView);
const DigestOfWindow = later(async () => (await import('./DigestOfWindow.tsx')).DigestOfWindow);
const AttachmentsView = later(async () => (await import('../attachments/AttachmentsView.tsx')).AttachmentsView);

export interface ConversationPlace {
  accountId: string;
  threadId: string;
  messageId?: string;
}

/** What a view may ask of the window. */
export interface ViewHost {
  openConversation(place: ConversationPlace): void;
  /** In the calendar. */
  openEvent(event: DisplayEvent): void;
}

export interface ViewOverMail {
  label: string;
  /** Opens it, together with Cmd or Ctrl. */
  key: string;
  /** Pressed again, the key leads back to the mail. */
  isToggledByKey?: boolean;
  /** Of its button in the title bar. One without it is opened from within the mail. */
  icon?: IconName;
  /** Its button tells how much mail is unread. */
  countsUnread?: boolean;
  /** What the command bar calls it, where it has a command for it. */
  command?: CommandView;
  /** Whether it has something to show where no mailbox is connected. */
  needsMailbox: boolean;
  /** Keys that came before anything within could take them. */
  onKey?(event: KeyboardEvent<HTMLElement>): void;
  View: ComponentType<ViewHost>;
}

export type ViewName = 'digest' | 'calendar' | 'attachments';

/** In the order of the title bar. */
export const VIEWS: Record<ViewName, ViewOverMail> = {
  digest: {
    label: 'Digest',
    key: VIEW_KEYS.cockpit,
    isToggledByKey: true,
    icon: 'digest',
    countsUnread: true,
    command: 'cockpit',
    needsMailbox: false,
    View: DigestOfWindow,
  },
  calendar: {
    label: 'Calendar',
    key: VIEW_KEYS.calendar,
    icon: 'calendar',
    command: 'calendar',
    needsMailbox: false,
    onKey: takeNewEventKey,
    View: () => <CalendarView />,
  },
  attachments: {
    label: 'Attachments',
    key: '5',
    needsMailbox: true,
    View: FilesOfMail,
  },
};

export const VIEW_NAMES = Object.keys(VIEWS) as ViewName[];

function FilesOfMail({ openConversation }: ViewHost) {
  const [dragFile] = useState(() => attachmentDragStart(getBridge().live));
  return <AttachmentsView onOpenInThread={openConversation} onDragStartAttachment={dragFile} />;
}
