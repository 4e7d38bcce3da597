/** What the list of files can be narrowed to, beside how many that leaves. */
import type { FacetChoices, FacetGroup, FacetName } from './attachmentsModel.ts';

export interface FacetPaneProps {
  groups: readonly FacetGroup[];
  choices: FacetChoices;
  /** False while there may be more files than were counted. */
  isComplete: boolean;
  onToggle(name: FacetName, value: string): void;
}

const numberText = new Intl.NumberFormat();

export function FacetPane({ groups, choices, isComplete, onToggle }: FacetPaneProps) {
  return (
    <aside className="file-facets" aria-label="Filters">
      {groups.map(({ name, title, options }) => (
        <div key={name} role="group" aria-label={title}>
          <h3 aria-hidden="true">{title}</h3>
          {options.map(({ value, label, count }) => (
            <button
              key={value}
              type="button"
              className="file-facet"
              aria-pressed={choices[name].has(value)}
              title={label}
              onClick={() => onToggle(name, value)}
            >
              <span>{label}</span> <small>{numberText.format(count) + (isComplete ? '' : '+')}</small>
            </button>
          ))}
        </div>
      ))}
    </aside>
  );
}
