/*
 * Asks an agent to judge whether words of the user's should guide later work, or to save a
 * direction that the user has already chosen. One wake kind serves both steps, and its selected
 * flag decides which text is written. The builder settles that flag from the correction and
 * flattens the context into ready strings, so the wording only has to place them.
 */
import { z } from 'zod';
import { kindWords, OPERATIONAL } from './kindWords.ts';
import type { TypedWake } from './wake.ts';

/** What of a correction its wake tells. */
export interface ReviewedCorrection {
  readonly words: string;
  readonly context: {
    readonly project?: Named | undefined;
    readonly task?: Named | undefined;
    readonly card?: string | undefined;
    readonly latestReply?: string | undefined;
  };
  /**
   * Text put to the user as a direction. It replaces their own words in the wake once they have
   * selected it.
   */
  readonly offer?: { readonly projectId: string; readonly text: string } | undefined;
  readonly selected?: true | undefined;
}

interface Named {
  readonly id: string;
  readonly key: string | null;
  readonly title: string;
}

/** Words of the captain's that later work may have to follow. */
export const CORRECTION_REVIEW_WORDS = {
  'correction-review': kindWords(
    {
      /** The captain chose to keep what they were offered. */
      selected: z.boolean(),
      /** Names the correction to the tool. */
      inputId: z.number(),
      /** The captain's own, or those that they were offered once they chose. */
      words: z.string(),
      project: z.string().optional(),
      task: z.string().optional(),
      /** What the words answer, in the words of an agent. */
      answered: z.string().optional(),
    },
    ({ selected, inputId, words, project, task, answered }) => {
      // Returns early, since saving needs just the text and the input_id. Project, task and answer
      // play no part here.
      if (selected) {
        return `${OPERATIONAL} the user chose to keep this as a standing direction: "${words}". Save it now: keep_correction with op "save" and input_id ${inputId}.`;
      }
      // Either part may be missing. With both it reads "on the task ... in the project ...", and
      // with neither it is empty.
      const about = [
        ...(task === undefined ? [] : [`on the task ${task}`]),
        ...(project === undefined ? [] : [`in the project ${project}`]),
      ].join(' ');
      // The space before the place is added only when there is one, so the text without it runs
      // straight on as "They wrote:".
      return [
        `${OPERATIONAL} the user may have corrected how work is done, for later work too. They wrote${about && ` ${about}`}: "${words}"`,
        ...(answered === undefined ? [] : [`They answered this: ${answered}`]),
        `Whoever they wrote to has the words already, so pass nothing on. When later work of a project should follow them, word that as one short direction that says nothing they did not say, and offer it: keep_correction with op "offer" and input_id ${inputId}. The user decides on a card.`,
        'Do nothing when the words are about this one piece of work, or when they are kept as a direction already.',
      ].join('\n');
    },
  ),
};

export function correctionReviewWake(
  inputId: number,
  { words, context, offer, selected }: ReviewedCorrection,
): TypedWake {
  // Both are required: a correction marked as selected but without an offer goes on to the review
  // text below, with selected set to false.
  if (selected && offer) {
    return { facts: { kind: 'correction-review', selected, inputId, words: offer.text } };
  }
  // The latest reply wins over the card as what was answered. The card steps in only when the
  // reply is undefined, so an empty reply would still be used.
  const { project, task, card, latestReply: answered = card } = context;
  // Missing parts are left out as keys instead of being set to undefined.
  return {
    facts: {
      ...{ kind: 'correction-review', selected: false, inputId, words },
      ...(project && { project: `${nameOf(project)} (repo_id ${project.id})` }),
      ...(task && { task: nameOf(task) }),
      ...(answered !== undefined && { answered }),
    },
  };
}

/**
 * A null key drops out with its space: key "AB-4" and title Login give AB-4 "Login", and without
 * the key just "Login" in its quotes.
 */
function nameOf({ key, title }: Named): string {
  return [key, `"${title}"`].filter(Boolean).join(' ');
}
