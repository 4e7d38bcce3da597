/** The form of a rule: which messages, and what happens to them. A name is made up from that unless one is typed. */
import { useEffect, useEffectEvent, useRef, type FormEvent } from 'react';
import type { FolderTreeItem } from '../../../data/live/folderNavigation.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import { isGmailFolderTree, systemRoleLabel } from '../../mailbox/folders/unifiedFolders.ts';
import { buildMoveMenu } from '../../mailbox/triage/moveMenu.ts';
import { Button } from '../../design/Button.tsx';
import { Checkbox, Switch } from '../../design/Choice.tsx';
import { FeedbackLine } from '../../design/FeedbackLine.tsx';
import { Select, TextField, type SelectOption } from '../../design/Field.tsx';
import { moveFocus } from '../../focus.ts';
import { markWaiting, WORDS_ARE_BACK } from '../../unusedWords.ts';
import { useFolderTree } from '../folderTree.ts';
import { useOwnEscape } from '../../design/useOwnEscape.ts';
import type { RuleDesk, RuleForm as OpenForm } from './ruleDesk.ts';
import { RuleLine } from './RuleLine.tsx';
import { ruleOf, withPlace, type RuleDraft } from './ruleDraft.ts';
import { localActionsAreEmpty, localConditionsAreEmpty, suggestedName } from './ruleModel.ts';

/**
 * Shows the rule that the desk has open and holds no draft of its own: each change sends a whole
 * new draft to the desk, which passes the form back in as a prop. On every render the draft is
 * turned into a rule, and the hint, the suggested name, the preview and the save button all work
 * from that same rule. Local rules offer archiving and labels, the others a move to the Trash.
 */
export interface RuleFormProps {
  accountId: AccountId;
  desk: RuleDesk;
  form: OpenForm;
  isLocal: boolean;
  /** Whether a rule can be kept without being used. */
  canBeOff: boolean;
  /** Whether a rule can star mail. */
  canStar: boolean;
  isBusy: boolean;
  error: string | null;
}

/** The folder that a rule names already stays a choice, also when it is gone. */
function folderOptions(folders: FolderTreeItem[] | 'unreadable' | undefined, chosen: string): SelectOption[] {
  // Until the folders are loaded, or when they could not be read, the menu is empty and only "No
  // folder" and the chosen folder are offered.
  const entries = (Array.isArray(folders) && buildMoveMenu(folders)) || [];
  const options = entries.flatMap((entry): SelectOption[] => {
    // Menu entries that are not folders are skipped, and so is the inbox.
    if (entry.kind !== 'folder' || entry.role === 'inbox') return [];
    // A role is either a plain string or an object with a custom name. Both become one string, the
    // form in which the draft holds its folder.
    return [{ value: typeof entry.role === 'string' ? entry.role : entry.role.custom, label: entry.name }];
  });
  // Without an option for its value the select could not show the folder that the rule names, so a
  // chosen folder missing from the menu is added at the end.
  const isOffered = !chosen || options.some(({ value }) => value === chosen);
  // Only a loaded list proves that a folder is gone. While loading or after a failed read, the
  // name stands without the remark.
  const gone = Array.isArray(folders) ? ' (no longer there)' : '';
  return [
    { value: '', label: 'No folder' },
    ...options,
    ...(isOffered ? [] : [{ value: chosen, label: `${systemRoleLabel(chosen)}${gone}` }]),
  ];
}

/**
 * Finds the field by the name attribute that text('from') gives it, so the two must change
 * together.
 */
const focusSenders = (form: HTMLFormElement | null) => moveFocus(form?.querySelector<HTMLElement>('[name=from]'));

