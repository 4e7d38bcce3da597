/** Takes a picture of a page as it looks now, not as it was last painted. */

export const DIAG_SCREENSHOT_PAINT_TIMEOUT_MS = 250;

export interface PaintableContents<Image> {
  invalidate(): void;
  once(event: 'paint', listener: () => void): unknown;
  capturePage(): Promise<Image>;
}

export async function captureAfterPaintedFrame<Image>(
  contents: PaintableContents<Image>,
  { timeoutMs = DIAG_SCREENSHOT_PAINT_TIMEOUT_MS }: { timeoutMs?: number } = {},
): Promise<Image> {
  const { promise: painted, resolve } = Promise.withResolvers<void>();
  const timer = setTimeout(resolve, timeoutMs);
  contents.once('paint', resolve);
  contents.invalidate();
  await painted;
  clearTimeout(timer);
  return contents.capturePage();
}
