/** Each conversation's drawer with its files is as it was left. */
import { useRef, useState } from 'react';
import { isWriting } from '../../focus.ts';
import { readAttachmentRailPinned, writeAttachmentRailPinned } from '../viewPrefs/attachmentRailPin.ts';
import type { RailMode } from './railRows.ts';

export function useAttachmentDrawer(threadId: string) {
  const openerRef = useRef<HTMLButtonElement>(null);
  // A thread without an entry has no choice of its own and reads as null. `choose` copies the map
  // before changing it, since React would ignore the same map handed back.
  const [choices, setChoices] = useState<ReadonlyMap<string, boolean>>(new Map());
  const [isPinned, setPinned] = useState(readAttachmentRailPinned);
  // The drawer doesn't work this out itself: the rail reports it through `onModeChange`, and
  // `toggle` depends on that report.
  const [mode, setMode] = useState<RailMode>('collapsed');
  const [focusRequest, setFocusRequest] = useState(0);
  const isOpen = mode !== 'collapsed';
  const choose = (choice: boolean | null) => {
    const next = new Map(choices);
    if (choice === null) next.delete(threadId);
    else next.set(threadId, choice);
    setChoices(next);
  };
  return {
    openerRef,
    isOpen,
    toggle() {
      // Closing while pinned stores an explicit false; closing while unpinned removes the entry,
      // so the default decides again.
      choose(isOpen ? (isPinned ? false : null) : true);
      // A higher number is a new request. It is left out while someone writes, so the focus isn't
      // taken from them.
      if (!isOpen && !isWriting()) setFocusRequest(focusRequest + 1);
    },
    rail: {
      pinned: isPinned,
      onPinnedChange(pinned: boolean) {
        writeAttachmentRailPinned(pinned);
        setPinned(pinned);
        // Where there is no room beside the message it stays open over it.
        choose(pinned ? true : null);
      },
      userChoice: choices.get(threadId) ?? null,
      onUserChoiceChange: choose,
      onModeChange: setMode,
      focusRequest,
    },
  };
}
