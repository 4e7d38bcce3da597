/**
 * Looks after the user's templates and the one that is being written. What is typed stays here when the settings are
 * closed; the list changes only once it has been stored.
 */
import { createStore } from '../../createStore.ts';
import { pageStorage, type ListStorage } from '../../storedList.ts';
import { watchUnsaved } from '../../unsavedWork.ts';
import {
  formatAddressList,
  MAX_BODY_LENGTH,
  MAX_TEMPLATES,
  newTemplateId,
  parseAddressList,
  readTemplates,
  validateTemplate,
  writeTemplates,
  type Template,
  type TemplateFault,
} from '../../composer/templatesModel.ts';

/**
 * All fields are plain text as typed, the recipients too; address lists are parsed only when the
 * template is saved.
 */
export type TemplateFields = Record<'name' | 'to' | 'cc' | 'bcc' | 'subject' | 'body', string>;

export interface TemplateForm {
  /** Null for a new one. */
  id: string | null;
  fields: TemplateFields;
  /** Why it was not saved, and the field to mend. */
  fault: { text: string; field: keyof TemplateFields | null } | null;
  /**
   * Set by the first keystroke and absent before it, so a form that was merely opened doesn't
   * count as unsaved work.
   */
  isTyped?: true;
}

export interface TemplateDeskState {
  templates: readonly Template[];
  form: TemplateForm | null;
  /** The one whose deletion waits for a yes. */
  deletingId: string | null;
  /** What could not be done with the list. */
  failure: string | null;
}

/**
 * Shared by all new forms. That works because `type` copies the fields and never changes them in
 * place.
 */
const EMPTY_FIELDS: TemplateFields = { name: '', to: '', cc: '', bcc: '', subject: '', body: '' };

/** The first that applies is said. */
const FAULTS: [fault: TemplateFault, field: keyof TemplateFields, text: string][] = [
  ['name_required', 'name', 'Give this template a name.'],
  ['body_too_long', 'body', `Body is too long (max ${MAX_BODY_LENGTH.toLocaleString()} characters).`],
  ['name_too_long', 'name', 'Name is too long.'],
  ['subject_too_long', 'subject', 'Subject is too long.'],
];
const NO_ROOM = `You can save up to ${MAX_TEMPLATES} templates. Delete one before adding another.`;

/**
 * Storage is a function that is called again for each read and write, and it may have none to
 * give.
 */
export interface TemplateDeskPorts {
  storage?: () => ListStorage | undefined;
  now?: () => number;
}

export function createTemplateDesk({ storage = pageStorage, now = Date.now }: TemplateDeskPorts = {}) {
  const { snapshot, subscribe, set } = createStore<TemplateDeskState>({
    templates: [],
    form: null,
    deletingId: null,
    failure: null,
  });
  // Merges only the top level: whoever changes the form must pass a whole one.
  const change = (next: Partial<TemplateDeskState>) => set({ ...snapshot(), ...next });

  // Names the work that would be lost: the typed name, or "New template" while that is blank.
  const unsaved = () => {
    const { form } = snapshot();
    return form?.isTyped ? [form.fields.name.trim() || 'New template'] : [];
  };

  // Makes a new fault object each time, which the editor needs to notice a repeated refusal.
  // Without a field the text is shown at the foot of the form.
  function refuse(text: string, field: keyof TemplateFields | null = null): void {
    const { form } = snapshot();
    if (form) change({ form: { ...form, fault: { text, field } } });
  }

  return {
    snapshot,
    subscribe,
    // The form is not touched, so what was being written survives closing and reopening the
    // settings.
    open: () => change({ templates: readTemplates(storage()), deletingId: null, failure: null }),

    /** Opens the form: for a new template, or to change one. */
    write(template?: Template): void {
      const fields = template
        ? {
            name: template.name,
            to: formatAddressList(template.to),
            cc: formatAddressList(template.cc),
            bcc: formatAddressList(template.bcc),
            subject: template.subject,
            body: template.body,
          }
        : EMPTY_FIELDS;
      // Takes the place of any form that was open, and starts without `isTyped`. A waiting
      // deletion question is withdrawn.
      change({ form: { id: template?.id ?? null, fields, fault: null }, deletingId: null, failure: null });
    },
    type(field: keyof TemplateFields, text: string): void {
      const { form } = snapshot();
      if (!form) return;
      watchUnsaved(unsaved);
      // A change in one field clears the fault of any other too; the next save checks them all
      // again.
      change({ form: { ...form, fields: { ...form.fields, [field]: text }, fault: null, isTyped: true } });
    },
    putAway: () => change({ form: null }),
    save(): void {
      const { form, templates } = snapshot();
      if (!form) return;
      const { name, to, cc, bcc, subject, body } = form.fields;
      const verdict = validateTemplate(form.fields);
      if (!verdict.ok) {
        // Several reasons may apply at once, and the order of `FAULTS` decides: with no name and
        // too long a body, the name is asked for first. The `!` holds only while each reason that
        // `validateTemplate` can give has its row there.
        const [, field, text] = FAULTS.find(([fault]) => verdict.reasons.includes(fault))!;
        return refuse(text, field);
      }
      const template: Template = {
        id: form.id ?? newTemplateId(),
        name: name.trim(),
        to: parseAddressList(to),
        cc: parseAddressList(cc),
        bcc: parseAddressList(bcc),
        subject,
        body,
        updatedAtMs: now(),
      };
      // A known id is replaced where it stands, even when the list is full. An id that is not in
      // the list, new or gone since the form was opened, is added at the end and needs room.
      const isKnown = templates.some(({ id }) => id === template.id);
      if (!isKnown && templates.length >= MAX_TEMPLATES) return refuse(NO_ROOM);
      const next = isKnown
        ? templates.map((one) => (one.id === template.id ? template : one))
        : [...templates, template];
      // The whole list is written before the state changes. If that fails, both the old list and
      // the form stay, and the form gets the reason.
      const written = writeTemplates(next, storage());
      if (written.ok) return change({ templates: next, form: null });
      refuse(
        written.reason === 'storage'
          ? 'This template could not be saved. What you wrote is still here; try again.'
          : 'The stored templates take up too much room. Delete one, then save again.',
      );
    },

    askToDelete: (id: string | null) => change({ deletingId: id, failure: null }),
    delete(id: string): void {
      const templates = snapshot().templates.filter((template) => template.id !== id);
      // Written first here too: on failure the row remains in the list. The question is closed
      // either way.
      const isWritten = writeTemplates(templates, storage()).ok;
      change(
        isWritten
          ? { templates, deletingId: null }
          : { deletingId: null, failure: 'The template could not be deleted. It is still here; try again.' },
      );
    },
    // For a failure that arises outside the desk, such as a message window that could not be
    // opened.
    fail: (failure: string) => change({ failure }),
  };
}

/**
 * One desk for the whole page: the form lives here and not in a component, so it outlasts the
 * section that shows it.
 */
export const templateDesk = createTemplateDesk();
