/*
 * Chooses between a note and the graph, then shows the graph twice: as a drawing and as a list of
 * its connections. GraphPane sorts out the missing, unavailable and empty cases, so Graph can rely
 * on having concepts. The query dims concepts in the drawing but shortens the list, both by the
 * same test. Selection and camera are held by the caller, and both views report to the same
 * handlers, which keeps them in step.
 */
import {
  foldForSearch,
  knowledgePanelClaim,
  knowledgePanelConnections,
  knowledgePanelContext,
  knowledgePanelNoConcepts,
  knowledgePanelReadWithLabel,
  knowledgePanelUnread,
  type ReadResult,
} from '@ambrovex/contracts';
import { Empty } from '@ambrovex/ui';
import { memo, useCallback, useMemo } from 'react';
import { RowList } from '../../RowList.tsx';
import { type Connection, litConcept, type Selection } from './browserPlace.ts';
import type { Camera } from './camera.ts';
import { GraphDrawing } from './GraphDrawing.tsx';
import { StandingMark } from './marks.tsx';

export interface GraphPaneProps {
  readonly graph: ReadResult<'knowledge.graph'> | undefined;
  /**
   * Matters just while there is no graph; one that is already there stays visible.
   */
  readonly hasFailed: boolean;
  readonly query: string;
  readonly selection: Selection | null;
  readonly camera: Camera;
  readonly onCamera: (camera: Camera) => void;
  readonly onSelect: (selection: Selection, via: 'key' | 'pointer') => void;
  readonly onOpen: (selection: Selection) => void;
}

/** The concepts of a collection and what ties them, as a picture and as a list. */
export function GraphPane(props: GraphPaneProps) {
  const { graph, hasFailed } = props;
  // Neither graph nor failure means that the read is still under way, so nothing is drawn yet.
  if (!graph) return hasFailed ? <Empty>{knowledgePanelUnread()}</Empty> : null;
  if (graph.state === 'unavailable') return <Empty>{graph.reason}</Empty>;
  const { concepts, connections } = graph;
  if (concepts.length === 0) return <Empty>{knowledgePanelNoConcepts()}</Empty>;
  return <Graph {...props} concepts={concepts} connections={connections} />;
}

interface GraphProps extends GraphPaneProps {
  readonly concepts: readonly { readonly id: string; readonly title: string }[];
  readonly connections: readonly Connection[];
}

function Graph(props: GraphProps) {
  const { concepts, connections, query, selection, camera, onCamera, onSelect, onOpen } = props;
  // Query and titles are folded the same way before they are compared. A blank query becomes empty
  // text, which every title includes, so nothing is dimmed or left out.
  const words = foldForSearch(query.trim());
  // Keeps its identity until the folded words change. The rows below depend on it, and a new
  // function on each render would filter them again.
  const isFound = useCallback((title: string) => foldForSearch(title).includes(words), [words]);
  // One matching end is enough, so a connection stays listed with a neighbour that isn't itself
  // looked for. The words of a claim are not searched.
  const rows = useMemo(
    () => connections.filter(({ from, to }) => isFound(from.title) || isFound(to.title)),
    [connections, isFound],
  );
  return (
    <>
      <GraphDrawing
        concepts={concepts}
        connections={connections}
        camera={camera}
        onCamera={onCamera}
        selection={selection}
        lit={litConcept(selection, connections)}
        isFound={isFound}
        onSelect={onSelect}
        onOpen={() => selection && onOpen(selection)}
      />
      {rows.length > 0 && (
        <ConnectionList rows={rows} selected={selection?.id} onSelect={onSelect} onOpen={onOpen} />
      )}
    </>
  );
}

interface ConnectionListProps extends Pick<GraphPaneProps, 'onOpen' | 'onSelect'> {
  readonly rows: readonly Connection[];
  /**
   * The id of whatever is selected, be it a concept or a connection.
   */
  readonly selected: string | undefined;
}

/** Not drawn again while only the camera turns. */
const ConnectionList = memo(function ConnectionList(props: ConnectionListProps) {
  // The memo holds as long as each prop is the same object as before. That is why rows are
  // memoized in Graph, and why onSelect and onOpen should be stable functions from the caller.
  const { rows, selected, onSelect, onOpen } = props;
  return (
    <div className="know-connections">
      <RowList
        label={knowledgePanelConnections()}
        rows={rows}
        idOf={({ id }) => id}
        selected={selected}
        onSelect={({ id }, via) => onSelect({ kind: 'connection', id }, via)}
        onOpen={({ id }) => onOpen({ kind: 'connection', id })}
      >
        {(connection) => <ConnectionWords connection={connection} />}
      </RowList>
    </div>
  );
});

/** A claim reads as its sentence; a link says that its ends are read together. */
export function ConnectionWords({ connection }: { readonly connection: Connection }) {
  // Predicate and standing are read just after kind is known to be a claim. Each title has its own
  // bdi, so that text in another writing direction can't reorder the sentence.
  const { from, to, kind } = connection;
  return (
    <>
      <span className="know-row-title">
        <bdi>{from.title}</bdi>{' '}
        {kind === 'claim' ? (
          <>
            <strong>
              <bdi>{connection.predicate}</bdi>
            </strong>{' '}
            <span className="know-arrow">→</span>
          </>
        ) : (
          knowledgePanelReadWithLabel()
        )}{' '}
        <bdi>{to.title}</bdi>
      </span>
      <span className="know-row-fact">
        {kind === 'claim' ? knowledgePanelClaim() : knowledgePanelContext()}
        {kind === 'claim' && <StandingMark standing={connection.standing} />}
      </span>
    </>
  );
}
