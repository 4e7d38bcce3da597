/** Decides whether the environment may name another address for an outside service. */
import { DEFAULT_CLOUD_API_URL } from '../../shared/productLinks.ts';

export const CLAUDE_API_URL = 'https://api.anthropic.com';
export const RESEND_API_BASE = 'https://api.resend.com';

export type ServiceUrlVerdict =
  | { ok: true; url: string }
  | {
      ok: false;
      reason: 'empty' | 'unparseable' | 'credentials_in_url' | 'unsupported_scheme' | 'origin_not_allowed';
    };

export interface ServiceUrlRules {
  isPackaged: boolean;
  /** What a packaged build accepts; development builds accept any host. */
  allowedOrigins: readonly string[];
}

export function checkServiceUrl(raw: unknown, { isPackaged, allowedOrigins }: ServiceUrlRules): ServiceUrlVerdict {
  const url = typeof raw === 'string' ? raw.trim() : '';
  if (url === '') return { ok: false, reason: 'empty' };
  const parsed = URL.parse(url);
  if (!parsed) return { ok: false, reason: 'unparseable' };
  if (parsed.username || parsed.password) return { ok: false, reason: 'credentials_in_url' };
  if (parsed.protocol !== 'https:' && parsed.protocol !== 'http:') return { ok: false, reason: 'unsupported_scheme' };
  if (isPackaged && !allowedOrigins.includes(parsed.origin)) return { ok: false, reason: 'origin_not_allowed' };
  return { ok: true, url };
}

export interface ServiceUrlSource {
  envName: string;
  env: Record<string, unknown>;
  isPackaged: boolean;
  defaultUrl: string;
  warn(line: string): void;
}

export function resolveServiceUrl({ envName, env, isPackaged, defaultUrl, warn }: ServiceUrlSource): string {
  const allowedOrigins = [new URL(defaultUrl).origin];
  const verdict = checkServiceUrl(env[envName], { isPackaged, allowedOrigins });
  if (verdict.ok) return verdict.url;
  if (verdict.reason !== 'empty') {
    const accepted = isPackaged ? `a packaged build accepts only ${allowedOrigins.join(', ')}; ` : '';
    warn(`[tavren-mail][security] ${envName} ignored (${verdict.reason}) — ${accepted}using ${defaultUrl}`);
  }
  return defaultUrl;
}

const resolver =
  (envName: string, defaultUrl: string) =>
  (env: Record<string, unknown>, isPackaged: boolean, warn: (line: string) => void): string =>
    resolveServiceUrl({ envName, env, isPackaged, defaultUrl, warn });

export const resolveTavrenApiUrl = resolver('TAVREN_API_URL', DEFAULT_CLOUD_API_URL);
export const resolveClaudeUrl = resolver('TAVREN_CLAUDE_URL', CLAUDE_API_URL);
export const resolveResendUrl = resolver('TAVREN_RESEND_URL', RESEND_API_BASE);
