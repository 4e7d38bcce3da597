/** Microsoft's rules for the Inbox. What only Microsoft knows of a rule stays when it is changed from here. */
import * as z from 'zod/mini';
import type { MailRule, MailRuleActions, RuleConditions } from '../../src/engine/rules.ts';
import type { DiscoveredFolder } from '../store/types.ts';
import { graphOf, readAll } from './graph.ts';
import {
  areAlike,
  createOnce,
  foreignFields,
  type KeptRules,
  refused,
  removeAt,
  ruleIsGone,
  withoutForeign,
} from './keptRules.ts';
import { microsoftFolders } from './microsoftFolders.ts';
import { ANYTHING, type Road } from './road.ts';

const texts = z.nullish(z.array(z.string()));
const flag = z.nullish(z.boolean());
const people = z.nullish(z.array(z.object({ emailAddress: z.object({ address: z.nullish(z.string()) }) })));
/**
 * Loose, so that conditions without a name here survive the parse. foreignConditions shows them,
 * and `update` sends them back unchanged; a strict shape would lose them in both places. The same
 * holds for ACTIONS.
 */
const CONDITIONS = z.looseObject({
  fromAddresses: people,
  senderContains: texts,
  subjectContains: texts,
  hasAttachments: flag,
});
const ACTIONS = z.looseObject({
  delete: flag,
  markAsRead: flag,
  moveToFolder: z.nullish(z.string()),
  forwardTo: people,
  forwardAsAttachmentTo: people,
  redirectTo: people,
});
const RULE = z.object({
  id: z.string(),
  displayName: z.nullish(z.string()),
  sequence: z.nullish(z.number()),
  isEnabled: flag,
  isReadOnly: flag,
  conditions: z.nullish(CONDITIONS),
  exceptions: z.nullish(z.record(z.string(), z.unknown())),
  actions: z.nullish(ACTIONS),
});
type MessageRule = z.infer<typeof RULE>;

const NO_STAR = 'Microsoft cannot star mail by a rule, so this rule does not.';
const partOfSender = (domain: string) =>
  `Microsoft looks for "@${domain}" anywhere in the sender's address, so longer domains that begin like it count too.`;