export function RuleForm({ accountId, desk, form, isLocal, canBeOff, canStar, isBusy, error }: RuleFormProps) {
  const { draft, before, fault, isTakenUp } = form;
  const formRef = useRef<HTMLFormElement>(null);
  const folders = useFolderTree(accountId);
  const hasLabels = Array.isArray(folders) && isGmailFolderTree(folders);
  // Looks at the rule as it was opened, not at the draft. The label field thus stays visible in a
  // mailbox without labels, even while the user is clearing it.
  const hadLabel = Boolean(before?.actions.add_label?.custom);
  // An effect event reads the current props without becoming a dependency of the effect. The focus
  // must move first, because markWaiting is given whatever element has it then, and this happens
  // for a new rule only.
  const begin = useEffectEvent(() => {
    focusSenders(formRef.current);
    if (!before) markWaiting(document.activeElement);
  });
  // The empty list makes this run on mount only; running it again would pull the focus away while
  // the user types.
  useEffect(() => begin(), []);
  // Runs when the fault changes, not on every render, so typing in another field is not
  // interrupted. The senders get the focus because their field is the one that shows the fault.
  useEffect(() => {
    if (fault) focusSenders(formRef.current);
  }, [fault]);

  // Escape puts the form away, whereas the Cancel button discards it; the two take different paths
  // through the desk.
  useOwnEscape(formRef, desk.putAway);
  const save = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load a new page.
    event.preventDefault();
    void desk.save();
  };
  // Lays the changed fields over the draft of this render, as the desk takes a whole draft.
  // Archive, trash and folder go through withPlace instead, since they all say where a message
  // ends up.
  const change = (fields: Partial<RuleDraft>) => desk.type({ ...draft, ...fields });
  // The field is both the name attribute and the key in the draft, so one handler serves all the
  // text fields.
  const text = (field: 'name' | 'from' | 'senderDomain' | 'subjectWords' | 'label', label: string) => ({
    name: field,
    label,
    dir: 'auto',
    autoComplete: 'off',
    spellCheck: false,
    value: draft[field],
    onChange: ({ target }: { target: HTMLInputElement }) => change({ [field]: target.value }),
  });

  // Built from the draft and the rule as it was before, if there was one, so a half-filled form
  // gives a rule too and the checks below must expect empty parts.
  const rule = ruleOf(draft, before);
  // Conditions are asked for before actions, so an empty form shows only the first hint. Deleting
  // is checked separately, so a rule that only moves mail to the Trash is not told to choose an
  // action. Null means nothing is missing, and the preview of the rule takes the place of the
  // hint.
  const missing = localConditionsAreEmpty(rule.conditions)
    ? 'Say which messages it is for.'
    : localActionsAreEmpty(rule.actions) && !rule.actions.delete
      ? 'Choose what happens to them.'
      : null;
  const verb = before ? 'Edit' : 'New';

  return (
    <form
      ref={formRef}
      className="tavren-rule-form"
      aria-label={isLocal ? `${verb} local rule` : `${verb} rule`}
      onSubmit={save}
    >
      <fieldset>
        <legend>New messages that match all of this</legend>
        <TextField {...text('from', 'From (comma-separated)')} {...(fault && { error: fault })} />
        <TextField {...text('senderDomain', 'Sender domain')} placeholder="example.org" />
        <TextField {...text('subjectWords', 'Subject contains (comma-separated)')} />
        <Checkbox
          label="Has attachment"
          isChecked={draft.hasAttachment}
          onChange={(hasAttachment) => change({ hasAttachment })}
        />
      </fieldset>
      <fieldset>
        <legend>Then</legend>
        <div className="tavren-rule-actions">
          <Checkbox label="Mark read" isChecked={draft.markRead} onChange={(markRead) => change({ markRead })} />
          {(canStar || draft.star) && (
            <Checkbox label="Star" isChecked={draft.star} onChange={(star) => change({ star })} />
          )}
          {isLocal ? (
            <Checkbox
              label="Archive"
              isChecked={draft.archive}
              onChange={(archive) => desk.type(withPlace(draft, { archive }))}
            />
          ) : (
            <Checkbox
              label="Move to Trash (soft-delete)"
              isChecked={draft.trash}
              onChange={(trash) => desk.type(withPlace(draft, { trash }))}
            />
          )}
        </div>
        <Select
          label="Move to folder"
          options={folderOptions(folders, draft.folder)}
          value={draft.folder}
          hint={folders === 'unreadable' ? 'The folders of this mailbox could not be read.' : ''}
          onChange={(folder) => desk.type(withPlace(draft, { folder }))}
        />
        {isLocal && (hasLabels || hadLabel) && <TextField {...text('label', 'Add label')} />}
        {isLocal && Array.isArray(folders) && !hasLabels && (
          <p className="tavren-field-note">
            {hadLabel
              ? 'This mailbox uses folders, not labels, so this rule can’t run. Clear its label, or choose a folder.'
              : 'This mailbox uses folders, not labels.'}
          </p>
        )}
      </fieldset>
      <TextField {...text('name', 'Name')} placeholder={suggestedName(rule.conditions)} />
      {before && canBeOff && (
        <Switch label="Use this rule" isChecked={draft.enabled} onChange={(enabled) => change({ enabled })} />
      )}
      <FeedbackLine feedback={before && isTakenUp ? { isFault: false, text: WORDS_ARE_BACK } : null} />
      <FeedbackLine feedback={error === null ? null : { isFault: true, text: error }} />
      <div className="tavren-settings-save">
        <div className="tavren-settings-actions">
          <Button type="submit" look="primary" disabled={!desk.accepts(rule)} isBusy={isBusy}>
            {isLocal ? 'Save local rule' : 'Save rule'}
          </Button>
          <Button look="quiet" onClick={desk.discard}>
            Cancel
          </Button>
          <p>{missing ?? <RuleLine rule={rule} />}</p>
        </div>
      </div>
    </form>
  );
}
