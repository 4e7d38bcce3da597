/** The runtime's own print dialog. It runs in a window of its own, as `dialogPages.ts` says. */

export interface PrintBoxView {
  /**
   * Queue names as the system gives them. They travel back unchanged as the chosen `printer`.
   */
  printers: string[];
  /**
   * A name that is not among `printers` leaves the list with nothing selected.
   */
  preferred: string;
}

export const PRINT_STYLE = `
  main { display: grid; grid-template-columns: max-content 1fr; gap: 12px 16px; align-items: center; align-content: start; }
  main label { margin: 0; color: var(--quiet); }
  main input, main select { width: 100%; min-width: 0; height: 32px; padding: 0 10px; border: 1px solid var(--edge); border-radius: 6px;
    background: var(--field); color: inherit; font: inherit; }
  main input { user-select: text; }
  main input[type=number] { width: 84px; }
  main input:invalid { border-color: var(--error); }
`;

/**
 * Builds the fields and the footer, wires them to one answer through `tell`, and returns what
 * `heightFor` makes of the content's height.
 */
export function drawPrintBox(view: PrintBoxView) {
  const { tell, make, heightFor, isDeaf, commandKey } = __tavrenDialogTools;
  const main = make('main');
  const addField = <Field extends HTMLElement>(text: string, field: Field): Field => {
    const label = make('label', '', text);
    field.id = text;
    label.htmlFor = text;
    main.append(label, field);
    return field;
  };
  const printer = addField('Printer', make('select'));
  // Only the label loses its underscores: `Front_Desk` reads "Front Desk", but the option's value
  // stays `Front_Desk`.
  for (const name of view.printers) printer.append(new Option(name.replaceAll('_', ' '), name));
  printer.value = view.preferred;
  const copies = addField('Copies', make('input'));
  Object.assign(copies, { type: 'number', min: '1', max: '99', value: '1', required: true });
  const pages = addField('Pages', make('input'));
  // The browser matches the pattern against the whole value and skips it for an empty field, so
  // empty passes and means all pages, while "2-" is invalid.
  Object.assign(pages, { placeholder: 'All, or for example 1-3, 5', pattern: '\\s*\\d+(\\s*[\\-,]\\s*\\d+)*\\s*' });

  const footer = make('footer');
  const cancel = make('button', '', 'Cancel');
  const act = make('button', 'main', 'Print');
  footer.append(cancel, act);
  document.body.replaceChildren(main, footer);
  printer.focus();

  const leave = () => {
    if (!isDeaf()) tell({ kind: 'cancelled' });
  };
  const finish = () => {
    // Enter in a field gets here without the button, so its disabled state has to be checked
    // again.
    if (isDeaf() || act.disabled) return;
    // Spaces go, so "1-3, 5" is told as "1-3,5".
    const wanted = { printer: printer.value, copies: copies.valueAsNumber, pages: pages.value.replace(/\s/g, '') };
    tell({ kind: 'print', ...wanted });
  };
  // Input events bubble, so one listener serves both number and page fields.
  main.addEventListener('input', () => (act.disabled = !copies.validity.valid || !pages.validity.valid));
  cancel.addEventListener('click', leave);
  act.addEventListener('click', finish);
  window.addEventListener(
    'keydown',
    (event) => {
      // A held Enter must not press the focused button again and again.
      if (event.repeat && event.key === 'Enter') event.preventDefault();
      else if (event.key === 'Escape') leave();
      else if (event.key === 'Enter' && !(document.activeElement instanceof HTMLButtonElement)) finish();
      else if (event.ctrlKey || event.metaKey || /^(F\d|Browser)/.test(event.key)) {
        if (!['a', 'c', 'v', 'x', 'z'].includes(commandKey(event).toLowerCase())) event.preventDefault();
      }
    },
    true,
  );
  const { paddingBottom } = getComputedStyle(main);
  return heightFor(pages.offsetTop + pages.offsetHeight + Number.parseFloat(paddingBottom) + footer.offsetHeight);
}
