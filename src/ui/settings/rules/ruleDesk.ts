/** The rules of one mailbox and the one that is being written. The list is always what its keeper last said. */
import { createStore } from '../../createStore.ts';
import { toasts } from '../../toast/toasts.ts';
import { unusedWords } from '../../unusedWords.ts';
import { draftOf, ruleOf, senderFault, type RuleContent, type RuleDraft } from './ruleDraft.ts';
import type { KeptRule, RuleKeeper, SavedRule } from './ruleKeepers.ts';
import { buildBlockSenderRule } from './ruleModel.ts';

export interface RuleForm {
  /** Absent for a new rule. */
  before?: KeptRule;
  draft: RuleDraft;
  /** What is wrong with the senders. */
  fault?: string;
  /** It was written earlier, and never saved. */
  isTakenUp?: true;
}

export interface RuleDeskState {
  /** Null until they were read. */
  rules: readonly KeptRule[] | null;
  listFailure: string | null;
  form: RuleForm | null;
  /** The one whose deletion waits for a yes. */
  deleting: KeptRule | null;
  isBusy: boolean;
  error: string | null;
  /** What the provider did in place of what was asked. */
  approximation: readonly string[] | null;
}

const MAY_BE_GONE = ' The previous rule may have been removed — reloading from the provider.';
const VANISHED =
  'The provider reported success, but the updated rule is not in its list. Updating a rule removes the old one and creates a replacement, so the original may have been removed without the new one being created. Check your rules before relying on this one.';

/** For whoever has left the rules meanwhile. */
const reportLate = (text: string): void => void toasts.danger(text, { durationMs: 15_000 });

const approximationOf = ({ isApproximated, warnings = [] }: SavedRule) => (isApproximated ? warnings : null);

export type RuleDesk = ReturnType<typeof createRuleDesk>;

export interface RuleDeskOptions {
  /** One that no other list of rules has. */
  name: string;
  /** As the user knows it. */
  mailbox: string;
  /** Hears that the list, once readable, was refused. */
  onRefused?: (() => void) | undefined;
}