export function microsoftRules(road: Road, folders: DiscoveredFolder[]): KeptRules {
  const address = `${graphOf(road)}/mailFolders/inbox/messageRules`;
  const places = microsoftFolders(road, folders);
  const one = (id: string) => `${address}/${encodeURIComponent(id)}`;

  const rules = () => readAll(road, address, RULE);

  // The folder ids of all rules are collected first, so that one call of `keysOf` serves them all
  // and the tree of folders is not walked again for each rule.
  async function shown(all: MessageRule[]): Promise<MailRule[]> {
    const keys = await places.keysOf(
      new Set(all.map(({ actions }) => actions?.moveToFolder).filter((id) => !!id)) as Set<string>,
    );
    return all.map(({ id, displayName, isEnabled, isReadOnly, conditions, exceptions, actions }) => ({
      // Without an id nobody tries to change what only Outlook can.
      ...(isReadOnly ? {} : { id }),
      name: displayName || 'Rule',
      enabled: isEnabled !== false,
      conditions: { ...conditionsOf(conditions), ...foreignConditions(conditions), ...foreignFields({ exceptions }) },
      actions: { ...actionsOf(actions, keys), ...foreignActions(actions) },
    }));
  }

  // Rules that are read-only have no id in the shown form and drop out here. So neither createOnce
  // nor the check after an update can settle on one of them.
  async function listed(): Promise<(MailRule & { id: string })[]> {
    return (await shown(await rules())).flatMap(({ id, ...rule }) => (id === undefined ? [] : [{ id, ...rule }]));
  }

  /** The rule as Microsoft can have it. */
  function possible(rule: MailRule): { wanted: MailRule; warnings: string[] } {
    const { star, ...actions } = rule.actions;
    const { sender_domain: domain } = rule.conditions;
    // A rule that does nothing but star would have no action left. One that also moves mail is
    // kept without its star, and a warning says so.
    if (star && Object.keys(actions).length === 0) throw refused('Microsoft cannot star mail by a rule');
    return {
      wanted: { ...rule, actions },
      warnings: [...(star ? [NO_STAR] : []), ...(domain ? [partOfSender(domain)] : [])],
    };
  }

  // Has to finish before the rule is written: `idOf` throws for a folder that is missing or
  // ambiguous, and then nothing has been sent.
  const actionsFor = async ({ delete: isDeleted, mark_read, move_to_folder: folder }: MailRuleActions) => ({
    ...(isDeleted && { delete: true }),
    ...(mark_read && { markAsRead: true }),
    ...(folder && { moveToFolder: await places.idOf(folder) }),
  });

  return {
    list: async () => shown(await rules()),

    async create(rule) {
      const { wanted, warnings } = possible(rule);
      const actions = await actionsFor(wanted.actions);
      // An existing rule counts as the wanted one only if name, state, conditions and actions are
      // all equal. It is then returned, and no second one is created.
      const created = await createOnce(
        listed,
        (known) => areAlike(known, wanted),
        async () => {
          // The new rule runs after the others: sequences 1, 2 and 5 give 6. The 0 makes the first
          // rule of an empty list 1, where Math.max alone would give -Infinity.
          const sequence = Math.max(0, ...(await rules()).map((known) => known.sequence ?? 0)) + 1;
          const { name: displayName, enabled: isEnabled, conditions } = wanted;
          const body = { displayName, sequence, isEnabled, conditions: conditionsFor(conditions), actions };
          return road.ask(address, RULE, { method: 'POST', body });
        },
      );
      return { rule: created, warnings };
    },

    async update(id, change) {
      // A rule that is read-only is treated like one that is gone, in keeping with `shown`, which
      // gives it no id.
      const earlier = (await rules()).find((known) => known.id === id && !known.isReadOnly);
      if (!earlier) throw ruleIsGone();
      const before = (await shown([earlier]))[0]!;
      const { wanted, warnings } = possible(change(before));
      // A folder that is not listed was not shown either, so nobody has taken it away.
      const { moveToFolder: _, ...others } = earlier.actions ?? {};
      // Says which actions may be cleared. If the folder was not shown, `moveToFolder` is missing
      // here, so the earlier value stays unless the wanted rule names another folder.
      const shownActions = before.actions.move_to_folder === undefined ? others : earlier.actions;
      // Later layers win: what Microsoft has, then null for what could be shown here, then what is
      // wanted. If a rule had `subjectContains` ["a"], `hasAttachments` and `sentToMe`, and only
      // the subject "b" is wanted, then `subjectContains` becomes ["b"], `hasAttachments` null,
      // and `sentToMe` stays. Exceptions and sequence are not sent, so they keep their values.
      const body = {
        displayName: wanted.name,
        isEnabled: wanted.enabled,
        conditions: {
          ...earlier.conditions,
          ...cleared(conditionsFor(conditionsOf(earlier.conditions))),
          ...conditionsFor(wanted.conditions),
        },
        actions: {
          ...earlier.actions,
          ...cleared({ delete: true, markAsRead: true, moveToFolder: true }, shownActions),
          ...(await actionsFor(wanted.actions)),
        },
      };
      await road.ask(one(id), ANYTHING, { method: 'PATCH', body });
      const changed = (await listed()).find((known) => known.id === id);
      // `comparable` blanks the senders, so they are checked here. If A was replaced by B and the
      // list still says A, the change was not kept. An address that is neither A nor B passes, as
      // it may be B in Microsoft's form.
      const [had, has, wants] = [before, changed, wanted].map((one) => one?.conditions.from?.join().toLowerCase());
      const isAsBefore = has === had && wants !== had;
      if (!changed || isAsBefore || !areAlike(comparable(changed), comparable(wanted))) {
        throw refused('Microsoft reported success, but it keeps the rule as it was or in another form');
      }
      return { rule: changed, warnings };
    },

    async remove(id) {
      // removeAt accepts "not found" as success, so the list has the last word on whether the rule
      // is gone.
      await removeAt(road, one(id));
      if ((await rules()).some((known) => known.id === id)) {
        throw refused('Microsoft reported success, but it still keeps the rule');
      }
    },
  };
}

