/** Whose pictures load without a click, as the user has decided it. */
import { useCallback } from 'react';
import { mayLoadRemoteImages } from '../../../data/render/remotePolicy.ts';
import { settingsStore, useSettings } from '../../settingsStore.ts';

/** The rule joins those that are stored. */
const alwaysLoadFrom = (senderEmail: string): Promise<boolean> =>
  settingsStore.update(({ remoteImageRules: { senders, domains } }) => ({
    remoteImageRules: { senders: { ...senders, [senderEmail.trim().toLowerCase()]: 'allow' }, domains },
  }));

export function useRemoteImageChoice() {
  const { settings, isStored } = useSettings();
  const { remoteImageRules } = settings;
  // Until it is known what the user decided, no sender learns that a letter was opened.
  const loadRemoteImagesByDefault = isStored && settings.loadRemoteImagesByDefault;
  const remoteImagesAllowedFor = useCallback(
    (senderEmail: string) => mayLoadRemoteImages(remoteImageRules, senderEmail, loadRemoteImagesByDefault),
    [remoteImageRules, loadRemoteImagesByDefault],
  );
  return { loadRemoteImagesByDefault, remoteImagesAllowedFor, onAlwaysLoadImagesFrom: alwaysLoadFrom };
}
