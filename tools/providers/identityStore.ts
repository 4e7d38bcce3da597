/** What an identity provider remembers as long as it runs: sessions, grants and tokens. */
import type { Adapter, AdapterPayload } from 'oidc-provider';

export interface Grant {
  address: string;
  scopes: string[];
}

export function createIdentityStore() {
  // One map serves the adapters of every model, under keys such as "RefreshToken abc", so that
  // `revoke` and `living` can look across models.
  const records = new Map<string, AdapterPayload>();
  const nowSeconds = () => Math.floor(Date.now() / 1000);
  const revoke = (grantId: string) => {
    // Records of whichever model go when they carry this grant id. The grant itself is stored
    // under its own id, hence the separate delete below. A Map may lose entries during the walk
    // without others being skipped.
    for (const [key, record] of records) if (record.grantId === grantId) records.delete(key);
    records.delete(`Grant ${grantId}`);
  };
  /** Those whose refresh token can still be used. */
  const living = () =>
    [...records].flatMap(([key, record]) => {
      // Both times count in seconds. A token that `consume` has stamped is out, even before it
      // expires.
      const isUsable = key.startsWith('RefreshToken ') && !record.consumed && record.exp! > nowSeconds();
      return isUsable ? [record] : [];
    });
  return {
    adapter(model: string): Adapter {
      const keyOf = (id: string) => `${model} ${id}`;
      const findBy = async (field: 'uid' | 'userCode', value: string) =>
        [...records].find(([key, record]) => key.startsWith(keyOf('')) && record[field] === value)?.[1];
      return {
        upsert: async (id, record) => void records.set(keyOf(id), record),
        find: async (id) => records.get(keyOf(id)),
        findByUid: (uid) => findBy('uid', uid),
        findByUserCode: (code) => findBy('userCode', code),
        consume: async (id) => void (records.get(keyOf(id))!.consumed = nowSeconds()),
        destroy: async (id) => void records.delete(keyOf(id)),
        revokeByGrantId: async (grantId) => revoke(grantId),
      };
    },
    grants: (): Grant[] => living().map(({ accountId, scope }) => ({ address: accountId!, scopes: scope!.split(' ') })),
    revoke,
    /** As the user does on the provider's own page. */
    revokeAccess(address: string) {
      // `living` has built its array before the first `revoke` deletes anything. A second token of
      // the same grant just repeats the call.
      for (const { accountId, grantId } of living()) if (accountId === address) revoke(grantId!);
    },
  };
}
