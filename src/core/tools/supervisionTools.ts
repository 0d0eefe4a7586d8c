/*
 * Makes three tools for looking back on how reports and cards were handled: two record a mistake,
 * one reads the log. Each is built around a single function from its caller, which does the actual
 * storing or reading. The tools themselves check the input, rename its fields and pick the words
 * to answer with.
 */
import { z } from 'zod';
import { required } from './fields.ts';
import { type ToolOfKind, toolOfKind } from './toolOfKind.ts';

/** What became of a flag: "flagged" when it took. */
export interface FlagResult {
  /**
   * Neither flag tool here reads this. A caller of the tool learns the outcome from text alone, so
   * a failure has to be told there.
   */
  readonly status: string;
  readonly text: string;
}

export interface MissedEscalation {
  readonly taskId: string;
  /** The captain's own words. */
  readonly note: string;
}

/**
 * The limits on one look at the log: a call may ask for 1 to 100 rows.
 */
const MOST_ROWS = 100;
const USUAL_ROWS = 20;

/** Records that a report which was taken as routine was the captain's to see. */
export function createFlagMissedEscalationTool<Call>(
  flag: (missed: MissedEscalation, call: Call) => Promise<FlagResult>,
  isCaptainTurn: (call: Call) => boolean,
): ToolOfKind<Call> {
  return toolOfKind({
    kind: 'acts',
    name: 'flag_missed_escalation',
    label: 'Flag missed escalation',
    description:
      "Records that you took a task's report as routine although the captain had to see it. Only when they say so, in the turn with their words.",
    parameters: z.object({
      task_id: required('task_id').describe("The task's id or key."),
      note: required('note').describe("The captain's words, word for word."),
    }),
    run: async ({ task_id: taskId, note }, call: Call) => {
      // Checked before flag is called, so a turn without the captain's words records nothing and
      // gets an answer in words, not an error.
      if (!isCaptainTurn(call))
        return 'Nothing was flagged: only the captain can say that a report was missed.';
      const { text } = await flag({ taskId, note }, call);
      return text;
    },
  });
}

export interface DuplicateCard {
  readonly cardId: string;
  /** The earlier card. */
  readonly repeats: string;
  readonly note: string;
}

/** Records that a card said again what an earlier one had said. */
export function createFlagDuplicateTool<Call>(
  flag: (duplicate: DuplicateCard, call: Call) => Promise<FlagResult>,
): ToolOfKind<Call> {
  return toolOfKind({
    kind: 'acts',
    name: 'flag_duplicate',
    label: 'Flag duplicate',
    description:
      'Records that a card repeated an earlier one. It closes neither: take down your own with close_card.',
    parameters: z.object({
      card_id: required('card_id').describe('The card that repeats.'),
      repeats: required('repeats').describe('The id of the card that it repeats.'),
      note: required('note').describe('What both say, in a few words.'),
    }),
    // No captain's turn is needed here, unlike for a missed escalation.
    run: async ({ card_id: cardId, repeats, note }, call: Call) => {
      const { text } = await flag({ cardId, repeats, note }, call);
      return text;
    },
  });
}

export function createSupervisionLogTool<Call>(
  recent: (limit: number, call: Call) => Promise<readonly object[]>,
): ToolOfKind<Call> {
  return toolOfKind({
    kind: 'looks',
    name: 'supervision_log',
    label: 'Supervision log',
    description: "How the crew's latest reports were sorted, and by which rule, the newest first.",
    parameters: z.object({
      limit: z.int().min(1).max(MOST_ROWS).optional().describe(`How many; ${USUAL_ROWS} without it.`),
    }),
    // The default is the same constant that the field's description quotes, so the two can't drift
    // apart.
    run: async ({ limit = USUAL_ROWS }, call: Call) => {
      // The rows are shown in the order they come in. The "newest first" that the description
      // promises is up to recent.
      const rows = await recent(limit, call);
      // An empty log gets a sentence, where the JSON would be a bare "[]".
      return rows.length === 0 ? 'No report was sorted yet.' : JSON.stringify(rows, null, 2);
    },
  });
}
