/*
 * Asks one multiple-choice question about a piece of work and turns the reply into a kind verdict.
 * What the work delivers picks a branch, and that branch selects both the options of the question
 * and the kinds listed in the message, so the two agree. A failed answer, a rejected call or an
 * expired wait becomes an unclear verdict whose source carries the reason.
 */
import { orAborted } from '../../common/orAborted.ts';
import type { DecisionAnswer, DecisionQuestion, Decisions } from '../../decisions/decision.ts';
import { CLASSIFIABLE_KINDS, type ClassifiableKind } from '../../routing/tierTable.ts';
import {
  buildKindClassifierInstruction,
  KIND_MEANINGS,
  kindClassifierInstructionSha,
  UNCLEAR,
} from '../spec/promptKind.ts';
import type { KindClassifier, KindInput, KindVerdict } from './workKind.ts';

/** Long enough for the person's own model to answer after an outside one fell silent. */
const CLASSIFY_TIMEOUT_MS = 45_000;

const KIND_SOURCE = { answered: 'classifier:', failed: 'classifier-failed:' } as const;

/** What may be told of work by what it hands back. */
const OFFERED = {
  answer: ['retrieval', 'research', 'plan', 'reproduce'],
  change: ['implement', 'fix', 'chore'],
  any: CLASSIFIABLE_KINDS,
} as const satisfies Readonly<Record<string, readonly ClassifiableKind[]>>;
type Branch = keyof typeof OFFERED;

const QUESTION_CONTRACT = 1;
const INSTRUCTION = buildKindClassifierInstruction();

/**
 * Built once as the module loads, so the constants that questionFor reads must stay above this
 * one.
 */
const KIND_QUESTIONS: Readonly<Record<Branch, DecisionQuestion>> = {
  answer: questionFor('answer'),
  change: questionFor('change'),
  any: questionFor('any'),
};

/** Sorts a task into a kind of work through whoever answers the app's small questions. It never fails. */
export class DecisionKindClassifier implements KindClassifier {
  readonly #decisions: Pick<Decisions, 'decide'>;
  readonly #timeoutMs: number;

  constructor(decisions: Pick<Decisions, 'decide'>, timeoutMs = CLASSIFY_TIMEOUT_MS) {
    this.#decisions = decisions;
    this.#timeoutMs = timeoutMs;
  }

  async classify(work: KindInput, signal?: AbortSignal): Promise<KindVerdict> {
    const branch = branchOf(work);
    const clock = AbortSignal.timeout(this.#timeoutMs);
    // Whichever signal fires first ends the wait, and given.aborted doesn't tell them apart: both
    // are reported as timeout.
    const given = signal ? AbortSignal.any([signal, clock]) : clock;
    const asking = this.#decisions.decide(
      { purpose: 'kind', use: 'kind', taskId: work.taskId },
      {
        facts: { title: work.title, goal: work.goal, words: work.words },
        adapterText: messageFor(work, branch),
      },
      { kind: KIND_QUESTIONS[branch] },
      given,
    );
    return orAborted(asking, given).then(
      ({ kind }) => verdictOf(kind),
      () => failed(given.aborted ? 'timeout' : 'error'),
    );
  }
}

/**
 * The model, where there is one, names the source ahead of the answer's own source. A failed
 * answer without a reason counts as error.
 */
function verdictOf({
  value,
  outcome,
  source,
  version,
  model,
  reason = 'error',
}: DecisionAnswer): KindVerdict {
  if (outcome === 'failed') return failed(reason);
  return {
    kind: value,
    source: KIND_SOURCE.answered + (model ?? source),
    // The person's own models are asked in pinned words, which their verdict names.
    version: model === undefined ? version : classifierVersion(),
    ...(model !== undefined && { model }),
  };
}

function failed(reason: string): KindVerdict {
  return { kind: UNCLEAR, source: KIND_SOURCE.failed + reason, version: classifierVersion() };
}

/**
 * Follows the hash of the instruction, so verdicts made under different wordings can be told
 * apart.
 */
function classifierVersion(): string {
  return `kc1-${kindClassifierInstructionSha().slice(0, 12)}`;
}

/**
 * A missing deliverable, or one other than these two, leaves all the classifiable kinds open.
 */
function branchOf({ deliverable }: Pick<KindInput, 'deliverable'>): Branch {
  return deliverable === 'answer' || deliverable === 'change' ? deliverable : 'any';
}

/**
 * Unclear closes each list and is also the abstention, so the answer branch offers five options.
 */
function questionFor(branch: Branch): DecisionQuestion {
  const kinds = OFFERED[branch].map((value) => ({ value, meaning: KIND_MEANINGS[value] }));
  return {
    instruction: 'Which kind of software work is this?',
    options: [
      ...kinds,
      { value: UNCLEAR, meaning: 'none of these fits, or the words leave open which does' },
    ],
    abstention: UNCLEAR,
    contract: QUESTION_CONTRACT,
    adapterInstruction: INSTRUCTION,
  };
}

function messageFor({ title, goal, words }: KindInput, branch: Branch): string {
  const kinds = [...OFFERED[branch], UNCLEAR].join(', ');
  const delivers = { answer: 'an answer', change: 'a change', any: 'an answer or a change' }[branch];
  const facts = {
    title,
    goal,
    words: words === goal ? '' : words,
    delivers: `${delivers} (one of: ${kinds})`,
  };
  // Empty facts are dropped: with no goal, the message has only title, words and delivers. Words
  // that equal the goal were blanked above, so they aren't sent twice.
  return Object.entries(facts)
    .flatMap(([name, value]) => (value ? `${name}: ${value}` : []))
    .join('\n');
}
