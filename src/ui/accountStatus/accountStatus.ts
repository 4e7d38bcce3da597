/** Everything that views need to show how accounts are doing. */
export * from './accountHealth.ts';
export { AccountHealthBanner } from './AccountHealthBanner.tsx';
export { AccountStatusLine } from './AccountStatusLine.tsx';
export { buildBannerModel } from './bannerModel.ts';
export * from './errorClasses.ts';
export * from './freshness.ts';
export { beginAccountReconsent, inferOAuthProvider, resolveReconsentProvider } from '../accounts/reconsent.ts';
export { classifySyncFreshness, STALE_AFTER_MS } from '../../shared/syncAge.ts';
