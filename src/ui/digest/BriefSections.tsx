/** What a brief holds, in its four parts. */
import { useId, useState, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import type { ActionSpec, ConnectedActionClass } from '../../connector/actions.ts';
import type { BriefItem } from '../../connector/connector.ts';
import type { Entitlement } from '../../connector/session.ts';
import { Button } from '../design/Button.tsx';
import { type GroupedBrief, NEEDS_RESPONSE_MAX } from './brief.ts';
import type { BriefProps } from './Brief.tsx';
import { BriefCard } from './BriefCard.tsx';
import { ConnectedActionCard } from './ConnectedActionCard.tsx';
import { keepFocus } from './keepFocus.ts';

/**
 * Keyed by the kind of action, so a new kind doesn't compile until its entitlement is named here.
 */
const ENTITLEMENT_OF: Record<ConnectedActionClass['kind'], Entitlement> = {
  ostrel_journal_entry: 'ostrel',
  kelvo_lead_draft: 'kelvo',
};
const FEWEST = 3;
/**
 * Where the slider starts. It runs from FEWEST to NEEDS_RESPONSE_MAX, so this has to lie between
 * the two.
 */
const USUAL = 5;

/**
 * One array for good: a [] written as the default below would be a new value at each draw.
 */
const NOTHING: readonly never[] = [];

/**
 * Leaves out what only Brief needs. The two callbacks come back without the mailbox, which Brief
 * has already bound to them.
 */
export interface BriefSectionsProps extends Omit<
  BriefProps,
  'accountId' | 'briefedForRef' | 'onCatchMeUp' | 'onOpenConversation' | 'onSignInToTavren'
> {
  brief: GroupedBrief;
  onCatchMeUp(item: BriefItem): void;
  onOpenConversation?: ((item: BriefItem) => void) | undefined;
}

export function BriefSections({ brief, ...props }: BriefSectionsProps) {
  const { connector, edge, autonomy, grantedEntitlements = NOTHING, onPreviewDraft } = props;
  const [mostShown, setMostShown] = useState(USUAL);
  const { needsResponse, fyi, todaysSchedule } = brief;
  // With six letters and the usual five, the header says "5/6" and the sixth is reached with the
  // slider.
  const needed = needsResponse.slice(0, mostShown);
  // The first item with a staged draft, in the order of the parts. It looks through needed, not
  // needsResponse, so the mark can't fall on a letter that the slider hides.
  const nextItem = [...needed, ...fyi, ...todaysSchedule].find(({ stagedDraftId }) => stagedDraftId);
  const card = (item: BriefItem) => (
    <BriefCard
      item={item}
      onReviewDraft={onPreviewDraft}
      onCatchMeUp={props.onCatchMeUp}
      onOpen={props.onOpenConversation}
    />
  );
  // The schedule is drawn into edge, a place elsewhere in the page, but stays a child of this
  // component for React and shares nextItem with the other parts.
  return (
    <>
      <Section
        name="needs"
        title="Needs response"
        items={needed}
        nextItem={nextItem}
        aside={
          <>
            <small aria-label={`${needed.length} of ${needsResponse.length} shown`}>
              {`${needed.length}/${needsResponse.length}`}
            </small>
            <label className="cap">
              Show
              <input
                type="range"
                min={FEWEST}
                max={NEEDS_RESPONSE_MAX}
                value={mostShown}
                aria-label="How many to show"
                onChange={(event) => setMostShown(event.target.valueAsNumber)}
              />
            </label>
          </>
        }
      >
        {card}
      </Section>
      <div className="brief-beside">
        <Section name="actions" title="Connected actions" items={actionsIn(brief)}>
          {({ actionSpec, why }) => (
            <ConnectedActionCard
              connector={connector}
              spec={actionSpec}
              entitlement={ENTITLEMENT_OF[actionSpec.action.kind]}
              grantedEntitlements={grantedEntitlements}
              autonomy={autonomy}
              why={why}
            />
          )}
        </Section>
        <Section name="fyi" title="FYI" items={fyi} nextItem={nextItem}>
          {card}
        </Section>
      </div>
      {edge &&
        createPortal(
          <Section name="schedule" title="Today's schedule" items={todaysSchedule} nextItem={nextItem}>
            {card}
          </Section>,
          edge,
        )}
    </>
  );
}

/** Each action once: two cards could book it twice. */
function actionsIn({ connectedActions }: GroupedBrief): (BriefItem & { actionSpec: ActionSpec })[] {
  // A Map keeps the order of insertion, so the actions stay in the order of the brief and the
  // first card of each wins.
  const actions = new Map<string, BriefItem & { actionSpec: ActionSpec }>();
  for (const item of connectedActions) {
    const { actionSpec } = item;
    // Two specs are the same action when their JSON is equal, which also takes the same order of
    // fields. An item without a spec gives undefined here and is dropped by the next line.
    const id = JSON.stringify(actionSpec);
    // The JSON replaces the item's id and so becomes the key in the list. When a newer brief
    // proposes the same action under another id, React keeps the card that is there.
    if (actionSpec && !actions.has(id)) actions.set(id, { ...item, id, actionSpec });
  }
  return [...actions.values()];
}

interface SectionProps<Item> {
  name: string;
  title: string;
  items: readonly Item[];
  /** Of all parts, what one would do first. */
  nextItem?: BriefItem | undefined;
  aside?: ReactNode;
  /**
   * A function, called for each item that is drawn, so each part decides on its own card.
   */
  children(item: Item): ReactNode;
}

/** Nobody reads thousands, and drawing them takes its time. */
const ITEMS_AT_ONCE = 20;

function Section<Item extends BriefItem>({ name, title, items, nextItem, aside, children }: SectionProps<Item>) {
  const titleId = useId();
  const [mostShown, setMostShown] = useState(ITEMS_AT_ONCE);
  // After the hooks, which React needs in the same number at each draw. A part with nothing in it
  // shows no heading either.
  if (items.length === 0) return null;
  // With 45 items 25 are left, after one click 5, and after the second -15, which takes the button
  // away.
  const left = items.length - mostShown;
  // An item is marked as next by identity, so nextItem has to be the very object in items and not
  // a copy. For the others the attribute is undefined and so left out.
  return (
    <section className="brief-section" data-name={name} aria-labelledby={titleId}>
      <header>
        <h3 id={titleId}>{title}</h3>
        {aside}
      </header>
      <ul>
        {items.slice(0, mostShown).map((item) => (
          <li key={item.id} data-next={item === nextItem || undefined}>
            {children(item)}
          </li>
        ))}
      </ul>
      {left > 0 && (
        <Button
          look="quiet"
          size="small"
          onClick={(event) => {
            // Only the last click removes the button, and the keyboard with it; before that it
            // simply stays where it is.
            if (left <= ITEMS_AT_ONCE) keepFocus(event);
            setMostShown(mostShown + ITEMS_AT_ONCE);
          }}
        >
          {`Show more (${left})`}
        </Button>
      )}
    </section>
  );
}
