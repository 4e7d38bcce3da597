/**
 * The user's sign-in to Tavren, as pages see it. A password crosses once, on its way to the main process; tokens, device
 * codes and a remembered password never cross at all.
 */

export const SESSION_LAPSE_REASONS = Object.freeze([
  /** The server refused the grant or the remembered password. */
  'grant_rejected',
  /** Nothing is kept that could renew the sign-in. */
  'no_renewal_path',
  /** The renewal did not come to its end, and is tried again. */
  'renewal_unreachable',
  'renewal_exhausted',
] as const);

/** Why a sign-in is not usable any more. No field holds free text, so that no secret can ride along. */
export interface TavrenSessionLapse {
  rail: 'device' | 'password';
  reason: (typeof SESSION_LAPSE_REASONS)[number];
  /** The user stays signed in meanwhile. */
  retrying: boolean;
}

export interface AuthState {
  /** A sign-in is kept on this device. */
  signedIn: boolean;
  /** The main process holds a token at this moment; absent reads as false. */
  platformSessionUsable?: boolean;
}

/** Why a password that was to be remembered is not. */
export type RememberError = 'unsupported' | 'store_unavailable';

export type TavrenLoginResult =
  | { ok: true; email: string; remembered: boolean; rememberError?: RememberError }
  | { ok: false; reason: string };

export interface RememberState {
  available: boolean;
  remembered: boolean;
  /** Fills the form; the password never does. */
  email: string | null;
}

/** What a user needs to approve this device on another one. */
export interface RenderableLink {
  userCode: string;
  matchCode: string;
  verificationUriComplete: string;
  verificationUri: string;
  /** In seconds. */
  expiresIn: number;
}

export type LinkBeginResult = { ok: true; link: RenderableLink } | { ok: false; reason: string };

/** `canceled` is the user's own doing. */
export type LinkAwaitResult = { ok: true } | { ok: false; reason: string };

/** What the user looks at, by its ids alone. */
export interface ChatMailContext {
  open_thread_id?: string;
  open_message_uid?: string;
  folder?: string;
}

/** Where the answer will arrive. Each chat has channels of its own, which stay inside the bridge. */
export type ChatHandshake = { ok: true; channel: string; toolChannel: string } | { ok: false; reason: string };

/** That a chat has begun; how it ends, `onDone` tells. */
export type ChatResult = { ok: true } | { ok: false; reason: string };
