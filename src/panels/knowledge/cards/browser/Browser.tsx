/*
 * Keeps what the knowledge card shows in one `place` (scope, tab, selection, search words, pages
 * and whether the detail is open) and draws the head, the pane and the inspector from it. The
 * children report through callbacks that write fields into that place, and opening an entry or
 * going back also moves the focus with `reach`. When the card's revision differs from the one that
 * the place last heard, the place is worked out anew from the card's data. In a narrow card the
 * pane and the inspector take turns, and the one that is not in use is inert.
 */
import { knowledgePanelCameraOrbited, knowledgePanelHint, type PanelProps } from '@ambrovex/contracts';
import { useEscape } from '@ambrovex/ui';
import { useCallback, useId, useLayoutEffect, useRef, useState } from 'react';
import { useSteadyRead } from '../../useSteadyRead.ts';
import { BrowserHead, type Collection } from './BrowserHead.tsx';
import {
  askedPlace,
  entryIdOf,
  FIRST_PAGES,
  FRESH_PLACE,
  type List,
  type Place,
  type Selection,
  type Tab,
} from './browserPlace.ts';
import { ContextInspector } from './ContextInspector.tsx';
import type { Camera } from './camera.ts';
import { DirectionInspector } from './DirectionInspector.tsx';
import { EntryInspector } from './EntryInspector.tsx';
import { GraphPane } from './GraphPane.tsx';
import { ConceptsPane, DirectionsPane, FindingsPane } from './ListPane.tsx';
import { TaskWords } from './Said.tsx';
import { usePlace } from './usePlace.ts';
import { PANE, SECTION, useReach } from './useReach.ts';
import './browser.css';

/** Narrower than this, the inspector stands in the place of the list. */
const NARROW_PX = 620;
/**
 * The graph tab has no entry because its pane takes other props; it is sorted out before this
 * table is asked.
 */
const PANES = { concepts: ConceptsPane, findings: FindingsPane, directions: DirectionsPane } as const;

export interface BrowserProps extends PanelProps {
  readonly collections: readonly Collection[];
}

