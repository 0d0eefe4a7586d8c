/*
 * Shows a connection of the context kind in the inspector's frame: the reason for it, then its two
 * ends as rows. Opening a row turns that end's id into an entry selection and passes it to `onGo`,
 * which does the rest. Any other connection gets the words for something that is gone.
 */
import { knowledgePanelContext, knowledgePanelGone, knowledgePanelOverview } from '@ambrovex/contracts';
import { Empty } from '@ambrovex/ui';
import { RowList } from '../../RowList.tsx';
import { contextAskWords } from './askWords.ts';
import { type Connection, entrySelection, type Selection } from './browserPlace.ts';
import { type InspectorActs, InspectorFrame } from './InspectorFrame.tsx';
import { Said } from './Said.tsx';

export interface ContextInspectorProps extends InspectorActs {
  /**
   * Undefined when the selected id is not found in the graph, which is also so while the graph is
   * not ready.
   */
  readonly connection: Connection | undefined;
  readonly onGo: (selection: Selection) => void;
}

/** Why one concept is read with another. */
export function ContextInspector({ connection, onGo, ...acts }: ContextInspectorProps) {
  // The optional chain lets one test turn away both a missing connection and one of another kind,
  // before the fields below are read.
  if (connection?.kind !== 'context') return <Empty>{knowledgePanelGone()}</Empty>;
  const { id, from, to, reason } = connection;
  // The list gets neither `selected` nor `onSelect`. Tab therefore reaches `from` first, the
  // arrows move just the focus, and a pointer press opens a row as Enter does.
  const overview = (
    <>
      <p className="know-prose">
        <Said>{reason}</Said>
      </p>
      <RowList
        label={knowledgePanelContext()}
        rows={[from, to]}
        idOf={(end) => end.id}
        onOpen={(end) => onGo(entrySelection(end.id))}
      >
        {({ title }) => (
          <span className="know-row-title">
            <bdi>{title}</bdi>
          </span>
        )}
      </RowList>
    </>
  );
  return (
    <InspectorFrame
      {...acts}
      key={id}
      kind={knowledgePanelContext()}
      title={`${from.title} – ${to.title}`}
      facts={null}
      ask={contextAskWords(connection)}
      sections={[{ id: 'overview', name: knowledgePanelOverview(), body: overview }]}
    />
  );
}
