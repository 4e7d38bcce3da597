/** How carefully a message would have to be looked at before it leaves. Every send is reviewed whatever this says. */

export interface SendTraits {
  aiAssisted: boolean;
  external: boolean;
  bulk: boolean;
  classificationKnown?: boolean;
}

export function sendTreatment({
  aiAssisted,
  external,
  bulk,
  classificationKnown = true,
}: SendTraits): 'review' | 'undo-window' {
  return !classificationKnown || aiAssisted || external || bulk ? 'review' : 'undo-window';
}
