/** The assistant's brief of the day: asked for, put in order, and kept for as long as no better one comes. */
import { fieldsOf, isFilledText, isOneOf } from '../../../bridge/values.ts';
import { parseConnectedActionSpec } from '../../connector/connectedActions.ts';
import {
  type AccountRef,
  asConfidence,
  type BriefItem,
  type BriefSection,
  CONFIDENCES,
  type ConnectorError,
  type TavrenConnector,
} from '../../connector/connector.ts';

/** More than that nobody answers in a day, and the view has no place for it. */
export const NEEDS_RESPONSE_MAX = 7;

export interface GroupedBrief {
  needsResponse: BriefItem[];
  connectedActions: BriefItem[];
  fyi: BriefItem[];
  todaysSchedule: BriefItem[];
}

const GROUP_OF: Record<BriefSection, keyof GroupedBrief> = {
  needs_response: 'needsResponse',
  connected_actions: 'connectedActions',
  fyi: 'fyi',
  todays_schedule: 'todaysSchedule',
};
const SECTIONS = Object.keys(GROUP_OF) as BriefSection[];

type Kind = 'null' | 'array' | 'object' | 'text' | 'number' | 'boolean';

/** An answer without any of its values. */
export interface BriefShape {
  bodyType: Kind;
  keys: string[];
  itemsType: Kind | 'absent';
}

export interface ShownBrief {
  status: 'ready';
  brief: GroupedBrief;
  /** Whose it is: it may be the one of the mailbox before. */
  account: AccountRef;
  atMs: number;
  /** Why there is none that is newer. */
  failure?: ConnectorError['kind'] | 'malformed';
}

export type BriefState =
  | { status: 'idle' }
  | { status: 'loading' }
  | ShownBrief
  | { status: 'error'; error: ConnectorError }
  | { status: 'empty' }
  | { status: 'malformed'; shape: BriefShape };

function kindOf(value: unknown): Kind {
  if (value === null || value === undefined) return 'null';
  if (Array.isArray(value)) return 'array';
  return typeof value === 'string' ? 'text' : (typeof value as Kind);
}

const MOST_KEYS = 20;

function shapeOf(body: unknown): BriefShape {
  const fields = fieldsOf(body);
  const itemsType = 'items' in fields ? kindOf(fields['items']) : 'absent';
  return { bodyType: kindOf(body), keys: Object.keys(fields).slice(0, MOST_KEYS), itemsType };
}

const TEXTS = ['sender', 'senderInitials', 'snippet', 'time', 'threadId', 'stagedDraftId'] as const;

/** Only what has a place and a headline can be shown; an action speaks for itself. */
function readItem(raw: unknown): BriefItem | null {
  const { id, section, title, why, confidence, actionSpec, ...rest } = fieldsOf(raw);
  const spec = parseConnectedActionSpec(actionSpec);
  if (!isOneOf(SECTIONS, section) || !(spec || isFilledText(title))) return null;
  return {
    id: typeof id === 'string' ? id : '',
    section,
    title: typeof title === 'string' ? title : '',
    why: typeof why === 'string' ? why : '',
    confidence: asConfidence(confidence),
    ...Object.fromEntries(TEXTS.flatMap((name) => (isFilledText(rest[name]) ? [[name, rest[name]]] : []))),
    ...(spec && { actionSpec: spec }),
  };
}

export function groupBrief(response: unknown): GroupedBrief {
  const { items } = fieldsOf(response);
  const brief: GroupedBrief = { needsResponse: [], connectedActions: [], fyi: [], todaysSchedule: [] };
  const ids = new Set<string>();
  for (const [index, raw] of (Array.isArray(items) ? items : []).entries()) {
    const item = readItem(raw);
    if (!item) continue;
    const id = item.id === '' || ids.has(item.id) ? `item-${index}` : item.id;
    ids.add(id);
    brief[GROUP_OF[item.section]].push({ ...item, id });
  }
  const rankOf = ({ confidence }: BriefItem) => CONFIDENCES.indexOf(confidence);
  brief.needsResponse.sort((one, other) => rankOf(one) - rankOf(other));
  brief.needsResponse.splice(NEEDS_RESPONSE_MAX);
  return brief;
}

export function parseBrief(body: unknown): { ok: true; brief: GroupedBrief } | { ok: false; shape: BriefShape } {
  return Array.isArray(fieldsOf(body)['items'])
    ? { ok: true, brief: groupBrief(body) }
    : { ok: false, shape: shapeOf(body) };
}

const NO_ANSWER = { ok: false, error: { kind: 'upstream', message: 'The assistant gave no answer.' } } as const;

/** An action that nobody can read is not shown. */
const isEmpty = ({ connectedActions, ...others }: GroupedBrief) =>
  !connectedActions.some(({ actionSpec }) => actionSpec) && Object.values(others).every((items) => items.length === 0);

export class BriefModel {
  #connector: Pick<TavrenConnector, 'briefGenerate'>;
  #state: BriefState = { status: 'idle' };
  #lastGood: ShownBrief | null = null;
  #lastAsked = 0;
  readonly #listeners = new Set<(state: BriefState) => void>();

  constructor(connector: Pick<TavrenConnector, 'briefGenerate'>) {
    this.#connector = connector;
  }

  current = (): BriefState => this.#state;

  lastGoodBrief = (): GroupedBrief | null => this.#lastGood?.brief ?? null;

  subscribe = (listener: (state: BriefState) => void): (() => void) => {
    this.#listeners.add(listener);
    listener(this.#state);
    return () => void this.#listeners.delete(listener);
  };

  /** Another one takes its place; what is shown stays until that has answered. */
  follow(connector: Pick<TavrenConnector, 'briefGenerate'>): void {
    this.#connector = connector;
  }

  async refresh(account: AccountRef): Promise<void> {
    const own = ++this.#lastAsked;
    if (this.#state.status !== 'ready') this.#turnTo(this.#lastGood ?? { status: 'loading' });
    const answer = await this.#connector.briefGenerate({ account }).catch(() => NO_ANSWER);
    // Another mailbox is shown by now, or this one was asked for again.
    if (own !== this.#lastAsked) return;
    if (!answer.ok) return this.#fail(answer.error.kind, { status: 'error', error: answer.error });
    const parsed = parseBrief(answer.value);
    if (!parsed.ok) return this.#fail('malformed', { status: 'malformed', shape: parsed.shape });
    if (!isEmpty(parsed.brief)) {
      this.#lastGood = { status: 'ready', brief: parsed.brief, account, atMs: Date.now() };
      return this.#turnTo(this.#lastGood);
    }
    // A list of things that can't be shown doesn't say that there is nothing.
    if (answer.value.items.length > 0) {
      return this.#fail('malformed', { status: 'malformed', shape: shapeOf(answer.value) });
    }
    this.#lastGood = null;
    this.#turnTo({ status: 'empty' });
  }

  #fail(failure: NonNullable<ShownBrief['failure']>, otherwise: BriefState): void {
    if (otherwise.status === 'malformed') {
      console.warn(`[tavren-mail][digest] no brief: ${JSON.stringify(otherwise.shape)}`);
    }
    this.#turnTo(this.#lastGood ? { ...this.#lastGood, failure } : otherwise);
  }

  #turnTo(state: BriefState): void {
    this.#state = state;
    for (const listener of this.#listeners) listener(state);
  }
}
