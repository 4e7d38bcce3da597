/** The user's templates: one begins a letter, which is then written and sent like any other. */
import { useEffect, useRef, useSyncExternalStore } from 'react';
import { mailtoMode, requestCompose } from '../../composer/composeBus.ts';
import { Button } from '../../design/Button.tsx';
import { FeedbackLine } from '../../design/FeedbackLine.tsx';
import { Card, ListRow } from '../../design/ListRow.tsx';
import { leaveFocus } from '../../focus.ts';
import { DeleteQuestion } from '../DeleteQuestion.tsx';
import { settingsPlace } from '../settingsPlace.ts';
import { TemplateEditor } from './TemplateEditor.tsx';
import { templateDesk } from './templateDesk.ts';
import { seedFromTemplate, type Template } from '../../composer/templatesModel.ts';

/**
 * A blank subject with recipients `ada` and `bob` gives "(no subject) · To ada, bob". Without
 * recipients the second part and its separator are left out.
 */
function summaryOf({ subject, to }: Template): string {
  const recipients = to.length > 0 ? [`To ${to.join(', ')}`] : [];
  return [subject.trim() || '(no subject)', ...recipients].join(' · ');
}

/**
 * The settings close only when the request was taken. Otherwise they stay open, since the failure
 * is shown below the list.
 */
function use(template: Template): void {
  if (requestCompose(mailtoMode(seedFromTemplate(template)))) settingsPlace.close();
  else templateDesk.fail('No message can be written in this window, so nothing was opened.');
}

export function TemplatesSection() {
  // The form comes from the desk, not from this component, so a template left half written is
  // shown again when the user returns to this section.
  const { templates, form, deletingId, failure } = useSyncExternalStore(templateDesk.subscribe, templateDesk.snapshot);
  const newRef = useRef<HTMLButtonElement>(null);
  const bodyRef = useRef<HTMLDivElement>(null);
  // Reads the list from storage on each mount and drops an old failure or deletion question, but
  // leaves an open form alone.
  useEffect(() => templateDesk.open(), []);

  /** The button that was pressed is gone: the keyboard goes on where it stood, or at the list's end. */
  const goBackTo = (action: 'Edit' | 'Delete', templateId: string | null) => {
    // The list has to be drawn again before its buttons can be found, so the search waits for the
    // next frame. The template is looked up only then, by id: after a rename its label already has
    // the new name.
    requestAnimationFrame(() => {
      const template = templateDesk.snapshot().templates.find(({ id }) => id === templateId);
      // The quotes that `JSON.stringify` adds, and its escaping of quotes within the name, keep
      // the selector whole: a name like `Say "hi"` would otherwise end it early. The words must
      // match the `aria-label` in `TemplateRow`.
      const label = JSON.stringify(`${action} template ${template?.name}`);
      const button = template && bodyRef.current?.querySelector<HTMLElement>(`[aria-label=${label}]`);
      leaveFocus(null, button ?? newRef.current);
    });
  };

  // A new template has a null id, which matches no row, so the focus goes to the "New template"
  // button whether it was saved or cancelled.
  if (form) return <TemplateEditor form={form} onClosed={() => goBackTo('Edit', form.id)} />;
  return (
    <div ref={bodyRef} className="tavren-templates">
      {templates.length === 0 ? (
        <p className="tavren-settings-note">
          Write a message once and use it again: create your first template. Templates stay on this computer.
        </p>
      ) : (
        <Card label="Templates">
          {templates.map((template) =>
            template.id === deletingId ? (
              <DeleteQuestion
                key={template.id}
                name={template.name}
                onCancel={() => {
                  // The question is withdrawn first, so that the row with its Delete button is
                  // there again when the frame comes.
                  templateDesk.askToDelete(null);
                  goBackTo('Delete', template.id);
                }}
                onDelete={() => {
                  // Null, because the row of a deleted template can't take the focus; it goes to
                  // "New template", beside which a failure would be shown.
                  templateDesk.delete(template.id);
                  goBackTo('Delete', null);
                }}
              />
            ) : (
              <TemplateRow key={template.id} template={template} />
            ),
          )}
        </Card>
      )}
      <div className="tavren-settings-actions">
        <Button ref={newRef} icon="add" onClick={() => templateDesk.write()}>
          New template
        </Button>
        <FeedbackLine feedback={failure === null ? null : { isFault: true, text: failure }} />
      </div>
    </div>
  );
}

/**
 * Each label names its template, so that a screen reader can tell the rows' buttons apart.
 * `goBackTo` finds the Edit and Delete buttons by these exact words.
 */
function TemplateRow({ template }: { template: Template }) {
  const { id, name } = template;
  return (
    <ListRow
      title={name}
      detail={summaryOf(template)}
      end={
        <>
          <Button size="small" aria-label={`Use template ${name}`} onClick={() => use(template)}>
            Use
          </Button>
          <Button
            size="small"
            look="quiet"
            aria-label={`Edit template ${name}`}
            onClick={() => templateDesk.write(template)}
          >
            Edit
          </Button>
          <Button
            size="small"
            look="quiet"
            aria-label={`Delete template ${name}`}
            onClick={() => templateDesk.askToDelete(id)}
          >
            Delete
          </Button>
        </>
      }
    />
  );
}
