/*
 * Draws the controls above the pane and keeps no state: what they show comes from `place`, and
 * what the user does goes out through callbacks. The owner of the place thus decides what a change
 * of scope, words or tab does to the other fields. The tabs name the pane they control by the id
 * in `pane`, and ArrowDown in the search field hands the keyboard on through `onDown`, which the
 * tab row is given too.
 */
import {
  formatNumber,
  knowledgePanelCollections,
  knowledgePanelConcepts,
  knowledgePanelDirections,
  knowledgePanelFind,
  knowledgePanelFindings,
  knowledgePanelGraph,
  knowledgePanelTabs,
  knowledgePanelYours,
  type ReadResult,
} from '@ambrovex/contracts';
import { ChoicePills, TabButton, TabRow, TextField } from '@ambrovex/ui';
import { type Place, QUERY_MAX_CHARS, TABS, type Tab } from './browserPlace.ts';

type Ready = Extract<ReadResult<'knowledge.collections'>, { readonly state: 'ready' }>;
export type Collection = Ready['collections'][number];

/**
 * Holds functions instead of finished strings, so the words are fetched at each render and not
 * once when the module loads. The Record type makes a tab without a name a type error.
 */
const TAB_NAMES: Readonly<Record<Tab, () => string>> = {
  graph: knowledgePanelGraph,
  concepts: knowledgePanelConcepts,
  findings: knowledgePanelFindings,
  directions: knowledgePanelDirections,
};

export interface BrowserHeadProps {
  readonly collections: readonly Collection[];
  readonly place: Place;
  /** The element that the tabs turn. */
  readonly pane: string;
  readonly onScope: (scope: string) => void;
  /**
   * Called with the whole text at each change of the field, without waiting for Enter.
   */
  readonly onFind: (words: string) => void;
  readonly onTab: (tab: Tab) => void;
  /** The keyboard goes from the head to the pane. */
  readonly onDown: () => void;
}

/** What stays above the pane: whose knowledge it is, what is looked for, and the ways to look at it. */
export function BrowserHead(props: BrowserHeadProps) {
  const { collections, place, pane, onScope, onFind, onTab, onDown } = props;
  // Empty collections are left out, except the one being shown: with 0 + 0 + 0 it still stays, so
  // that the current value is among the options. If just one is left there is nothing to choose,
  // and the pills are not drawn.
  const offered = collections.filter(
    ({ scope, concepts, findings, directions }) =>
      scope === place.scope || concepts + findings + directions > 0,
  );
  // Undefined when the place's scope is not among the collections, and the tabs then carry no
  // counts. Otherwise a tab's id doubles as the name of the count, so each tab id but graph must
  // also be a field of the collection.
  const current = collections.find(({ scope }) => scope === place.scope);
  return (
    <header className="know-head">
      <div className="know-filters">
        {offered.length > 1 && (
          <ChoicePills
            label={knowledgePanelCollections()}
            options={offered.map(({ scope, name, private: isOwn }) => ({
              id: scope,
              label: isOwn ? knowledgePanelYours() : <bdi>{name}</bdi>,
            }))}
            value={place.scope}
            onChange={onScope}
          />
        )}
        <div className="know-find">
          <TextField
            size="sm"
            aria-label={knowledgePanelFind()}
            placeholder={knowledgePanelFind()}
            maxLength={QUERY_MAX_CHARS}
            value={place.query}
            onChange={({ target }) => onFind(target.value)}
            onKeyDown={(event) => {
              // While an input method is composing, ArrowDown belongs to its list of suggestions
              // and must not take the focus out of the field.
              if (event.key !== 'ArrowDown' || event.nativeEvent.isComposing) return;
              event.preventDefault();
              onDown();
            }}
          />
        </div>
      </div>
      <TabRow label={knowledgePanelTabs()} onDown={onDown}>
        {TABS.map((id) => (
          <TabButton
            key={id}
            label={TAB_NAMES[id]()}
            count={id === 'graph' || !current ? undefined : formatNumber(current[id])}
            isShown={id === place.tab}
            aria-controls={pane}
            data-know-tab={id}
            onClick={() => onTab(id)}
          />
        ))}
      </TabRow>
    </header>
  );
}
