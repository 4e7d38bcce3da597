/** The pieces that the sections are made of. */
import { useId, type ReactNode } from 'react';
import { SegmentedControl, type ChoiceGroupProps } from '../design/Choice.tsx';
import { FeedbackLine } from '../design/FeedbackLine.tsx';
import { useWriteFailure } from '../settingsStore.ts';

/** A few choices beside their name. */
export function ChoiceRow<Value extends string>(props: ChoiceGroupProps<Value>) {
  return (
    <div className="tavren-setting">
      <span className="tavren-setting-label" aria-hidden="true">
        {props.label}
      </span>
      <SegmentedControl {...props} />
    </div>
  );
}

/** Settings that belong together. */
export function SettingGroup({ title, hint, children }: { title: string; hint?: string; children: ReactNode }) {
  const id = useId();
  return (
    <section className="tavren-setting-group" aria-labelledby={id}>
      <header>
        <h4 id={id}>{title}</h4>
        {hint && <p className="tavren-field-note">{hint}</p>}
      </header>
      {children}
    </section>
  );
}

/** Says that the last change was not kept. */
export function WriteFailure() {
  const text = useWriteFailure();
  return <FeedbackLine feedback={text === undefined ? null : { isFault: true, text }} />;
}

/** For what later versions set. Nothing here looks as if it could be used. */
export function NothingToSet({ children }: { children: ReactNode }) {
  return <p className="tavren-settings-note">{children}</p>;
}
