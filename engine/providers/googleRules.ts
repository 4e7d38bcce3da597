/**
 * Gmail's filters. They have no names and cannot be changed or switched off, so a changed one takes the place of another.
 * What only Gmail knows of a filter is shown in its name and kept when it is changed from here.
 */
import { isDeepStrictEqual } from 'node:util';
import * as z from 'zod/mini';
import type { MailRule, MailRuleActions, RuleConditions } from '../../src/engine/rules.ts';
import { isLostAnswer } from '../server/failures.ts';
import type { DiscoveredFolder } from '../store/types.ts';
import {
  createOnce,
  foreignFields,
  type KeptRules,
  namesOfFolders,
  refused,
  removeAt,
  ruleIsGone,
  type StoredRule,
} from './keptRules.ts';
import type { Road } from './road.ts';

export const GMAIL = 'https://gmail.googleapis.com/gmail/v1/users';
export const GOOGLE_SETTINGS_SCOPE = 'https://www.googleapis.com/auth/gmail.settings.basic';

/**
 * The criteria are an open record, so that kinds which no rule knows get as far as
 * foreignCriteria() and are not dropped while parsing.
 */
const FILTER = z.object({
  id: z.string(),
  criteria: z._default(z.record(z.string(), z.unknown()), {}),
  action: z._default(
    z.object({
      addLabelIds: z._default(z.array(z.string()), []),
      removeLabelIds: z._default(z.array(z.string()), []),
      forward: z.optional(z.string()),
    }),
    { addLabelIds: [], removeLabelIds: [] },
  ),
});
type Filter = z.infer<typeof FILTER>;
type Action = Filter['action'];
const NOTHING: Action = { addLabelIds: [], removeLabelIds: [] };
/** Without any, the field is missing. */
const FILTERS = z.object({ filter: z._default(z.array(FILTER), []) });
const LABELS = z.object({
  labels: z.array(z.object({ id: z.string(), name: z.string(), labelListVisibility: z.optional(z.string()) })),
});

/**
 * Gmail's own labels have ids such as "INBOX" or "STARRED".
 */
const isUserLabel = (id: string) => id.startsWith('Label_');

export const readLabels = async (road: Road) => (await road.ask(`${GMAIL}/${road.mailbox}/labels`, LABELS)).labels;

/** Keeps the names that the user gave, since Gmail has no place for them. */
export interface RuleNames {
  of(id: string): string | undefined;
  /**
   * Undefined forgets the name, as is done once a filter is gone.
   */
  save(id: string, name: string | undefined): void;
}

