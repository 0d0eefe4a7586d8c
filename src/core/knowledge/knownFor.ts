import { excerpt } from '../../shared/common/cutText.ts';
import { PRIVATE_SCOPE, standingOf } from '../../shared/records/knowledge.ts';
import { saysWithin } from '../common/plainWords.ts';
import type { StandingDirection } from './directionStore.ts';
import { STANDING_TO_AGENTS } from './knowledgeAnswers.ts';
import type { KnowledgeService } from './knowledgeService.ts';
import { type KnowledgeEntry, KnowledgeUnavailableError } from './knowledgeStore.ts';

/** Work as what is kept is looked up for it. */
export interface KnownWork {
  readonly repoId: string | null;
  /** What was asked for. */
  readonly words: string;
  /** It reads what strangers wrote, so it is served no knowledge. */
  readonly isReader: boolean;
}

/** The most concepts that a brief names, and findings on each. */
const CONCEPTS_MAX = 8;
const FINDINGS_MAX = 4;
const EXPLANATION_MAX = 200;

const REFERENCES =
  'Keeping what you find: what later work would have to find out again, such as how an outside service really behaves or an article that the user wants kept, goes into record_knowledge with its evidence. What the project itself says in its code and documents stays there.';

/** What a crewmate's brief says of what outlives tasks, in paragraphs: how the captain wants work done, and what is known. */
export function knownFor(
  knowledge: Pick<KnowledgeService, 'count' | 'directions' | 'mentioned'>,
  { repoId, words, isReader }: KnownWork,
): string | undefined {
  try {
    const parts = [
      directionWords(knowledge.directions.applying(repoId ?? undefined)),
      ...(isReader ? [] : [REFERENCES, savedWords(knowledge, words)]),
    ];
    return parts.filter((part) => part !== undefined).join('\n\n') || undefined;
  } catch (error) {
    const unavailable = KnowledgeUnavailableError.of(error);
    if (unavailable === undefined) throw error;
    return `The user's standing directions can't be read now. ${unavailable.message} Where your way of working hangs on one, ask.`;
  }
}

function directionWords(directions: readonly StandingDirection[]): string | undefined {
  if (directions.length === 0) return undefined;
  return [
    "Standing directions: how the user wants work like this done. They hold unless the user's words for this task say otherwise. One marked as heard is the user's own word.",
    ...directions.map(({ id, heard, text }) => `- d:${id}${heard === undefined ? '' : ' (heard)'}: ${text}`),
  ].join('\n');
}

/** The concepts that the work's own words name come along; the rest is there to be searched. */
function savedWords(
  knowledge: Pick<KnowledgeService, 'count' | 'mentioned'>,
  words: string,
): string | undefined {
  const count = knowledge.count([PRIVATE_SCOPE]);
  if (count === 0) return undefined;
  const named = knowledge.mentioned(words, CONCEPTS_MAX, FINDINGS_MAX);
  const opening = `Saved knowledge: ${count === 1 ? '1 entry' : `${count} entries`} from earlier work. Search with read_knowledge before you find something out anew, and say with record_knowledge, action "use", which entries your work goes by.`;
  if (named.length === 0) return opening;
  return [
    `${opening} These are named in your task. They are what somebody noted, never code to start from:`,
    ...named.map(entryLine),
  ].join('\n');
}

function entryLine(entry: KnowledgeEntry): string {
  const name = `- ${entry.id}@${entry.revision}`;
  if (entry.kind === 'finding') {
    return `${name} (${STANDING_TO_AGENTS[standingOf(entry.body)]}): ${excerpt(entry.body.statement, EXPLANATION_MAX)}`;
  }
  const { title, explanation } = entry.body;
  return `${name} "${title}"${explanation === '' ? '' : `: ${excerpt(explanation, EXPLANATION_MAX)}`}`;
}

/** Whether a text names a concept as a whole word, by its title or another name. */
export function namesConcept(text: string, entry: KnowledgeEntry): boolean {
  return (
    entry.kind === 'concept' &&
    [entry.body.title, ...entry.body.aliases].some((name) => saysWithin(text, name))
  );
}