export function createRuleDesk(keeper: RuleKeeper, { name, mailbox, onRefused }: RuleDeskOptions) {
  /** Written for the rule as it stands; one that was changed elsewhere begins anew. */
  const wordsFor = (before?: KeptRule) => `${name} ${JSON.stringify(before ?? null)}`;
  const keepWords = (draft: RuleDraft, before?: KeptRule) =>
    unusedWords.keep(wordsFor(before), draft, draftOf(before), draft.name.trim() || 'New rule');
  const { snapshot, subscribe, set } = createStore<RuleDeskState>({
    rules: null,
    listFailure: null,
    form: null,
    deleting: null,
    isBusy: false,
    error: null,
    approximation: null,
  });
  let isClosed = false;
  /** Counts the readings; only the latest is shown. */
  let lastReading = 0;
  const change = (next: Partial<RuleDeskState>) => set({ ...snapshot(), ...next });

  async function list(): Promise<readonly KeptRule[] | null> {
    const reading = ++lastReading;
    const answer = await keeper.list();
    if (isClosed || reading !== lastReading) return null;
    change(answer.ok ? { rules: answer.rules, listFailure: null } : { rules: null, listFailure: answer.error });
    if (!answer.ok) onRefused?.();
    return answer.ok ? answer.rules : null;
  }

  /** One at a time; false when another is under way. */
  function begin(): boolean {
    if (snapshot().isBusy) return false;
    change({ isBusy: true, error: null, approximation: null });
    return true;
  }

  async function write(work: () => Promise<SavedRule | { ok: false; error: string }>): Promise<boolean> {
    if (!begin()) return false;
    const answer = await work();
    if (isClosed) {
      if (!answer.ok) reportLate(`The rules of ${mailbox} were not changed: ${answer.error}`);
      return answer.ok;
    }
    change(answer.ok ? { approximation: approximationOf(answer) } : { error: answer.error });
    await list();
    if (!isClosed) change({ isBusy: false });
    return answer.ok;
  }

  return {
    snapshot,
    subscribe,
    async open(): Promise<void> {
      isClosed = false;
      await list();
    },
    close(): void {
      isClosed = true;
    },

    edit(before?: KeptRule): void {
      if (snapshot().isBusy) return;
      const earlier = unusedWords.of(wordsFor(before)) as RuleDraft | undefined;
      const form = {
        draft: earlier ?? draftOf(before),
        ...(before && { before }),
        ...(earlier && { isTakenUp: true as const }),
      };
      change({ form, deleting: null, error: null });
    },
    type(draft: RuleDraft): void {
      const { form } = snapshot();
      if (!form) return;
      keepWords(draft, form.before);
      change({ form: { draft, ...(form.before && { before: form.before }) } });
    },
    accepts: (rule: RuleContent) => keeper.validate(rule).ok,
    /** Closes the form. What it holds waits until it is opened again. */
    putAway: () => change({ form: null, error: null }),
    discard(): void {
      unusedWords.forget(wordsFor(snapshot().form?.before));
      change({ form: null, error: null });
    },

    async save(): Promise<void> {
      const { form, rules } = snapshot();
      if (!form) return;
      const { before, draft } = form;
      const rule = ruleOf(draft, before);
      if (!keeper.validate(rule).ok) return;
      const fault = senderFault(draft);
      if (fault) return change({ form: { ...form, fault } });
      if (!begin()) return;

      const answer = await keeper.save(rule, before, rules ?? []);
      if (answer.ok) unusedWords.forget(wordsFor(before));
      if (isClosed)
        return answer.ok
          ? undefined
          : reportLate(`The rule “${rule.name}” of ${mailbox} was not saved: ${answer.error}`);
      const isReplaced = before !== undefined && keeper.replacesOnChange;
      if (!answer.ok) {
        change({ error: `${answer.error}${isReplaced ? MAY_BE_GONE : ''}`, isBusy: false });
        const listed = await list();
        // Saved again, what was written becomes a new rule.
        const isGone = isReplaced && listed && !listed.some(({ id }) => id === before.id);
        const open = snapshot().form;
        if (isGone && open) {
          unusedWords.forget(wordsFor(before));
          keepWords(open.draft);
          change({ form: { draft: open.draft } });
        }
        return;
      }
      // Whoever has changed it meanwhile goes on with it.
      const isGoneOnWith = () => snapshot().form !== null && snapshot().form?.draft !== draft;
      // Where rules have no order, the next new one need not wait until this one is listed.
      const isBusy = before !== undefined || keeper.reorder !== undefined || isGoneOnWith();
      change({ ...(!isGoneOnWith() && { form: null }), approximation: approximationOf(answer), isBusy });
      const listed = await list();
      if (isClosed || !isBusy) return;
      const landed = listed?.find(
        ({ id, name }) => (answer.id !== undefined && id === answer.id) || name === rule.name,
      );
      const open = snapshot().form;
      if (open && landed) {
        unusedWords.forget(wordsFor(before));
        keepWords(open.draft, landed);
      }
      change({
        ...(open && { form: { draft: open.draft, ...(landed && { before: landed }) } }),
        isBusy: false,
        ...(isReplaced && listed && !landed && { error: VANISHED }),
      });
    },

    askToDelete: (deleting: KeptRule | null) => change({ deleting, error: null }),
    async delete(rule: KeptRule): Promise<void> {
      change({ deleting: null });
      await write(() => keeper.remove(rule));
    },
    async move(from: number, to: number): Promise<void> {
      const order = [...(snapshot().rules ?? [])];
      order.splice(to, 0, ...order.splice(from, 1));
      await write(async () => keeper.reorder?.(order) ?? { ok: true });
    },
    /** Answers whether the rule was taken. */
    block: (address: string) => write(() => keeper.save(buildBlockSenderRule(address), undefined, [])),
  };
}
