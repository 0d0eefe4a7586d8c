/*
 * Lays out a head with title, facts and buttons above a row of tabs, of which one section is shown
 * at a time. The caller supplies the sections ready-made, while the choice of tab is kept here. A
 * press on "Ask" hands the prepared words to draft. Fact is a small helper for the name and value
 * pairs inside such sections.
 */
import { knowledgePanelAsk, knowledgePanelBack, knowledgePanelSections } from '@ambrovex/contracts';
import { Button, IconButton, TabButton, TabRow } from '@ambrovex/ui';
import { type ReactNode, useId, useState } from 'react';
import { Said } from './Said.tsx';

export interface Section {
  /**
   * Must be unique among the sections, as it is both the key of the tab and what the choice is
   * remembered by.
   */
  readonly id: string;
  readonly name: string;
  /**
   * Already formatted for display; undefined stands for no number.
   */
  readonly count?: string | undefined;
  readonly body: ReactNode;
}

/** What the inspector shares whatever it shows. */
export interface InspectorActs {
  /** Puts words into the captain's message. */
  readonly draft: (words: string) => void;
  /** Back to the list, in a narrow card. */
  readonly onBack: () => void;
}

export interface InspectorFrameProps extends InspectorActs {
  /** Such as "Concept". */
  readonly kind: string;
  readonly title: string;
  readonly facts: ReactNode;
  /**
   * The first one is shown until a tab is pressed, so their order matters.
   */
  readonly sections: readonly Section[];
  /** What "Ask" begins the message with; nothing while that isn't known for sure. */
  readonly ask: string | undefined;
  readonly actions?: ReactNode;
}

/** One thing in full, in sections that the arrows turn. */
export function InspectorFrame(props: InspectorFrameProps) {
  const { kind, title, facts, sections, ask, actions, draft, onBack } = props;
  // Links each tab to the panel through aria-controls.
  const panel = useId();
  // Remembers an id and not a position, and outlives new props. A caller that wants another thing
  // to begin at its first section has to give the frame a new key, as EntryInspector does with the
  // id of the entry; another revision of that entry keeps the tab.
  const [turned, setTurned] = useState<string>();
  // A remembered id that is no longer among the sections falls back to the first. With no sections
  // at all this is undefined, and just the head is drawn.
  const shown = sections.find(({ id }) => id === turned) ?? sections[0];
  return (
    <>
      <header className="know-inspector-head">
        <div className="know-inspector-line">
          <span className="know-back">
            <IconButton size="sm" label={knowledgePanelBack()} onClick={onBack}>
              <span aria-hidden="true">←</span>
            </IconButton>
          </span>
          <span className="know-kind">{kind}</span>
          <span className="know-facts">{facts}</span>
        </div>
        <h3 className="know-title" data-know-title>
          <Said>{title}</Said>
        </h3>
        <div className="know-actions">
          <Button size="sm" disabled={ask === undefined} onClick={() => ask !== undefined && draft(ask)}>
            {knowledgePanelAsk()}
          </Button>
          {actions}
        </div>
      </header>
      {shown && (
        <>
          <TabRow label={knowledgePanelSections()}>
            {sections.map(({ id, name, count }) => (
              <TabButton
                key={id}
                label={name}
                count={count}
                isShown={id === shown.id}
                aria-controls={panel}
                data-know-tab={id}
                onClick={() => setTurned(id)}
              />
            ))}
          </TabRow>
          <div
            id={panel}
            role="tabpanel"
            aria-label={shown.name}
            className="know-section"
            data-know-section={shown.id}
          >
            {shown.body}
          </div>
        </>
      )}
    </>
  );
}

/** A fact with its name before it. */
export function Fact({ name, children }: { readonly name: string; readonly children: ReactNode }) {
  // The pair needs a dl around it, which the caller provides; the div groups name and value within
  // that list.
  return (
    <div className="know-fact">
      <dt>{name}</dt>
      <dd>{children}</dd>
    </div>
  );
}
