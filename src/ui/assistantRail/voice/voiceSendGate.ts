/**
 * The only place where something spoken could come to a token for a send: for one letter that the user was shown, after their
 * yes, and after the main process has asked them about exactly these bytes.
 */
import type { TavrenBridge } from '../../../../bridge/bridge.ts';
import type { ConfirmIntentRequest } from '../../../../bridge/sending.ts';
import type { IntentPreviewToken } from '../../../engine/tasks.ts';
import { mintIntentPreviewToken } from '../../../shared/sending/intentPreview.ts';

export interface VoicePreviewContext {
  operationId: string;
  send: Extract<ConfirmIntentRequest, { rail: 'native' | 'platform' }>;
}

export interface VoiceMintedIntent {
  token: IntentPreviewToken;
  operationId: string;
}

export class VoiceSendGate {
  readonly #bridge: Pick<TavrenBridge, 'confirmIntent'>;
  #presented: VoicePreviewContext | null = null;

  constructor(bridge: Pick<TavrenBridge, 'confirmIntent'>) {
    this.#bridge = bridge;
  }

  get hasPendingPreview(): boolean {
    return this.#presented !== null;
  }

  present(context: VoicePreviewContext): void {
    this.#presented = context;
  }

  /** Null for whatever is no yes. What was presented is good for one question. */
  async confirmYes(): Promise<VoiceMintedIntent | null> {
    const presented = this.#presented;
    this.#presented = null;
    if (!presented) return null;
    const { operationId, send } = presented;
    try {
      const answer = await this.#bridge.confirmIntent({ ...send, operationId });
      return answer.ok ? { token: mintIntentPreviewToken(answer.token), operationId } : null;
    } catch {
      return null;
    }
  }

  reject(): void {
    this.#presented = null;
  }
}
