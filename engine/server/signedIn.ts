import type { AccessToken, AccessTokens } from '../types.ts';
import { ServerFailure } from '../types.ts';

/** Signs in somewhere. A token that is refused may just have ended: another one is tried before that counts as a refusal. */
export async function signedIn<T>(
  tokens: AccessTokens | undefined,
  connect: (token?: AccessToken) => Promise<T>,
): Promise<T> {
  const token = await tokens?.current();
  try {
    return await connect(token);
  } catch (error) {
    const isRefused = error instanceof ServerFailure && error.kind === 'auth_required';
    if (!tokens || !token || !isRefused) throw error;
    return connect(await tokens.instead(token));
  }
}
