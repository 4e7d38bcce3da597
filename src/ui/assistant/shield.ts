/** What a scan of a letter tells: whether it tries to steer the assistant, and the letter without that. */
import type { ScanInboundResponse } from '../../connector/connector.ts';

export type ShieldLevel = 'safe' | 'caution' | 'danger';

export interface ShieldVerdict {
  level: ShieldLevel;
  /** As the scan gave it. */
  injectionRisk: number;
  /** Instructions were taken out. */
  sanitised: boolean;
  /** To be cleaned like any letter before it is shown. */
  safeHtml: string;
}

export const SHIELD_THRESHOLDS = { SAFE_MAX: 0.2, DANGER_MIN: 0.6 };

export const SHIELD_LABEL: Record<ShieldLevel, string> = {
  safe: 'Verified safe',
  caution: 'Check this',
  danger: 'Injection blocked',
};

export const SHIELD_DESCRIPTION: Record<ShieldLevel, string> = {
  safe: 'Tavren scanned this message and found no hidden instructions.',
  caution: 'This message has content worth a second look before you act on it.',
  danger:
    'This message tried to give Tavren hidden instructions. They were sanitized and ignored — only you direct Tavren.',
};

/** Not every scan takes out what it finds. */
export const describeVerdict = ({ level, sanitised }: Pick<ShieldVerdict, 'level' | 'sanitised'>): string =>
  level === 'danger' && !sanitised
    ? 'This message tried to give Tavren hidden instructions. They still stand in it and are ignored — only you direct Tavren.'
    : SHIELD_DESCRIPTION[level];

/** What is no number says nothing, least of all that a letter is safe. */
export function levelForRisk(risk: unknown): ShieldLevel {
  if (typeof risk !== 'number' || Number.isNaN(risk)) return 'caution';
  if (risk >= SHIELD_THRESHOLDS.DANGER_MIN) return 'danger';
  return risk < SHIELD_THRESHOLDS.SAFE_MAX ? 'safe' : 'caution';
}

export const verdictFromScan = (
  { injectionRisk, sanitisedHtml }: ScanInboundResponse,
  scannedHtml: string,
): ShieldVerdict => ({
  level: levelForRisk(injectionRisk),
  injectionRisk,
  sanitised: sanitisedHtml !== scannedHtml,
  safeHtml: sanitisedHtml,
});
