/** How a file looks at a glance: its own picture where there is one, else a card that says what it is. */
import type { ReactNode } from 'react';
import { formatBytes } from '../../shared/formatBytes.ts';
import type { AttachmentRow } from './attachmentsModel.ts';

export type ThumbnailSize = 'sm' | 'md' | 'lg';
export type RenderThumbnail = (row: AttachmentRow, options: { size: ThumbnailSize }) => ReactNode;

/**
 * Only a data address of an image is drawn as a picture. A missing address, or one of another
 * kind, leads to the card, so no other address gets into src. The size falls back to 'md' both
 * without options and with options that leave it out.
 */
export const renderThumbnail = (row: AttachmentRow, { size = 'md' }: { size?: ThumbnailSize } = {}): ReactNode =>
  row.thumbnailDataUri?.startsWith('data:image/') ? (
    <img className={`file-thumb file-thumb--${size}`} src={row.thumbnailDataUri} alt="" draggable={false} aria-hidden />
  ) : (
    <TypeCard row={row} size={size} />
  );

export function TypeCard({ row, size = 'md' }: { row: AttachmentRow; size?: ThumbnailSize }) {
  const { typeLabel, filename, sizeBytes, senderName } = row;
  // Empty parts are dropped before joining, so a file without a sender's name shows its size with
  // no separator after it.
  return (
    <span className={`file-thumb file-thumb--${size}`} aria-hidden="true">
      <b data-drawn={typeLabel} />
      <span className="file-thumb-name" title={filename}>
        {filename}
      </span>
      <small>{[formatBytes(sizeBytes), senderName].filter(Boolean).join(' · ')}</small>
    </span>
  );
}
