/*
 * Turns search pages, entries and the outcomes of writes into lines of text, without reading the
 * store itself. KnowledgeService looks things up first and passes in the hits, the evidence and a
 * way to find titles, so what an actor may read is settled before anything here runs. The
 * functions keep no state between calls. The words for a standing are shared, so an entry and the
 * answer to an assessment describe it alike.
 */
import { excerpt } from '../../shared/common/cutText.ts';
import {
  type KnowledgeSource,
  type KnowledgeStanding,
  PRIVATE_SCOPE,
  standingOf,
} from '../../shared/records/knowledge.ts';
import type { FoundEntries, KnowledgeEntry } from './knowledgeStore.ts';

/** What agents read of knowledge. */

const ANSWER_MAX_BYTES = 4_096;
/** What the line with the next cursor may take. */
const CURSOR_BYTES = 40;
const TITLE_MAX = 300;
/**
 * Bounds the text of one piece of evidence, as SOURCES_MAX bounds how many are shown; the entry's
 * own body is never cut.
 */
const SOURCE_MAX = 600;
const SOURCES_MAX = 8;
/**
 * Starts with a space because it is appended straight after a full stop.
 */
const UNCHECKED = ' It reads as not yet checked until someone assesses it with a method and evidence.';

export const STANDING_TO_AGENTS: Readonly<Record<KnowledgeStanding, string>> = {
  unchecked: 'not yet checked',
  checked: 'checked with evidence',
  contradicted: 'contradicted by a check with evidence',
};

/** A page of hits, and where the next begins. */
export function searchWords({ hits, total }: FoundEntries, collection: string, from: number): string {
  const lines = [`${total} matches in ${collection}`];
  for (const { id, title } of hits) {
    // Whitespace is folded so that a title with line breaks still takes one line.
    const line = `- ${id}: ${excerpt(title.replace(/\s+/g, ' '), TITLE_MAX)}`;
    // Counts bytes, newlines included, up to 4,096 - 40 = 4,056. It stops at the first hit that
    // doesn't fit rather than trying shorter ones, since the next cursor relies on the printed
    // hits being an unbroken run.
    if (Buffer.byteLength([...lines, line].join('\n')) > ANSWER_MAX_BYTES - CURSOR_BYTES) break;
    lines.push(line);
  }
  // The header is one of the lines, hence the 1 taken off: from cursor 10 with 7 hits printed,
  // there are 8 lines and the next page begins at 17.
  const next = from + lines.length - 1;
  // With no hit printed the cursor would equal the one just used, and a reader would ask for the
  // same page again.
  if (next < total && lines.length > 1) lines.push(`next: cursor ${next}`);
  return lines.join('\n');
}

/** One entry whole, under the name by which its reader says later that work went by it. */
export function entryWords(
  entry: KnowledgeEntry,
  sources: readonly KnowledgeSource[],
  titleOf: (id: string) => string | undefined,
): string {
  const { id, revision, lifecycle } = entry;
  const retired = lifecycle === 'retired' ? ', retired' : '';
  // An id without a readable title is given bare.
  const told = (of: string) => {
    const title = titleOf(of);
    return title === undefined ? of : `${of} "${title}"`;
  };
  const lines = [];
  if (entry.kind === 'concept') {
    const { title, aliases, explanation, links } = entry.body;
    lines.push(`${id}@${revision}, concept${retired}: ${title}`);
    if (aliases.length > 0) lines.push(`Also called ${aliases.join(', ')}`);
    if (explanation) lines.push(explanation);
    lines.push(...links.map(({ to, reason }) => `- goes with ${told(to)}: ${reason}`));
  } else {
    const { statement, basis, conditions, about, relationship, assessments } = entry.body;
    lines.push(
      `${id}@${revision}, finding, ${STANDING_TO_AGENTS[standingOf(entry.body)]}${retired}: ${statement}`,
    );
    lines.push(`Rests on: ${basis}`);
    if (conditions) lines.push(`Holds when: ${conditions}`);
    if (about.length > 0) lines.push(`About ${about.map(told).join(', ')}`);
    if (relationship) {
      lines.push(`Says that ${told(relationship.from)} ${relationship.predicate} ${told(relationship.to)}`);
    }
    lines.push(
      ...assessments.map(({ verdict, method, evidence }) => `- ${verdict} by ${method}: ${evidence}`),
    );
  }
  // Zero or less when all fit: 11 sources show 8 and "and 3 more".
  const left = sources.length - SOURCES_MAX;
  return [
    ...lines,
    ...(sources.length > 0 ? ['Evidence, as it was when it was kept:'] : []),
    ...sources.slice(0, SOURCES_MAX).map(sourceWords),
    ...(left > 0 ? [`and ${left} more`] : []),
  ].join('\n');
}

function sourceWords({ kind, origin, text }: KnowledgeSource): string {
  const { path, from, to, commit, changed, address, citation } = origin;
  const version = commit === undefined ? 'no commit' : commit.slice(0, 10);
  // A path wins over an address, and an address over a citation; with none of them the line gives
  // only kind and text.
  const place =
    path === undefined
      ? (address ?? citation)
      : `${path}:${from}-${to} at ${version}${changed ? ', changed since' : ''}`;
  return `- ${kind}${place === undefined ? '' : ` ${place}`}: ${excerpt(text, SOURCE_MAX)}`;
}

export function publishedWords(entry: KnowledgeEntry, collection: string, sources: number): string {
  const { id, kind, body } = entry;
  const named = 'title' in body ? `concept ${id} "${body.title}"` : `finding ${id}`;
  const count = sources === 1 ? '1 piece of evidence was' : `${sources} pieces of evidence were`;
  const evidence = sources === 0 ? 'No evidence was given.' : `${count} kept with it.`;
  return `Recorded ${named} (revision 1) in ${collection}. ${evidence}${kind === 'finding' ? UNCHECKED : ''}`;
}

/** What was checked of a finding doesn't hold for another claim. */
export function revisedWords(before: KnowledgeEntry, { body }: Pick<KnowledgeEntry, 'body'>): string {
  const { id, revision } = before;
  const wasChecked = 'assessments' in before.body && before.body.assessments.length > 0;
  // True only when a finding had assessments and the new body has none; concepts carry none, so
  // they never get the notice.
  const lost = wasChecked && 'assessments' in body && body.assessments.length === 0;
  // Takes the entry as it was before the write, so revision 3 is reported as 4.
  return `Revised ${id} (revision ${revision + 1}).${lost ? UNCHECKED : ''}`;
}

export function assessedWords(id: string, verdict: Exclude<KnowledgeStanding, 'unchecked'>): string {
  return `${id} reads as ${STANDING_TO_AGENTS[verdict]} from now on.`;
}

export function retiredWords(task: string, gone: readonly string[], left: readonly string[]): string {
  const [entries, its] = gone.length === 1 ? ['1 entry', 'Its'] : [`${gone.length} entries`, 'Their'];
  const retired =
    gone.length === 0
      ? `Nothing was retired: no entry of the list was approved on ${task}.`
      : `Retired ${entries} approved on ${task}: ${gone.join(', ')}. ${its} history and evidence stay readable.`;
  return left.length === 0 ? retired : `${retired} Left alone: ${left.join(', ')}.`;
}

/** How agents know a collection. */
export function collectionName(scope: string, name: string): string {
  // The service's nameOf gives an empty string for the private scope, so the word is supplied
  // here.
  return scope === PRIVATE_SCOPE ? 'private' : name;
}
