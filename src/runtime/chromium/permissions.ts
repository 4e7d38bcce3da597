/** What the browser lets a page use. It decides by itself later on, so each new document gets its grants in advance. */
import type { PermissionRequest } from '../desktop.ts';
import type { Session } from './devtools.ts';

type Policy = (request: PermissionRequest) => boolean;

/** The browser's name for each permission, and the request that the policy judges. */
const ASKED: [browserName: string, request: Pick<PermissionRequest, 'permission' | 'mediaTypes'>][] = [
  ['audioCapture', { permission: 'media', mediaTypes: ['audio'] }],
  ['videoCapture', { permission: 'media', mediaTypes: ['video'] }],
  ['clipboardSanitizedWrite', { permission: 'clipboard-sanitized-write' }],
  ['clipboardReadWrite', { permission: 'clipboard-read' }],
  ['geolocation', { permission: 'geolocation' }],
  ['notifications', { permission: 'notifications' }],
  ['midi', { permission: 'midi' }],
  ['displayCapture', { permission: 'display-capture' }],
];

export function grantsFor(url: string, policy: Policy | undefined): string[] {
  return ASKED.filter(([, request]) => policy?.({ ...request, requestingUrl: url, isMainFrame: true })).map(
    ([browserName]) => browserName,
  );
}

/** Without the browser's own questions: what nobody grants is refused. */
export const refusePermissions = (browser: Session) => browser.send('Browser.grantPermissions', { permissions: [] });

export async function grantPermissions(browser: Session, url: string, policy: Policy | undefined) {
  const { protocol, origin } = new URL(url);
  const permissions = grantsFor(url, policy);
  await browser.send('Browser.grantPermissions', { origin: protocol === 'file:' ? 'file://' : origin, permissions });
}
