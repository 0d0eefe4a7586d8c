import type { IntentConstraint, SpawnIntent } from '../../../shared/records/taskIntent.ts';
import type { Deliverable, Delivery, Rigor } from '../../../shared/records/workShape.ts';
import { ANSWER_CARD_AUTHORING } from '../../tools/cardContract.ts';

/** What every kind of brief says of how the work ends. */
export interface BriefedWork {
  readonly delivery: Delivery;
  /** A change, unless this says otherwise. */
  readonly deliverable?: Deliverable | undefined;
  readonly rigor?: Rigor | undefined;
  /** The work happens in the project's own folder. */
  readonly isInPlace?: boolean;
  /** The work is on the captain's own panels, in the folder that holds them, for the task of this id. */
  readonly panelsFor?: string | undefined;
  /** The report is what a program's script goes on with. */
  readonly isProgramPart?: boolean;
  /** The answer is a review's verdict. */
  readonly isReview?: boolean;
}

/** Opens the brief of a step for which the captain gave no words of their own. */
export const NO_WORDS_FOR_THIS_TASK =
  "The user gave no words for this task. The goal below is the steerwright's reading of what they want.";

const WORDS_OPENING = "The user's words, verbatim. They outrank everything that follows:";

/** A brief out of its parts, without those that have nothing to say. */
export function joinBrief(parts: readonly (string | undefined)[]): string {
  return parts.filter((part) => part !== undefined && part !== '').join('\n\n');
}

/** The captain's words exactly as they were given, or that there are none, and then the goal. */
export function openingWithGoal({ userWords, goal }: SpawnIntent): string {
  const opening = userWords === '' ? NO_WORDS_FOR_THIS_TASK : `${WORDS_OPENING}\n${userWords}`;
  return `${opening}\n\nGoal: ${goal}`;
}

/** What the steerwright added to the goal. */
export function constraintsAndNote({ constraints = [], deliveryNote }: SpawnIntent): string {
  const lines = constraints.map((constraint) => `- ${constraintWords(constraint)}`);
  return joinBrief([
    lines.length > 0 ? ['Constraints:', ...lines].join('\n') : undefined,
    deliveryNote && `Delivery note: ${deliveryNote}`,
  ]);
}

const PLAN_FIRST = 'plan first: present your plan';

function constraintWords({ kind, text = '' }: IntentConstraint): string {
  switch (kind) {
    case 'tests-required':
      return 'tests required: the work has tests that fail without it.';
    case 'read-only':
      return 'read-only: change nothing, neither files nor anything outside this computer.';
    // Saved by earlier versions. A plan is a step of its own now.
    case 'plan-first':
      return text === ''
        ? `${PLAN_FIRST} before you change anything.`
        : `${PLAN_FIRST} and wait for the user's choice (${text})`;
    default:
      return text || kind;
  }
}

const DELIVERY_WORDS: Readonly<Record<Delivery, string>> = {
  'direct-pr': 'finished work goes out as a pull request of its own.',
  'queue-pr': 'finished work waits for its approval and goes out together with other approved work.',
  'local-only': 'work merges on a local branch and never leaves the machine.',
};

const RIGOR_WORDS: Readonly<Record<Rigor, string>> = {
  quick: 'Rigor: Quick (quick) - do what was asked, and check just that.',
  standard: 'Rigor: Default (standard)',
  reviewed: 'Rigor: Careful (reviewed) - the change is reviewed before it merges.',
};

const answerWords = (answer: string) =>
  [
    "Deliverable: this task's deliverable is an answer, not a change: commit nothing, push nothing, and open no pull request.",
    `Answer: ${answer}`,
    'Rigor: none - this task ships nothing',
  ].join('\n');

const ANSWER_WORDS = answerWords(
  `show it on a card marked as answering. The task ends when the captain accepts it there. ${ANSWER_CARD_AUTHORING}`,
);

/** How a review is handed over: the steerwright reads it, and the captain only what follows from it. */
const REVIEW_WORDS = answerWords(
  'report it. The first line is your verdict and nothing else; what you found stands under it, the worst first. The steerwright reads it, so it needs no card. The same report carries the verdict as its validation, of kind "review": a careful change goes on only with that.',
);

const EFFECT_HANDOVER = 'Handover: report what you did, how you saw that it took, and how it can be undone.';

const OPERATION_WORDS = [
  "Deliverable: this task's deliverable is an effect, not a change: commit nothing, push nothing, and open no pull request.",
  EFFECT_HANDOVER,
].join('\n');

const IN_PLACE_WORDS = [
  "Place: unlike other tasks, this one works in the project's own folder, where the user keeps the project. There is no copy of it and no branch of yours, so whatever you do there is done.",
  'What the user has there stays as it is: uncommitted files, commits, branches and settings, unless the task is about that very thing. Commit and push nothing of theirs, and hand nothing in.',
].join('\n');

const PROGRAM_PART_WORDS = [
  'Handover: this task is a part of a program, which goes on with your report. Nobody else reads that, so show no card for it: report the work finished, with what the goal asks to be told and nothing else.',
  'Unlike the change of other tasks, yours stays on its branch, where later parts can start from it: commit it there, push nothing and open no pull request, unless the goal asks for that.',
].join('\n');

const panelWords = (taskId: string) =>
  [
    "Place: the workspace of the user's own panels and runbooks, a folder for each. There is no copy of it and no branch of yours: you build in place, and the app commits what you did after each of your turns.",
    `Panel: what the user wants changed has its folder there already; a new panel gets a new one. Its manifest.json names this task, before anything else of it is written: "origin": { "taskId": "${taskId}" }. Leave the other panels as they are: other crewmates may be building them now.`,
    'Handover: call place_panel for a panel. The work is finished once that says that the window draws the panel, with no error and nothing refused by the lint.',
    'What is no panel, such as a runbook in the folder "runbooks", holds as soon as it is saved, and needs no such call.',
  ].join('\n');

/** How the work is handed over. It is the last that a follow-up's brief says. */
export function workLines({
  delivery,
  deliverable,
  rigor = 'standard',
  isInPlace = false,
  panelsFor,
  isProgramPart = false,
  isReview = false,
}: BriefedWork): string {
  const answer = isReview ? REVIEW_WORDS : ANSWER_WORDS;
  if (panelsFor !== undefined) return panelWords(panelsFor);
  if (isProgramPart) return PROGRAM_PART_WORDS;
  if (isInPlace) return `${IN_PLACE_WORDS}\n${deliverable === 'answer' ? answer : EFFECT_HANDOVER}`;
  if (deliverable === 'answer') return answer;
  if (deliverable === 'operation') return OPERATION_WORDS;
  return `Delivery: ${delivery} - ${DELIVERY_WORDS[delivery]}\n${RIGOR_WORDS[rigor]}`;
}
