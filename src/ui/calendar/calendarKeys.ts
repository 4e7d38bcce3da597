/**
 * The way through days and events by arrow. Whatever can be opened there names its day in `data-day`, and stands in the page in
 * the order of its day.
 */

const ITEM = '[data-day]';
const dayOf = (item: HTMLElement): string => item.dataset['day']!;

const itemsOf = (body: ParentNode): HTMLElement[] => [...body.querySelectorAll<HTMLElement>(ITEM)];

const isAhead = ({ dataset }: HTMLElement) => 'event' in dataset && !('past' in dataset);

/** Where the keyboard begins: at what is on or comes next. */
export function firstPlace(body: ParentNode): HTMLElement | undefined {
  const items = itemsOf(body);
  return (
    items.find((item) => 'selected' in item.dataset) ??
    body.querySelector<HTMLElement>('[aria-current="date"] > [data-day]') ??
    items.find(isAhead) ??
    items[0]
  );
}

/** Of the day, or of the one nearest to it that has anything. */
export function nearestItem(body: ParentNode, day: string | null): HTMLElement | undefined {
  if (day === null) return firstPlace(body);
  const items = itemsOf(body);
  const wanted = Date.parse(day);
  const distance = (other: string) => Math.abs(Date.parse(other) - wanted);
  const [nearest] = [...new Set(items.map(dayOf))].sort((a, b) => distance(a) - distance(b));
  const ofDay = items.filter((item) => dayOf(item) === nearest);
  return ofDay.find(isAhead) ?? ofDay[0];
}

/** Where the keyboard goes on when an item is deleted: at the next one, or else the one before. */
export function heirsOf(body: ParentNode, item: HTMLElement | null): HTMLElement[] {
  const items = itemsOf(body);
  const at = item ? items.indexOf(item) : -1;
  return at < 0 ? [] : [items[at + 1], items[at - 1]].filter((heir) => heir !== undefined);
}

/** Tab reaches the one item at which the keyboard was last. */
export function letTabReach(body: ParentNode, item: HTMLElement | undefined): void {
  for (const other of body.querySelectorAll<HTMLElement>(`${ITEM}[tabindex="0"]`)) other.tabIndex = -1;
  if (item) item.tabIndex = 0;
}

const middleOf = (item: HTMLElement): number => {
  const { top, height } = item.getBoundingClientRect();
  return top + height / 2;
};

/** Of another day, whatever stands at the same height. */
function besides(from: HTMLElement, ofDay: readonly HTMLElement[]): HTMLElement | undefined {
  const height = middleOf(from);
  const distance = (item: HTMLElement) => Math.abs(middleOf(item) - height);
  return ofDay.reduce<HTMLElement | undefined>(
    (nearest, item) => (nearest && distance(nearest) <= distance(item) ? nearest : item),
    undefined,
  );
}

export type ArrowKey = 'ArrowUp' | 'ArrowDown' | 'ArrowLeft' | 'ArrowRight';
export const isArrowKey = (key: string): key is ArrowKey => /^Arrow(Up|Down|Left|Right)$/.test(key);

const DAYS_IN_WEEK = 7;

/** Undefined at the period's edge. */
export function itemTowards(body: ParentNode, from: HTMLElement, key: ArrowKey): HTMLElement | undefined {
  const items = itemsOf(body);
  const isOnwards = key === 'ArrowDown' || key === 'ArrowRight';
  const isUpright = key === 'ArrowDown' || key === 'ArrowUp';
  const day = dayOf(from);
  const next = items[items.indexOf(from) + (isOnwards ? 1 : -1)];
  const cell = from.closest('[role="gridcell"]');
  if (isUpright && (!cell || (next && dayOf(next) === day))) {
    const isList = from.closest('.agenda') !== null;
    return next && (isList || dayOf(next) === day) ? next : undefined;
  }
  const days = [...new Set(items.map(dayOf))].sort();
  const step = (isUpright ? DAYS_IN_WEEK : 1) * (isOnwards ? 1 : -1);
  const wanted = days[days.indexOf(day) + step];
  if (wanted === undefined) return undefined;
  const ofDay = items.filter((item) => dayOf(item) === wanted);
  // Downwards a day is entered at its number, upwards at its last line.
  if (isUpright) return isOnwards ? ofDay[0] : ofDay.at(-1);
  return besides(from, ofDay);
}
