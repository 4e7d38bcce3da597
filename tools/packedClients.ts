/** What a packaged program knows itself by at the providers of mail, taken from the environment of whoever builds it. */
import { type PackedOAuthClients, PROVIDER_SOURCES } from '../src/main/accounts/oauth/clientConfig.ts';

export function packedClientsFrom(env: Readonly<Record<string, string | undefined>>): PackedOAuthClients {
  const { google, m365 } = PROVIDER_SOURCES;
  const valueOf = (name: string) => env[name]?.trim() ?? '';
  const [clientId, clientSecret] = [valueOf(google.clientIdEnv), valueOf(google.clientSecretEnv)];
  if (Boolean(clientId) !== Boolean(clientSecret)) {
    throw new Error(`Set both ${google.clientIdEnv} and ${google.clientSecretEnv}, or neither.`);
  }
  const microsoftId = valueOf(m365.clientIdEnv);
  return {
    google: clientId ? { clientId, clientSecret } : null,
    m365: microsoftId ? { clientId: microsoftId } : null,
  };
}
