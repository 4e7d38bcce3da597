/** What is seen under the pointer while files are dragged. */

/** A sheet of paper, 48 by 48 pixels. */
export const DRAG_FALLBACK_ICON_PNG_DATA_URL =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAADAAAAAwCAMAAABg3Am1AAAACVBMVEUAAADo7PFudoR7c1RQAAAAAXRSTlMAQObYZgAAAEBJREFUeNpjYBi8gAkPIFU9Nh1AQUacAJsOfOpBOkY1DG4NmImC2hpGg3U0WEeDdVTDUNZAYqVIcrVLesU+iAAA5X4GsfBU+YEAAAAASUVORK5CYII=';

const PNG_SIGNATURE = '89504e470d0a1a0a';
const WIDTH_AT = 16;
const HEIGHT_AT = 20;

function isDrawable(dataUrl: string): boolean {
  const bytes = Buffer.from(dataUrl.slice(dataUrl.indexOf(',') + 1), 'base64');
  if (bytes.length < HEIGHT_AT + 4 || bytes.toString('hex', 0, 8) !== PNG_SIGNATURE) return false;
  return bytes.readUInt32BE(WIDTH_AT) > 0 && bytes.readUInt32BE(HEIGHT_AT) > 0;
}

/** Never without one. */
export const resolveDragIcon = (iconDataUrl: string | undefined): string =>
  iconDataUrl !== undefined && isDrawable(iconDataUrl) ? iconDataUrl : DRAG_FALLBACK_ICON_PNG_DATA_URL;
