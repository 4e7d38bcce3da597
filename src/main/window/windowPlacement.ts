/** Decides whether a window may come back where it stood last time. */
import type { Display, Rectangle } from '../../runtime/desktop.ts';

export type WindowBounds = Rectangle;

export const MINIMUM_SIZE = { width: 960, height: 600 };
const MAXIMUM_SIDE = 10_000;

function wholeNumbersOf(raw: unknown): WindowBounds | null {
  if (typeof raw !== 'object' || raw === null) return null;
  const { x, y, width, height } = raw as Record<string, unknown>;
  const bounds = { x, y, width, height };
  return Object.values(bounds).every(Number.isInteger) ? (bounds as WindowBounds) : null;
}

const holds = (area: Rectangle, { x, y, width, height }: WindowBounds) =>
  x >= area.x && y >= area.y && x + width <= area.x + area.width && y + height <= area.y + area.height;

/** Only a placement that lies wholly on one connected display: a window nobody can reach is worse than a moved one. */
export function validateWindowBounds(
  raw: unknown,
  displays: readonly Pick<Display, 'workArea'>[],
): WindowBounds | null {
  const bounds = wholeNumbersOf(raw);
  if (!bounds) return null;
  const { width, height } = bounds;
  if (width < MINIMUM_SIZE.width || height < MINIMUM_SIZE.height) return null;
  if (width > MAXIMUM_SIDE || height > MAXIMUM_SIDE) return null;
  return displays.some(({ workArea }) => holds(workArea, bounds)) ? bounds : null;
}