export function googleRules(road: Road, folders: DiscoveredFolder[], names: RuleNames): KeptRules {
  const address = `${GMAIL}/${road.mailbox}/settings/filters`;
  const known = namesOfFolders(folders);
  const filters = async () => (await road.ask(address, FILTERS)).filter;
  const remove = (id: string) => removeAt(road, `${address}/${encodeURIComponent(id)}`);

  /** The folder of the store for each label of these filters. */
  async function keysOfLabels(all: Filter[]): Promise<Map<string, string>> {
    // Spares the request for labels when no filter gives one of the user's.
    if (!all.some(({ action }) => action.addLabelIds.some(isUserLabel))) return new Map();
    // A label without a known folder goes by its own name. labelFor() takes such a name as a key
    // again, so the rule can be written back.
    const keyOf = (name: string) => known.find((folder) => folder.name === name)?.key ?? name;
    return new Map(
      (await readLabels(road)).filter(({ id }) => isUserLabel(id)).map(({ id, name }) => [id, keyOf(name)]),
    );
  }

  const shown = ({ id, criteria, action }: Filter, keys: Map<string, string>): MailRule => ({
    id,
    name: names.of(id) ?? described(criteria),
    enabled: true,
    conditions: { ...conditionsOf(criteria), ...foreignFields(foreignCriteria(criteria)) },
    actions: { ...actionsOf(action, keys), ...foreignActions(action, keys) },
  });

  // Goes from the store's key to the folder's name, and from there to the id that Gmail wants in a
  // filter. The name has to match exactly.
  async function labelFor(key: string): Promise<string> {
    const name = known.find((folder) => folder.key === key)?.name ?? key;
    const label = (await readLabels(road)).find((one) => isUserLabel(one.id) && one.name === name);
    if (!label) throw refused('Gmail has no such folder into which a rule could move mail');
    return label.id;
  }

  // To Gmail a move is a label added and "INBOX" removed. A folder whose label is "Label_7", with
  // `star`, adds "Label_7" and "STARRED" and removes "INBOX". "archive" just removes "INBOX", and
  // "trash" just adds "TRASH".
  async function actionFor({ delete: isDeleted, move_to_folder: folder, mark_read, star }: MailRuleActions) {
    const label = folder && folder !== 'archive' && folder !== 'trash' ? await labelFor(folder) : undefined;
    const added = [label, (isDeleted || folder === 'trash') && 'TRASH', star && 'STARRED'];
    const removed = [folder && folder !== 'trash' && 'INBOX', mark_read && 'UNREAD'];
    const isGiven = (id: string | false | undefined): id is string => !!id;
    return { addLabelIds: added.filter(isGiven), removeLabelIds: removed.filter(isGiven) };
  }

  // Creates the filter for a rule. With `earlier` it also carries over what a rule cannot say, but
  // it leaves the earlier filter in place; removing that is up to update().
  async function put(rule: MailRule, earlier?: Filter): Promise<{ filter: Filter; stored: StoredRule }> {
    if (rule.enabled === false) throw refused('Gmail cannot switch a rule off; delete it instead');
    const criteria = earlier ? changedCriteria(earlier.criteria, rule.conditions) : criteriaFor(rule.conditions);
    const action = withForeign(await actionFor(rule.actions), earlier?.action);
    // The second argument tells how to recognise this filter among Gmail's. The order of labels
    // does not count there, while criteria have to be equal in every value.
    const filter = await createOnce(
      filters,
      (one) => isDeepStrictEqual(one.criteria, criteria) && isDeepStrictEqual(sorted(one.action), sorted(action)),
      () => road.ask(address, FILTER, { method: 'POST', body: { criteria, action } }),
    );
    // Compares kinds, not values: if `from` and `subject` were sent and just `from` came back,
    // `subject` is lost.
    const lost = Object.keys(criteria).filter((kind) => !(kind in filter.criteria));
    if (lost.length > 0 && Object.keys(filter.criteria).length === 0) {
      // It is in force already, so it has to go before the refusal is told.
      await remove(filter.id);
      throw refused('Gmail understood none of the conditions, so the rule would concern every message');
    }
    // Has to come before shown(), which takes the name from `names`.
    names.save(filter.id, rule.name);
    const warnings = lost.map(
      (kind) => `Gmail left out the condition "${inWords(kind)}", so the rule concerns more mail.`,
    );
    return { filter, stored: { rule: shown(filter, await keysOfLabels([filter])), warnings } };
  }

  return {
    async list() {
      // Whoever may read the mail may read its filters, but not change them.
      await road.requireScope(GOOGLE_SETTINGS_SCOPE);
      const all = await filters();
      const keys = await keysOfLabels(all);
      return all.map((filter) => shown(filter, keys));
    },

    create: async (rule) => (await put(rule)).stored,

    // The new filter is made before the earlier one is removed, so a failure in between leaves two
    // rules and not none. The change is applied to the rule as list() would show it, including the
    // fields for what is foreign.
    async update(id, change) {
      const earlier = (await filters()).find((filter) => filter.id === id);
      if (!earlier) throw ruleIsGone();
      const { filter, stored } = await put(change(shown(earlier, await keysOfLabels([earlier]))), earlier);
      // If the change comes to the same filter, the id can be the earlier one. Removing it then
      // would delete the rule itself.
      if (filter.id === id) return stored;
      try {
        await remove(id);
      } catch (error) {
        const reason = isLostAnswer(error) ? 'Gmail did not confirm that it is gone' : (error as Error).message;
        // The earlier name is not forgotten in this case, since its filter may still be there.
        throw refused(`the changed rule is in force, but the earlier one may be too: ${reason}`);
      }
      names.save(id, undefined);
      return stored;
    },

    async remove(id) {
      await remove(id);
      // The list is read again, and the name is forgotten only when the filter is really missing
      // from it.
      if ((await filters()).some((filter) => filter.id === id)) {
        throw refused('Gmail reported success, but it still keeps the rule');
      }
      names.save(id, undefined);
    },
  };
}

