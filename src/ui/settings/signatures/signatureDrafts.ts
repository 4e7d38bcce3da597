/**
 * Signatures that are being written. Each target has its own text, which stays when another target, another section or
 * nothing at all is shown. Only `save` stores one.
 */
import { isEmptySignature } from '../../../data/render/signatures.ts';
import type { SettingsStore } from '../../settingsStore.ts';
import { settingsStore } from '../../settingsStore.ts';
import { createStore } from '../../createStore.ts';
import { watchUnsaved } from '../../unsavedWork.ts';
import {
  SIGNATURE_HTML_LIMIT,
  signatureAt,
  signatureOf,
  targetKey,
  withSignature,
  type SigTarget,
} from './signatureTargets.ts';

export type SignaturePhase = 'idle' | 'saving' | 'saved' | 'error' | 'too_large';

export interface SignatureDraft {
  html: string;
  /** Differs from what is stored. */
  isDirty: boolean;
  phase: SignaturePhase;
  /** Some formatting was left out when it was saved. */
  isSimplified?: boolean;
  /** Grows when the text was not typed but put there: the editor then has to begin anew. */
  version: number;
}

export type SignatureDraftStore = ReturnType<typeof createSignatureDrafts>;

const phaseOf = (html: string): SignaturePhase => (html.length > SIGNATURE_HTML_LIMIT ? 'too_large' : 'idle');

export function createSignatureDrafts(settings: Pick<SettingsStore, 'snapshot' | 'update'>) {
  const { snapshot, subscribe, set } = createStore<Readonly<Record<string, SignatureDraft>>>({});
  let lastSave: Promise<void> = Promise.resolve();

  const storedHtml = (target: SigTarget) => signatureAt(settings.snapshot().settings.signatures, target).html;
  const draftAt = (target: SigTarget): SignatureDraft =>
    snapshot()[targetKey(target)] ?? { html: storedHtml(target), isDirty: false, phase: 'idle', version: 0 };
  const unsaved = () => (Object.values(snapshot()).some(({ isDirty }) => isDirty) ? ['Signature'] : []);
  function change(target: SigTarget, next: Partial<SignatureDraft>): void {
    watchUnsaved(unsaved);
    set({ ...snapshot(), [targetKey(target)]: { ...draftAt(target), ...next } });
  }

  async function store(target: SigTarget, html: string): Promise<void> {
    const signature = signatureOf(html);
    if (!signature) return change(target, { phase: 'too_large' });
    const isAnswered = await settings.update(({ signatures }) => ({
      signatures: withSignature(signatures, target, signature),
    }));
    const stored = storedHtml(target);
    // The main process keeps a limited number of them.
    const isStored = isAnswered && (stored !== '' || isEmptySignature(signature));
    const now = draftAt(target);
    if (!isStored) return change(target, { phase: 'error' });
    if (now.html !== html) return change(target, { phase: phaseOf(now.html) });
    change(target, {
      html: stored,
      isDirty: false,
      phase: 'saved',
      isSimplified: /<(?:h[12]|code|pre)\b/i.test(html),
      version: stored === html || isEmptySignature(signature) ? now.version : now.version + 1,
    });
  }

  return {
    snapshot,
    subscribe,
    draftAt,
    type(target: SigTarget, html: string): void {
      const { html: before, phase } = draftAt(target);
      if (html === before) return;
      change(target, { html, isDirty: true, phase: phase === 'saving' ? phase : phaseOf(html) });
    },
    /** Takes the place of what was written. */
    replace(target: SigTarget, html: string): void {
      change(target, { html, isDirty: true, phase: phaseOf(html), version: draftAt(target).version + 1 });
    },
    discard(target: SigTarget): void {
      const { version } = draftAt(target);
      change(target, { html: storedHtml(target), isDirty: false, phase: 'idle', version: version + 1 });
    },
    /** One after the other: each is added to what the one before has stored. */
    save(target: SigTarget): Promise<void> {
      const { html, isDirty, phase } = draftAt(target);
      if (!isDirty || phase === 'saving') return lastSave;
      change(target, { phase: 'saving' });
      lastSave = lastSave.then(() => store(target, html));
      return lastSave;
    },
    /** Nobody looks at it any more: how its last save went is old news. */
    leave(key: string): void {
      const { [key]: left, ...others } = snapshot();
      if (left && !left.isDirty && left.phase !== 'saving') set(others);
    },
  };
}

export const signatureDrafts = createSignatureDrafts(settingsStore);
