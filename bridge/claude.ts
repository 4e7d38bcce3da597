/** The user's own Claude account, as pages see it. The credential goes one way: no answer ever holds it. */

export interface ClaudeAccountStatus {
  state: 'absent' | 'present' | 'expired';
  kind?: ClaudeCredentialKind;
  hasRefreshToken: boolean;
  scopeCount: number;
  label?: string;
  /** In milliseconds since 1970. */
  expiresAt?: number;
  /** The user's choice; without one the account's usual model serves. */
  model?: string;
}

export type ClaudeCredentialKind = 'api_key' | 'oauth';

export interface ClaudeSetTokenRequest {
  /** Empty together with `model` changes only the model. */
  accessToken: string;
  kind?: ClaudeCredentialKind;
  /** Taken and never stored: nothing renews with it. */
  refreshToken?: string;
  /** In milliseconds since 1970. */
  expiresAt?: number;
  label?: string;
  model?: string;
}

/** The credential is tried before it is kept. */
export type ClaudeSetTokenResult =
  | { ok: true; status: ClaudeAccountStatus }
  | { ok: false; reason: string; message: string };

export interface ClaudeAiRequest {
  prompt: string;
  system?: string;
  maxTokens?: number;
}

export type ClaudeAiResult = { ok: true; text: string } | { ok: false; reason: string; message: string };