const sorted = ({ addLabelIds, removeLabelIds, forward }: Action) => [
  addLabelIds.toSorted(),
  removeLabelIds.toSorted(),
  forward,
];

// ------------------------------------------------------------------------------------------ conditions

const quoted = (word: string) =>
  /^[\p{L}\p{N}]+$/u.test(word) && word !== 'OR' ? word : `"${word.replaceAll('"', ' ')}"`;

function criteriaFor({ from, sender_domain: domain, subject_contains: words, has_attachment }: RuleConditions) {
  // Gmail has one field for both.
  const senders = domain
    ? (from?.filter((address) => address.toLowerCase().endsWith(`@${domain}`)) ?? [`@${domain}`])
    : from;
  if (senders?.length === 0) throw refused(`none of these senders belongs to ${domain}, so the rule would do nothing`);
  return {
    ...(senders && { from: senders.join(' OR ') }),
    ...(words && { subject: words.map(quoted).join(' OR ') }),
    ...(has_attachment && { hasAttachment: true }),
  };
}

/** The terms between which Gmail chooses. */
const termsOf = (value: unknown): string[] =>
  typeof value === 'string'
    ? value
        .replace(/^\((.*)\)$/, '$1')
        .split(/ OR /)
        .map((term) => term.trim())
        .filter(Boolean)
    : [];

