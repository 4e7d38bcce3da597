/** The session with which the assistant's requests go to the cloud service. */

export const ENTITLEMENTS = ['tavren', 'ostrel', 'kelvo'] as const;
export type Entitlement = (typeof ENTITLEMENTS)[number];

export interface ConnectorSession {
  token: string;
  entitlements: Entitlement[];
  /** ISO 8601. */
  expiresAt: string;
}

/** Entitlements that this build does not know are left out. */
export function parseSession(input: unknown): ConnectorSession | null {
  const { token, entitlements, expiresAt } = (input ?? {}) as Record<string, unknown>;
  if (typeof token !== 'string' || !token.trim() || !Array.isArray(entitlements)) return null;
  if (typeof expiresAt !== 'string' || Number.isNaN(Date.parse(expiresAt))) return null;
  return { token, entitlements: entitlements.filter(isEntitlement), expiresAt };
}

export const isEntitlement = (label: unknown): label is Entitlement =>
  (ENTITLEMENTS as readonly unknown[]).includes(label);
