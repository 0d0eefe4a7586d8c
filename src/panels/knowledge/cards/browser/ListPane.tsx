/*
 * Draws the lists of concepts, findings and directions, one page at a time. Each pane turns the
 * place into the arguments of a read and hands the result to `Paged`, along with its words, a way
 * from a row to a selection, and a way to draw a row. `Paged` chooses between nothing, a message
 * and the rows, and reports turned pages, choices and openings through the callbacks. Page, query
 * and selection come in with `place`, so a turn or a choice shows once the owner hands down a new
 * one.
 */
import {
  knowledgePanelConcepts,
  knowledgePanelDirections,
  knowledgePanelFindings,
  knowledgePanelFindingsOf,
  knowledgePanelFoundNone,
  knowledgePanelNoConcepts,
  knowledgePanelNoDirections,
  knowledgePanelNoFindings,
  knowledgePanelUnread,
  type PanelProps,
} from '@ambrovex/contracts';
import { Empty } from '@ambrovex/ui';
import type { ReactNode } from 'react';
import { RowList } from '../../RowList.tsx';
import { useSteadyRead } from '../../useSteadyRead.ts';
import { entrySelection, type List, type Place, type Selection } from './browserPlace.ts';
import { DirectionMark, StandingMark } from './marks.tsx';
import { Pager } from './Pager.tsx';
import { Said } from './Said.tsx';

export interface ListPaneProps {
  readonly reads: PanelProps['reads'];
  readonly place: Place;
  readonly onTurn: (list: List, page: number) => void;
  readonly onSelect: (selection: Selection, via: 'key' | 'pointer') => void;
  readonly onOpen: (selection: Selection) => void;
}

export function ConceptsPane(props: ListPaneProps) {
  const { scope, query, pages } = props.place;
  const asked = { scope, page: pages.concepts, ...askedWords(query) };
  return (
    <Paged
      {...props}
      list="concepts"
      label={knowledgePanelConcepts()}
      none={knowledgePanelNoConcepts()}
      read={useSteadyRead(props.reads, 'knowledge.concepts', asked)}
      selectionOf={({ id }) => entrySelection(id)}
    >
      {({ title, explanation, findings }) => (
        <>
          <span className="know-row-title">
            <Said>{title}</Said>
          </span>
          {explanation !== '' && (
            <span className="know-row-text">
              <Said>{explanation}</Said>
            </span>
          )}
          {findings > 0 && (
            <span className="know-row-fact">{knowledgePanelFindingsOf({ count: findings })}</span>
          )}
        </>
      )}
    </Paged>
  );
}

/**
 * A finding is selected as a connection: `entrySelection` turns the id "f-1" into "claim:f-1". The
 * longer id is the one compared with the selection in `place`.
 */
export function FindingsPane(props: ListPaneProps) {
  const { scope, query, pages } = props.place;
  const asked = { scope, page: pages.findings, ...askedWords(query) };
  return (
    <Paged
      {...props}
      list="findings"
      label={knowledgePanelFindings()}
      none={knowledgePanelNoFindings()}
      read={useSteadyRead(props.reads, 'knowledge.findings', asked)}
      selectionOf={({ id }) => entrySelection(id)}
    >
      {({ statement, standing }) => (
        <>
          <span className="know-row-title">
            <Said>{statement}</Said>
          </span>
          <StandingMark standing={standing} />
        </>
      )}
    </Paged>
  );
}

/**
 * The selection is built here because `entrySelection` knows only concepts and connections, and
 * would take a direction for a concept.
 */
export function DirectionsPane(props: ListPaneProps) {
  const { scope, query, pages } = props.place;
  const asked = { scope, page: pages.directions, ...askedWords(query) };
  return (
    <Paged
      {...props}
      list="directions"
      label={knowledgePanelDirections()}
      none={knowledgePanelNoDirections()}
      read={useSteadyRead(props.reads, 'knowledge.directions', asked)}
      selectionOf={({ id }) => ({ kind: 'direction', id })}
    >
      {({ text, heard }) => (
        <>
          <span className="know-row-title">
            <Said>{text}</Said>
          </span>
          <DirectionMark heard={heard} />
        </>
      )}
    </Paged>
  );
}

/**
 * A blank query leaves the key out, so that spaces alone ask for the whole list: " tea " gives {
 * query: 'tea' }, and "  " gives {}.
 */
function askedWords(query: string) {
  const words = query.trim();
  return words === '' ? {} : { query: words };
}

interface PagedProps<Row> extends ListPaneProps {
  readonly list: List;
  readonly label: string;
  /** What is said where there are no rows. */
  readonly none: string;
  /**
   * With neither a value nor an error there is no answer yet.
   */
  readonly read: {
    readonly value?:
      | {
          readonly state: 'ready';
          readonly rows: readonly Row[];
          /**
           * Counts the rows of all pages, while `rows` holds those of one.
           */
          readonly total: number;
          readonly page: number;
        }
      | { readonly state: 'unavailable'; readonly reason: string };
    readonly error?: unknown;
  };
  /**
   * Its id also serves as the id of the row, so two rows of a page must not give the same one.
   */
  readonly selectionOf: (row: Row) => Selection;
  readonly children: (row: Row) => ReactNode;
}

function Paged<Row>(props: PagedProps<Row>) {
  const { list, label, none, read, place, selectionOf, onTurn, onSelect, onOpen, children } = props;
  const { value, error } = read;
  // A value goes before an error: rows that are there stay in view even if the read also reports a
  // failure.
  if (!value) return error ? <Empty>{knowledgePanelUnread()}</Empty> : null;
  if (value.state === 'unavailable') return <Empty>{value.reason}</Empty>;
  // Trimmed just as in `askedWords`, so that a query of spaces, which searched for nothing, gets
  // the words for an empty list and not those for a search without a match.
  const words = place.query.trim();
  if (value.rows.length === 0)
    return <Empty>{words === '' ? none : knowledgePanelFoundNone({ words })}</Empty>;
  // The page is taken from the answer and not from `place`, so the range named is that of the rows
  // shown. `list` is added here because the pager knows only numbers.
  const pager = <Pager page={value.page} total={value.total} onTurn={(page) => onTurn(list, page)} />;
  return (
    <div className="know-list">
      {pager}
      <RowList
        label={label}
        rows={value.rows}
        idOf={(row) => selectionOf(row).id}
        selected={place.selection?.id}
        onSelect={(row, via) => onSelect(selectionOf(row), via)}
        onOpen={(row) => onOpen(selectionOf(row))}
      >
        {children}
      </RowList>
      {pager}
    </div>
  );
}
