/*
 * Shows one knowledge entry in full inside the inspector's frame. EntryInspector asks for the
 * entry by id and perhaps revision, answers the failed, unavailable and gone cases with a plain
 * note, and otherwise fills three sections: an overview that differs for concepts and findings,
 * the ties, and the sources. The ties come in two lists, the connections and the entries that no
 * claim among them names already, and their count on the tab is built from the same two lists.
 * Opening a row or asking for the newest revision goes through onGo, so the caller decides what is
 * shown next.
 */
import {
  formatDateTime,
  formatNumber,
  knowledgePanelAbout,
  knowledgePanelAliases,
  knowledgePanelBasis,
  knowledgePanelChecks,
  knowledgePanelConcept,
  knowledgePanelConditions,
  knowledgePanelFinding,
  knowledgePanelFindings,
  knowledgePanelGone,
  knowledgePanelNewest,
  knowledgePanelNoExplanation,
  knowledgePanelNoLinks,
  knowledgePanelNoSources,
  knowledgePanelOverview,
  knowledgePanelRetired,
  knowledgePanelRevision,
  knowledgePanelRevisionOf,
  knowledgePanelSources,
  knowledgePanelTies,
  knowledgePanelUnread,
  type PanelProps,
} from '@ambrovex/contracts';
import { Button, Empty } from '@ambrovex/ui';
import { RowList } from '../../RowList.tsx';
import { useSteadyRead } from '../../useSteadyRead.ts';
import { type Entry, entryAskWords } from './askWords.ts';
import { entrySelection, type Selection } from './browserPlace.ts';
import { ConnectionWords } from './GraphPane.tsx';
import { Fact, type InspectorActs, InspectorFrame } from './InspectorFrame.tsx';
import { StandingMark } from './marks.tsx';
import { Said } from './Said.tsx';
import { SourceView } from './SourceView.tsx';

export interface EntryInspectorProps extends InspectorActs {
  /**
   * Handed to the read hook, through which the entry is fetched.
   */
  readonly reads: PanelProps['reads'];
  readonly id: string;
  /** An earlier one; without it, the present one. */
  readonly revision: number | undefined;
  /** Goes on to another entry. */
  readonly onGo: (selection: Selection) => void;
}

/** A concept or a finding with what it is tied to and what it rests on. */
export function EntryInspector({ reads, id, revision, onGo, ...acts }: EntryInspectorProps) {
  // The revision key is left out altogether, not set to undefined, when the present one is wanted.
  const asked = { id, ...(revision !== undefined && { revision }) };
  // A value and an error may be there together, so the value is looked at first and an error shows
  // just when there is nothing else to show. isFresh is needed further down: "Ask" stays disabled
  // without it, so no words are drafted from an entry that may not be the one asked for.
  const { value: read, error, isFresh } = useSteadyRead(reads, 'knowledge.entry', asked);
  if (!read) return error ? <Empty>{knowledgePanelUnread()}</Empty> : null;
  if (read.state === 'unavailable') return <Empty>{read.reason}</Empty>;
  const { entry } = read;
  // The read itself succeeded here but holds no entry, which is a different note from a read that
  // failed.
  if (!entry) return <Empty>{knowledgePanelGone()}</Empty>;
  // Revision 3 with latest 5 is old: the facts then name both numbers and the button to the newest
  // appears. With 5 of 5 the facts name one number and there is no button.
  const isOld = entry.revision < entry.latest;
  return (
    <InspectorFrame
      {...acts}
      key={entry.id}
      kind={entry.kind === 'concept' ? knowledgePanelConcept() : knowledgePanelFinding()}
      title={entry.title}
      facts={
        <>
          {entry.retired && <span className="know-retired">{knowledgePanelRetired()}</span>}
          <code>{entry.id}</code>
          <span>
            {isOld
              ? knowledgePanelRevisionOf({
                  revision: formatNumber(entry.revision),
                  latest: formatNumber(entry.latest),
                })
              : knowledgePanelRevision({ revision: formatNumber(entry.revision) })}
          </span>
        </>
      }
      ask={isFresh ? entryAskWords(entry) : undefined}
      actions={
        isOld && (
          <Button size="sm" variant="ghost" onClick={() => onGo(entrySelection(entry.id))}>
            {knowledgePanelNewest()}
          </Button>
        )
      }
      sections={[
        {
          id: 'overview',
          name: knowledgePanelOverview(),
          body: entry.kind === 'concept' ? <ConceptView {...entry} /> : <FindingView {...entry} />,
        },
        {
          id: 'links',
          name: knowledgePanelTies(),
          ...counted(tiesOf(entry)),
          body: <Ties {...{ entry, onGo }} />,
        },
        {
          id: 'sources',
          name: knowledgePanelSources(),
          ...counted(entry.sources),
          body:
            entry.sources.length === 0 ? (
              <Empty>{knowledgePanelNoSources()}</Empty>
            ) : (
              entry.sources.map((source) => <SourceView key={source.id} source={source} />)
            ),
        },
      ]}
    />
  );
}

/**
 * Made to be spread into a section. An empty list gives an undefined count, so the tab gets no
 * number instead of a zero; a list of 12 gives the formatted 12.
 */
function counted({ length }: readonly unknown[]) {
  return { count: length === 0 ? undefined : formatNumber(length) };
}

