/** Exchanges address and password for the cloud's token, and forgets the password at once. */
import { fieldsOf, isNonEmptyText } from '../../../bridge/values.ts';
import { type AskCloud, isSuccess, networkReason } from './cloudRequests.ts';

export interface PasswordSessionStore {
  get(): string | null;
  /** True once it is on the disk; null removes it. */
  set(jwt: string | null): boolean;
}

/** The reasons are for diagnosis, and no closed set. */
export type LoginResult = { ok: true; email: string } | { ok: false; reason: string };

export type TavrenAuthService = ReturnType<typeof createTavrenAuthService>;

export function createTavrenAuthService({ ask, store }: { ask: AskCloud; store: PasswordSessionStore }) {
  return {
    /** `isWanted` is asked right before the token is kept: the user may have signed out, or in elsewhere, by then. */
    async login(email: string, password: string, isWanted: () => boolean = () => true): Promise<LoginResult> {
      const refused = (reason: string) => ({ ok: false as const, reason });
      const answer = await ask({ method: 'POST', path: '/api/v1/auth/login', body: { email, password } });
      if (!answer.isAnswered) return refused(networkReason(answer.cause));
      const { status, body, fault } = answer;
      if (status === 401 || status === 403) return refused('invalid_credentials');
      if (!isSuccess(status)) return refused(`server_error_${status}`);
      const { token, user } = fieldsOf(fieldsOf(body)['data']);
      if (!isNonEmptyText(token)) return refused(fault ?? 'bad_response');
      if (!isWanted()) return refused('canceled');
      if (!store.set(token)) return refused('store_unavailable');
      const named = fieldsOf(user)['email'];
      return { ok: true, email: typeof named === 'string' ? named : email };
    },
    currentJwt: () => store.get(),
    isSignedIn: () => store.get() !== null,
    logout: () => void store.set(null),
  };
}
