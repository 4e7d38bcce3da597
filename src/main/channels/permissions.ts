/** What a page may do beyond drawing: use the microphone and write clean text to the clipboard. Nothing else. */
import { isOneOf } from '../../../bridge/values.ts';

export const RENDERER_GRANTABLE_PERMISSIONS = ['media', 'clipboard-sanitized-write'] as const;

export interface PermissionQuery {
  permission: string;
  /** Missing when the browser does not say which frame asks. */
  requestingUrl?: string;
  isMainFrame: boolean;
  mediaTypes?: readonly string[];
}

export function decideRendererPermission(
  { permission, requestingUrl, isMainFrame, mediaTypes = [] }: PermissionQuery,
  isAppDocument: (url: string) => boolean,
): boolean {
  if (!isOneOf(RENDERER_GRANTABLE_PERMISSIONS, permission)) return false;
  if (!isMainFrame || !requestingUrl || !isAppDocument(requestingUrl)) return false;
  return permission !== 'media' || (mediaTypes.length > 0 && mediaTypes.every((kind) => kind === 'audio'));
}