/**
 * The whole entry is spread in as props and narrowed by its kind, so a new field on concepts can
 * be used here without a change in the caller. An empty explanation gets a note of its own, while
 * empty aliases leave out their row.
 */
function ConceptView({ aliases, explanation }: Extract<Entry, { readonly kind: 'concept' }>) {
  return (
    <>
      {explanation === '' ? (
        <Empty>{knowledgePanelNoExplanation()}</Empty>
      ) : (
        <p className="know-prose">
          <Said>{explanation}</Said>
        </p>
      )}
      {aliases.length > 0 && (
        <dl>
          <Fact name={knowledgePanelAliases()}>
            <Said>{aliases.join(', ')}</Said>
          </Fact>
        </dl>
      )}
    </>
  );
}

/**
 * Conditions are left out when they are undefined and also when they are empty text. Assessments
 * are drawn from the end of their list to its start, on a copy, because the entry is read-only.
 * Each is keyed by its time, so two of one finding must not share the same one.
 */
function FindingView(finding: Extract<Entry, { readonly kind: 'finding' }>) {
  const { standing, basis, conditions, assessments } = finding;
  return (
    <>
      <p className="know-standing-line">
        <StandingMark standing={standing} />
      </p>
      <dl>
        <Fact name={knowledgePanelBasis()}>
          <Said>{basis}</Said>
        </Fact>
        {conditions !== undefined && conditions !== '' && (
          <Fact name={knowledgePanelConditions()}>
            <Said>{conditions}</Said>
          </Fact>
        )}
        {assessments.length > 0 && (
          <Fact name={knowledgePanelChecks()}>
            {assessments.toReversed().map(({ verdict, method, evidence, at }) => (
              <div key={at} className="know-check">
                <StandingMark standing={verdict} /> <time>{formatDateTime(at)}</time>
                <p>
                  <Said>{method}</Said>
                </p>
                <p className="know-evidence">
                  <Said>{evidence}</Said>
                </p>
              </div>
            ))}
          </Fact>
        )}
      </dl>
    </>
  );
}

/**
 * The shape that findings of a concept and concepts of a finding have in common, so that one row
 * list can draw both. The mark is drawn just for rows that carry a standing.
 */
interface TiedEntry {
  readonly id: string;
  readonly title: string;
  readonly standing?: 'checked' | 'contradicted' | 'unchecked';
}

/** The findings about a concept, or the concepts that a finding is about, as far as no claim among its connections names them. */
function othersOf(entry: Entry): readonly TiedEntry[] {
  // Giving back an empty list for whatever isn't a claim drops it and also narrows the type, so
  // that the finding field can be read below.
  const claims = entry.connections.flatMap((each) => (each.kind === 'claim' ? each : []));
  // Keeps one tie from being listed twice. If a concept has findings A and B and one of its
  // connections is a claim with finding A, just B is left. For a finding, a concept drops out when
  // it stands at either end of a claim.
  return entry.kind === 'concept'
    ? entry.findings.filter(({ id }) => !claims.some(({ finding }) => finding === id))
    : entry.about.filter(({ id }) => !claims.some(({ from, to }) => from.id === id || to.id === id));
}

/**
 * Used for the count on the tab alone. It must join the same lists that Ties draws, or the number
 * and the rows would disagree: 3 connections and 2 others count as 5.
 */
function tiesOf(entry: Entry): readonly unknown[] {
  return [...entry.connections, ...othersOf(entry)];
}

function Ties({ entry, onGo }: { readonly entry: Entry; readonly onGo: (selection: Selection) => void }) {
  const others = othersOf(entry);
  // The note stands in just when both lists are empty; otherwise each list appears by itself if it
  // has rows.
  if (entry.connections.length + others.length === 0) return <Empty>{knowledgePanelNoLinks()}</Empty>;
  return (
    <>
      {entry.connections.length > 0 && (
        <RowList
          label={knowledgePanelTies()}
          rows={entry.connections}
          idOf={({ id }) => id}
          onOpen={({ id, from, to }) => {
            // From a concept one goes on to the other end, or to the claim itself.
            const other = from.id === entry.id ? to.id : from.id;
            // The claim: prefix of the id decides whether a row can open as a connection. Seen
            // from a finding, a claim leads to an entry instead: if neither end is the finding
            // itself, that is the one at the from end.
            onGo(
              id.startsWith('claim:') && entry.kind === 'concept'
                ? { kind: 'connection', id }
                : entrySelection(other),
            );
          }}
        >
          {(connection) => <ConnectionWords connection={connection} />}
        </RowList>
      )}
      {others.length > 0 && (
        <>
          <h4>{entry.kind === 'concept' ? knowledgePanelFindings() : knowledgePanelAbout()}</h4>
          <RowList
            label={entry.kind === 'concept' ? knowledgePanelFindings() : knowledgePanelAbout()}
            rows={others}
            idOf={({ id }) => id}
            onOpen={({ id }) => onGo(entrySelection(id))}
          >
            {({ title, standing }) => (
              <>
                <span className="know-row-title">
                  <bdi>{title}</bdi>
                </span>
                {standing && <StandingMark standing={standing} />}
              </>
            )}
          </RowList>
        </>
      )}
    </>
  );
}
