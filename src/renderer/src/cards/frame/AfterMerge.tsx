/*
 * Draws up to two lists from a card: the `afterMerge` steps, with what they wait for, and the
 * `requiredActions`, with how they are done where that is told. It holds no state, and a section
 * stands only when its own list has entries.
 */
import type { Card } from '../../../../shared/cards/card.ts';
import {
  cardViewAfterMergeCrew,
  cardViewAfterMergeYou,
  recordWaitsOn,
} from '../../../../shared/i18n/messages.ts';
import { Label } from '../../design/index.ts';
import { LinkedWords } from '../../taskFacts/TaskLinks.tsx';
import './AfterMerge.css';

/** What goes on once the change of a merge card is in: by itself, and by the captain's own hand. */
export function AfterMerge({ card }: { readonly card: Pick<Card, 'afterMerge' | 'requiredActions'> }) {
  // Either list may be absent from a card; an absent one counts as empty, so the lengths can be
  // read below.
  const { afterMerge: steps = [], requiredActions: actions = [] } = card;
  // Without this, a card with neither list would still get an empty `aside`, since the sections
  // drop out one by one inside it.
  if (steps.length === 0 && actions.length === 0) return null;
  return (
    <aside className="after-merge" data-after-merge>
      {steps.length > 0 && (
        <section>
          <Label>{cardViewAfterMergeCrew()}</Label>
          <ul>
            {steps.map(({ title, goal, waitsFor }) => (
              <li key={`${title} ${goal}`} dir="auto">
                <LinkedWords text={title} />
                {waitsFor.length > 0 && (
                  <small>
                    {recordWaitsOn()} <LinkedWords text={waitsFor.join(', ')} />
                  </small>
                )}
              </li>
            ))}
          </ul>
        </section>
      )}
      {actions.length > 0 && (
        <section>
          <Label>{cardViewAfterMergeYou()}</Label>
          <ul>
            {actions.map(({ label, how }) => (
              <li key={label} dir="auto">
                <LinkedWords text={label} />
                {how && (
                  <small>
                    <LinkedWords text={how} />
                  </small>
                )}
              </li>
            ))}
          </ul>
        </section>
      )}
    </aside>
  );
}
