/** What a provider lends the Tavren cloud for a mailbox that its user has linked there. */
import type { Provider } from 'oidc-provider';

export interface CloudGrant {
  /** A new token for the mail server; nothing once the user or the cloud has ended the grant. */
  token(): Promise<string | undefined>;
  end(): Promise<void>;
}

export interface CloudGrants {
  /** Who said yes, by the code that the browser brought back. It is good once. */
  whoSaidYes(code: string): Promise<string | undefined>;
  /** As after the yes of whoever holds this address. */
  open(address: string): Promise<CloudGrant>;
}

interface CloudGrantPorts {
  provider: Provider;
  clientId: string;
  scopes: string[];
  revoke(grantId: string): void;
  /** Notes a token for those who ask the provider about it. */
  onToken(token: string): void;
}

export function createCloudGrants({ provider, clientId, scopes, revoke, onToken }: CloudGrantPorts): CloudGrants {
  const scope = scopes.join(' ');
  return {
    async whoSaidYes(value) {
      const code = await provider.AuthorizationCode.find(value);
      await code?.destroy();
      return code?.accountId;
    },
    async open(accountId) {
      const grant = new provider.Grant({ accountId, clientId });
      grant.addOIDCScope(scope);
      const grantId = await grant.save();
      const client = (await provider.Client.find(clientId))!;
      const refreshToken = await new provider.RefreshToken({ accountId, client, grantId, scope, gty: 'cloud' }).save();
      return {
        async token() {
          if (!(await provider.RefreshToken.find(refreshToken))) return undefined;
          const token = await new provider.AccessToken({ accountId, client, grantId, scope, gty: 'cloud' }).save();
          onToken(token);
          return token;
        },
        end: async () => revoke(grantId),
      };
    },
  };
}
