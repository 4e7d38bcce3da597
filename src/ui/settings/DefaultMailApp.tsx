/** Whether mail links of other programs open here. What the switch shows is what the main process answered. */
import { useEffect, useState } from 'react';
import type { TavrenMailtoDefaultClientSurface } from '../../../bridge/bridge.ts';
import type { MailtoDefaultClientState } from '../../../bridge/compose.ts';
import { getBridge } from '../bridge/bridge.ts';
import { Switch } from '../design/Choice.tsx';
import { FeedbackLine, type Feedback } from '../design/FeedbackLine.tsx';

type Known = 'unsupported' | 'unread' | 'unreadable' | MailtoDefaultClientState;

function surface(): Required<TavrenMailtoDefaultClientSurface> | null {
  const client: TavrenMailtoDefaultClientSurface = getBridge().compose;
  const isComplete = client.getDefaultMailClient !== undefined && client.setDefaultMailClient !== undefined;
  return isComplete ? (client as Required<TavrenMailtoDefaultClientSurface>) : null;
}

function hintOn(known: Known): string {
  if (known === 'unsupported') {
    return 'This build cannot change the default mail app. Set Tavren Mail as your default email reader in your operating system’s own settings instead.';
  }
  if (known === 'unread') return 'Checking whether Tavren Mail handles “mailto:” links…';
  if (known === 'unreadable') return 'It could not be found out which mail app opens “mailto:” links.';
  const { preferred, isDefault } = known;
  if (preferred && isDefault) {
    return 'Tavren Mail opens “mailto:” links from other apps and the web. They arrive as a prefilled message here — nothing is ever sent for you.';
  }
  if (isDefault) {
    return 'Your system currently opens “mailto:” links in Tavren Mail even though this is switched off. Choose a different mail app in your system’s default-apps settings to change it.';
  }
  if (preferred) {
    return 'This is switched on, but your system has not handed “mailto:” over to Tavren Mail. Links in other apps still open elsewhere until your system confirms the change.';
  }
  return 'Other apps and web pages open a different mail app for “mailto:” links. Turn this on to have them open a prefilled message in Tavren Mail instead.';
}

/** For a wish that the operating system did not follow. */
function noteOn(wanted: boolean, { isDefault }: MailtoDefaultClientState): Feedback | null {
  if (wanted === isDefault) return null;
  const text = wanted
    ? 'Your preference is saved, but the system has not handed the association over yet. This usually means the app is running unpackaged, another mail app still holds “mailto:”, or your OS asks you to confirm the change in its own settings.'
    : 'Your preference is saved, but the system still lists Tavren Mail as the handler for “mailto:”. Most systems only release it when you pick a different mail app in their own default-apps settings.';
  return { isFault: false, text };
}

export function DefaultMailApp() {
  const [known, setKnown] = useState<Known>(() => (surface() ? 'unread' : 'unsupported'));
  const [note, setNote] = useState<Feedback | null>(null);

  useEffect(() => {
    let isWanted = true;
    const keep = (next: Known) => isWanted && setKnown((now) => (now === 'unread' ? next : now));
    void surface()
      ?.getDefaultMailClient()
      .then(keep, () => keep('unreadable'));
    return () => {
      isWanted = false;
    };
  }, []);

  const change = async (preferred: boolean) => {
    const client = surface();
    if (!client) return setKnown('unsupported');
    setNote(null);
    try {
      const state = await client.setDefaultMailClient(preferred);
      setKnown(state);
      setNote(noteOn(preferred, state));
    } catch {
      setNote({ isFault: true, text: 'Could not change the default mail app. Nothing was applied.' });
    }
  };

  return (
    <>
      <Switch
        label="Default email app"
        hint={hintOn(known)}
        isChecked={typeof known === 'object' && known.preferred}
        isDisabled={known === 'unsupported'}
        onChange={change}
      />
      <FeedbackLine feedback={note} />
    </>
  );
}
