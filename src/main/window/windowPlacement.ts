/** Decides whether a window may come back where it stood last time. */
import * as z from 'zod';
import type { Display, Rectangle } from '../../runtime/desktop.ts';

export type WindowBounds = Rectangle;

export const MINIMUM_SIZE = { width: 960, height: 600 };
const MAXIMUM_SIDE = 10_000;

const BOUNDS: z.ZodType<WindowBounds> = z.object({
  x: z.int(),
  y: z.int(),
  width: z.int().min(MINIMUM_SIZE.width).max(MAXIMUM_SIDE),
  height: z.int().min(MINIMUM_SIZE.height).max(MAXIMUM_SIDE),
});

const holds = (area: Rectangle, { x, y, width, height }: WindowBounds) =>
  x >= area.x && y >= area.y && x + width <= area.x + area.width && y + height <= area.y + area.height;

/** Only a placement that lies wholly on one connected display: a window nobody can reach is worse than a moved one. */
export function validateWindowBounds(
  raw: unknown,
  displays: readonly Pick<Display, 'workArea'>[],
): WindowBounds | null {
  const { data: bounds } = BOUNDS.safeParse(raw);
  return bounds && displays.some(({ workArea }) => holds(workArea, bounds)) ? bounds : null;
}
