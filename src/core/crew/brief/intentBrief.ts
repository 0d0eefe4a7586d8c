import type { SpawnIntent } from '../../../shared/records/taskIntent.ts';
import type { IntelligenceLevel } from '../../../shared/records/workShape.ts';
import {
  type BriefedWork,
  constraintsAndNote,
  joinBrief,
  openingWithGoal,
  workLines,
} from './briefSections.ts';

/** The brief of ordinary work. */
export function renderIntentBrief(intent: SpawnIntent, work: BriefedWork): string {
  return joinBrief([openingWithGoal(intent), constraintsAndNote(intent), workLines(work)]);
}

/** An attempt on a stronger model at work whose outcome the captain rejected. */
export interface BriefedEscalation {
  readonly attempt: number;
  /** The key of the earlier attempt's task. */
  readonly from: string;
  readonly tier: IntelligenceLevel;
}

export function renderEscalationBrief(
  intent: SpawnIntent,
  work: BriefedWork,
  { attempt, from, tier }: BriefedEscalation,
): string {
  const measure = intent.userWords === '' ? 'the goal' : "the user's words and the goal";
  return joinBrief([
    openingWithGoal(intent),
    `This is attempt ${attempt} at the ${tier} tier. ${from} worked on the same goal before, and the user did not accept its outcome. Work the goal again. Judge your work by ${measure} above, not by what ${from} made.`,
    constraintsAndNote(intent),
    workLines(work),
  ]);
}

/** The version of another task's work that a review reads. */
export interface BriefedReview {
  readonly branch: string;
  /** The full commit id. */
  readonly head: string;
  /** Null when the commit can't be read in the review's working copy. */
  readonly files: readonly string[] | null;
  readonly pullRequest?: string | undefined;
  /** The folder of the builder's evidence. */
  readonly evidence?: string | undefined;
  /** The captain's word that passes holds, in their words. */
  readonly override?: { readonly words: string; readonly holds: string; readonly until: string } | undefined;
}

export function renderReviewBrief(intent: SpawnIntent, work: BriefedWork, review: BriefedReview): string {
  const { evidence, override } = review;
  return joinBrief([
    openingWithGoal(intent),
    assignment(review),
    evidence && `The builder's evidence folder: ${evidence}`,
    override &&
      `The user's standing override passes ${override.holds} for the ${override.until}, in their words: "${override.words}"`,
    constraintsAndNote(intent),
    workLines({ ...work, isReview: true }),
  ]);
}

function assignment({ branch, head, files, pullRequest }: BriefedReview): string {
  const lines = [`Review branch ${branch} at head ${head}.`];
  if (files === null) {
    lines.push(
      `The assigned commit ${head} is not in this working copy.`,
      'Report that you could not read it, and do not claim a clean review.',
    );
    return lines.join('\n');
  }
  lines.push(`Read the diff with git diff <default>...${head}, where <default> is the default branch.`);
  if (pullRequest) {
    lines.push(
      `A pull request is already open at ${pullRequest}; review the assigned commit, not that pull request's recorded head.`,
    );
  }
  if (files.length > 0) lines.push('Changed files:', ...files.map((file) => `- "${file}"`));
  return lines.join('\n');
}
