/** Draws what is seen under the pointer while files are dragged: a sheet with their kind and, for several, their number. */

const SIZE_PX = 48;
const FONT = 'bold 10px -apple-system, system-ui, sans-serif';
const PNG_DATA_URL = 'data:image/png;base64,';

export function extensionLabel(filename: string): string {
  const name = filename.split(/[\\/]/).at(-1)!;
  const dot = name.lastIndexOf('.');
  return dot > 0 && dot < name.length - 1
    ? name
        .slice(dot + 1)
        .toUpperCase()
        .slice(0, 4)
    : 'FILE';
}

/** Undefined where the page can't draw. */
export function renderAttachmentDragIcon(refs: readonly { filename: string }[]): string | undefined {
  if (!refs[0] || typeof document === 'undefined' || typeof CanvasRenderingContext2D === 'undefined') return undefined;
  try {
    const canvas = document.createElement('canvas');
    canvas.width = SIZE_PX;
    canvas.height = SIZE_PX;
    const context = canvas.getContext('2d');
    if (!context) return undefined;
    draw(context, extensionLabel(refs[0].filename), refs.length);
    const dataUrl = canvas.toDataURL('image/png');
    return dataUrl.startsWith(PNG_DATA_URL) ? dataUrl : undefined;
  } catch {
    return undefined;
  }
}

function draw(context: CanvasRenderingContext2D, label: string, count: number): void {
  context.beginPath();
  context.roundRect(6.5, 3.5, 31, 41, 4);
  context.fillStyle = '#e8ecf1';
  context.fill();
  context.strokeStyle = '#6e7684';
  context.lineWidth = 1.5;
  context.stroke();

  context.font = FONT;
  context.textAlign = 'center';
  context.textBaseline = 'middle';
  context.fillStyle = '#3d4552';
  context.fillText(label, 22, 24, 27);
  if (count === 1) return;

  context.beginPath();
  context.arc(38, 10, 9, 0, 2 * Math.PI);
  context.fillStyle = '#2f6df6';
  context.fill();
  context.fillStyle = '#ffffff';
  context.fillText(count > 99 ? '99+' : String(count), 38, 10.5);
}