function conditionsOf({ from, subject, hasAttachment }: Filter['criteria']): RuleConditions {
  const senders = termsOf(from);
  const words = termsOf(subject).map((term) => term.replace(/^"([^"]*)"$/, '$1'));
  const [domain] = senders.length === 1 ? (/^@[^\s@"()]+$/.exec(senders[0]!) ?? []) : [];
  const areAddresses = senders.length > 0 && senders.every((sender) => /^[^\s@"()]+@[^\s@"()]+$/.test(sender));
  return {
    ...(areAddresses && { from: senders }),
    ...(domain && { sender_domain: domain.slice(1) }),
    ...(words.length > 0 && { subject_contains: words }),
    ...(hasAttachment === true && { has_attachment: true }),
  };
}

/** What of a filter's criteria a rule cannot say. */
function foreignCriteria(criteria: Filter['criteria']): Filter['criteria'] {
  const { from, sender_domain } = conditionsOf(criteria);
  // `from` is ours only if conditionsOf() could read it. Otherwise it is shown as foreign and kept
  // as it is.
  const isOurs = (kind: string) =>
    kind === 'subject' || kind === 'hasAttachment' || (kind === 'from' && !!(from ?? sender_domain));
  return Object.fromEntries(Object.entries(criteria).filter(([kind]) => !isOurs(kind)));
}

/** What the user has not touched stays as it is written: "invoice paid" are two words to Gmail, and quoted they are one. */
function changedCriteria(earlier: Filter['criteria'], conditions: RuleConditions): Filter['criteria'] {
  const foreign = foreignCriteria(earlier);
  const wanted: Filter['criteria'] = criteriaFor(conditions);
  // Without this, the wanted senders would silently replace the ones that a rule cannot show.
  if (foreign.from && wanted.from) throw refused('the senders of this rule can only be changed in Gmail');
  // Translated there and back, the earlier criteria show how an untouched condition would look
  // now. "invoice paid" comes out quoted on both sides, so it counts as untouched and its original
  // spelling is put back.
  const before: Filter['criteria'] = criteriaFor(conditionsOf(earlier));
  const untouched = Object.keys(wanted).filter((kind) => kind in earlier && wanted[kind] === before[kind]);
  // Later parts win. An earlier kind that is neither foreign nor wanted any more is in none of
  // them, which is how a condition gets removed.
  return { ...foreign, ...wanted, ...Object.fromEntries(untouched.map((kind) => [kind, earlier[kind]])) };
}

/** "hasAttachment" as "has attachment" */
const inWords = (kind: string) => kind.replace(/[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`);

const described = (criteria: Filter['criteria']): string =>
  Object.entries(criteria)
    .filter(([, value]) => value !== false)
    .map(([kind, value]) => (value === true ? inWords(kind) : `${inWords(kind)} ${String(value)}`))
    .join(', ')
    .slice(0, 200) || 'Rule';

// --------------------------------------------------------------------------------------------- actions

function actionsOf(
  { addLabelIds: added, removeLabelIds: removed, forward }: Action,
  keys: Map<string, string>,
): MailRuleActions {
  const isDeleted = added.includes('TRASH');
  const label = added.find(isUserLabel);
  // Without a label of the user's, leaving the Inbox means archiving. A label that `keys` does not
  // know gives undefined, and then no move is told.
  const folder = label === undefined ? 'archive' : keys.get(label);
  return {
    ...(isDeleted && { delete: true }),
    ...(!isDeleted && removed.includes('INBOX') && folder && { move_to_folder: folder }),
    ...(removed.includes('UNREAD') && { mark_read: true }),
    ...(added.includes('STARRED') && { star: true }),
    ...(forward && { forward }),
  };
}

/** What of a filter's action a rule cannot say, for its reader. */
function foreignActions(action: Action, keys: Map<string, string>): object {
  // Added to an empty action, what is left is just what a rule cannot say. So the reader sees the
  // same things that put() keeps. Adding "IMPORTANT" is shown as `mark_important`, removing "SPAM"
  // as `never_spam`.
  const { addLabelIds: added, removeLabelIds: removed } = withForeign(NOTHING, action);
  const label = added.find(isUserLabel);
  const others = [
    ...added.filter((id) => !isUserLabel(id)).map((id) => `mark_${id.toLowerCase()}`),
    ...removed.map((id) => `never_${id.toLowerCase()}`),
  ];
  return {
    ...Object.fromEntries(others.map((name) => [name, true])),
    ...(label && { add_label: { custom: keys.get(label) ?? label } }),
  };
}

/** What a rule cannot say stays. A filter gives one label of the user's at most. */
function withForeign(action: Action, earlier: Action | undefined): Action {
  if (!earlier) return action;
  // Together with the removal of "INBOX" the earlier label was a move, which the rule states
  // itself. Kept here, it would survive after the user chose another folder or none.
  const movesAway = earlier.removeLabelIds.includes('INBOX');
  const hasLabel = action.addLabelIds.some(isUserLabel);
  // A label without a move stays unless the new action brings its own. If the earlier filter only
  // added "Label_7" and the rule now marks as read, the new one does both.
  const added = earlier.addLabelIds.filter((id) =>
    isUserLabel(id) ? !movesAway && !hasLabel : id !== 'TRASH' && id !== 'STARRED',
  );
  // Both of these can be said by a rule, so the new action alone decides on them. Otherwise
  // `mark_read` could not be taken back.
  const removed = earlier.removeLabelIds.filter((id) => id !== 'INBOX' && id !== 'UNREAD');
  // The address to forward to comes from the earlier filter alone, as actionFor() passes none on.
  return {
    addLabelIds: [...action.addLabelIds, ...added],
    removeLabelIds: [...action.removeLabelIds, ...removed],
    ...(earlier.forward && { forward: earlier.forward }),
  };
}