/** Null takes a field away; one that is left out stays as it is. */
const cleared = (fields: object, among: object | null | undefined = fields) =>
  Object.fromEntries(Object.keys(fields).flatMap((name) => (among && name in among ? [[name, null]] : [])));

/** Microsoft writes the addresses of colleagues in a form of its own. */
function comparable(rule: MailRule): MailRule {
  const own = withoutForeign(rule);
  // What remains of the senders is their number: two addresses become two empty texts on both
  // sides, so a lost or added one is still noticed.
  const from = own.conditions.from?.map(() => '');
  return { ...own, conditions: { ...own.conditions, ...(from && { from }) } };
}

/**
 * Conditions that are not set are left out, not sent as null. `update` relies on this twice: to
 * learn which fields to clear, and to lay the wanted ones over the nulls.
 */
const conditionsFor = ({ from, sender_domain: domain, subject_contains: words, has_attachment }: RuleConditions) => ({
  ...(from && { fromAddresses: from.map((address) => ({ emailAddress: { name: address, address } })) }),
  ...(domain && { senderContains: [`@${domain}`] }),
  ...(words && { subjectContains: words }),
  ...(has_attachment && { hasAttachments: true }),
});

function conditionsOf(conditions: MessageRule['conditions']): RuleConditions {
  const { fromAddresses, senderContains, subjectContains, hasAttachments } = conditions ?? {};
  const from = (fromAddresses ?? []).map(({ emailAddress }) => emailAddress.address ?? '').filter(Boolean);
  const domain = senderContains?.length === 1 ? /^@([^\s@]+)$/.exec(senderContains[0]!)?.[1] : undefined;
  return {
    ...(from.length > 0 && { from }),
    ...(domain && { sender_domain: domain }),
    ...(subjectContains?.length && { subject_contains: subjectContains }),
    ...(hasAttachments && { has_attachment: true }),
  };
}

function foreignConditions(conditions: MessageRule['conditions']) {
  const { fromAddresses: _, subjectContains: __, hasAttachments: ___, senderContains, ...others } = conditions ?? {};
  // A `senderContains` that is no single domain is shown as `sender_contains: true`, so the rule
  // does not look broader than it is.
  return foreignFields({ ...others, ...(!conditionsOf(conditions).sender_domain && { senderContains }) });
}

/**
 * The three ways to forward are listed because actionsOf already shows them as `forward`. Nothing
 * here writes them: actionsFor does not know them, and `update` keeps them by sending the earlier
 * actions along.
 */
const OWN_ACTIONS = new Set([
  'delete',
  'markAsRead',
  'moveToFolder',
  'forwardTo',
  'forwardAsAttachmentTo',
  'redirectTo',
]);

/**
 * An action such as `stopProcessingRules: true` appears as `stop_processing_rules: true`; one that
 * is false or empty is not shown.
 */
const foreignActions = (actions: MessageRule['actions']) =>
  foreignFields(Object.fromEntries(Object.entries(actions ?? {}).filter(([name]) => !OWN_ACTIONS.has(name))));

function actionsOf(actions: MessageRule['actions'], keys: Map<string, string>): MailRuleActions {
  // Stays undefined for a folder id without a key, and `move_to_folder` is then missing. `update`
  // takes that as the sign that the folder was never shown.
  const folder = keys.get(actions?.moveToFolder ?? '');
  const { forwardTo, forwardAsAttachmentTo, redirectTo } = actions ?? {};
  // A recipient without an address becomes "?", so that the rule still shows that it forwards
  // mail.
  const forward = [forwardTo, forwardAsAttachmentTo, redirectTo]
    .flatMap((people) => people ?? [])
    .map(({ emailAddress }) => emailAddress.address ?? '?');
  return {
    ...(actions?.delete && { delete: true }),
    ...(folder && { move_to_folder: folder }),
    ...(actions?.markAsRead && { mark_read: true }),
    ...(forward.length > 0 && { forward: forward.join(', ') }),
  };
}