/** Everything that a collection holds, as a graph and as lists, with one entry in full beside them. */
export function Browser(props: BrowserProps) {
  const { collections, reads, card, cards, draft, point, view } = props;
  const root = useRef<HTMLDivElement>(null);
  const pane = useId();
  const reach = useReach(root);
  const isNarrow = useIsNarrow(root);
  const { place, setPlace, camera, setCamera } = usePlace(cards, card);
  const { scope, tab, selection, query, detail } = place;
  const [said, setSaid] = useState('');
  const { value: graph, error } = useSteadyRead(reads, 'knowledge.graph', { scope });
  // The id of any selection is tried here, but just the context inspector uses the result. It is
  // undefined while the graph isn't ready or doesn't hold that id.
  const connection =
    graph?.state === 'ready' ? graph.connections.find(({ id }) => id === selection?.id) : undefined;

  // Merges into the latest place instead of the one from this render, so two changes made in a row
  // don't undo each other.
  const change = useCallback(
    (fields: Partial<Place>) => setPlace((now) => ({ ...now, ...fields })),
    [setPlace],
  );
  // An arrow key changes just the selection, so the reader can go on walking the list, while a
  // pointer press also turns to the detail. For a key the spread gets `false`, which adds no
  // field.
  const select = useCallback(
    (next: Selection, via: 'key' | 'pointer') =>
      // In a narrow card a press would show nothing else.
      change({ selection: next, ...(via === 'pointer' && { detail: true }) }),
    [change],
  );
  const open = useCallback(
    (next: Selection) => {
      // `detail` has to change along with the focus: in a narrow card the inspector is inert until
      // then, and inert content can't take the focus.
      change({ selection: next, detail: true });
      reach(SECTION);
    },
    [change, reach],
  );
  const back = () => {
    // The selection is kept, so the pane still knows which entry was open.
    change({ detail: false });
    reach(PANE);
  };
  // New words make a new set of results, so the pages start over; a page number kept from a longer
  // list could lie past the end of the new one.
  const find = (words: string) => change({ query: words, pages: FIRST_PAGES });
  const turnCamera = (next: Camera) => {
    setCamera(next);
    setSaid(knowledgePanelCameraOrbited());
  };

  // Each Escape undoes one step. It first leaves the inspector, if the focus is inside it or it
  // covers a narrow card, and next clears the search words. With neither to do it returns false to
  // say that nothing was done here.
  useEscape(() => {
    const isInside = document.activeElement?.closest('.know-inspector') != null;
    if (isInside || (isNarrow && detail)) back();
    else if (query !== '') find('');
    else return false;
    return true;
  });

  // The window or the panel has brought the card forward, or made it.
  const revision = card?.revision ?? 0;
  // Replaced at each render, so the effect below can depend on `isHeard` alone and still work with
  // the current place, card data and collections.
  const follow = useRef(() => {});
  follow.current = () => {
    const next = askedPlace(place, card?.data, collections);
    // Noting the revision is what ends the round. With `heard` at 1 and a card revision of 2,
    // `isHeard` is false and the effect runs; `heard` becomes 2 and the same request is not
    // followed again.
    setPlace(() => ({ ...next, heard: revision }));
    reach(next.detail ? SECTION : PANE);
  };
  const isHeard = place.heard === revision;
  useLayoutEffect(() => {
    if (!isHeard) follow.current();
  }, [isHeard]);

  const shared = { reads, onGo: open, draft: (words: string) => void draft(words), onBack: back };
  // A string when the selection leads to an entry. A connection that has one is shown by the entry
  // inspector, and the context inspector is left with the connections that have none.
  const entry = selection && entryIdOf(selection);
  const list = { reads, place, onSelect: select, onOpen: open, onTurn: turnPage };
  // The list is keyed by scope below, so another collection mounts a new list instead of
  // inheriting the state of the last one.
  const ListPane = tab === 'graph' ? undefined : PANES[tab];
  // A change of scope starts from a fresh place but carries over `tab` and `heard`. A `heard` that
  // no longer equals the card's revision would make the effect follow the card's data again and
  // override the choice just made.
  return (
    <div
      ref={root}
      className="know"
      data-know-narrow={isNarrow || undefined}
      data-know-detail={detail || undefined}
    >
      <BrowserHead
        collections={collections}
        place={place}
        pane={pane}
        onScope={(next) => change({ ...FRESH_PLACE, tab, heard: place.heard, scope: next })}
        onFind={find}
        onTab={(next: Tab) => change({ tab: next, detail: false })}
        onDown={() => reach(PANE)}
      />
      <div className="know-body">
        <section
          id={pane}
          role="tabpanel"
          className="know-pane"
          data-know-pane={tab}
          inert={isNarrow && detail}
        >
          {ListPane ? (
            <ListPane key={scope} {...list} />
          ) : (
            <GraphPane
              graph={graph}
              hasFailed={error !== undefined}
              query={query}
              selection={selection}
              camera={camera}
              onCamera={turnCamera}
              onSelect={select}
              onOpen={open}
            />
          )}
        </section>
        <aside className="know-inspector" data-know-inspector={selection?.id} inert={isNarrow && !detail}>
          <TaskWords reads={reads} point={point} view={view}>
            {!selection && <p className="know-hint">{knowledgePanelHint()}</p>}
            {selection?.kind === 'direction' && (
              <DirectionInspector
                key={selection.id}
                {...shared}
                id={selection.id}
                say={setSaid}
                reach={reach}
              />
            )}
            {typeof entry === 'string' && (
              <EntryInspector key={selection?.id} {...shared} id={entry} revision={selection?.revision} />
            )}
            {selection?.kind === 'connection' && entry === undefined && (
              <ContextInspector {...shared} connection={connection} />
            )}
          </TaskWords>
        </aside>
      </div>
      <span role="status" className="know-unseen" data-know-said>
        {said}
      </span>
    </div>
  );

  // Each list has its own page, so turning the findings leaves the concepts where they were.
  function turnPage(turned: List, page: number) {
    setPlace((now) => ({ ...now, pages: { ...now.pages, [turned]: page } }));
  }
}

function useIsNarrow(element: React.RefObject<HTMLElement | null>): boolean {
  const [isNarrow, setNarrow] = useState(false);
  useLayoutEffect(() => {
    if (!element.current) return;
    // The width is that of the content box, without padding: 619 counts as narrow and 620 does
    // not.
    const watch = new ResizeObserver(([entry]) => entry && setNarrow(entry.contentRect.width < NARROW_PX));
    // Observing also reports the size that the element starts with, so no separate first
    // measurement is needed.
    watch.observe(element.current);
    return () => watch.disconnect();
  }, [element]);
  return isNarrow;
}
