/*
 * Builds three tools over the decision store, the card store and the task service: two that record
 * a correction and one that reads the supervision log. The flagging tools check what they were
 * given and answer with a status and words where it doesn't fit. They tie the call to a task
 * before they write, and call `took` only after the write, so a refused flag never counts as an
 * effect. The log tool only reads and does neither.
 */
import { taskHandle } from '../../../shared/records/task.ts';
import type { CardStore } from '../../storage/cards/cardStore.ts';
import type { DecisionStore } from '../../storage/decisionStore.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import {
  createFlagDuplicateTool,
  createFlagMissedEscalationTool,
  createSupervisionLogTool,
} from '../../tools/supervisionTools.ts';
import type { SteerwrightCall, SteerwrightTool } from './steerwrightTool.ts';

export interface SupervisionOwners {
  readonly decisions: Pick<DecisionStore, 'flagMissedEscalation' | 'recentSupervision'>;
  readonly tasks: Pick<TaskService, 'get' | 'resolve'>;
  readonly cardStore: Pick<CardStore, 'flagDuplicate' | 'get'>;
}

/** How the crew's reports were sorted, and the captain's word where that was wrong. */
export function supervisionTools({
  decisions,
  tasks,
  cardStore,
}: SupervisionOwners): readonly SteerwrightTool[] {
  return [
    createFlagMissedEscalationTool<SteerwrightCall>(
      async ({ taskId: reference, note }, { tie, took }) => {
        const task = tasks.resolve(reference);
        if (task === undefined) return { status: 'unknown-task', text: `No task is named "${reference}".` };
        const { id, key } = task;
        tie(id);
        // The task is tied even when this answers false. Nothing was recorded then, so `took` is
        // not called and the text says why.
        if (!decisions.flagMissedEscalation(id, note)) {
          return {
            status: 'nothing-routine',
            text: `Nothing was flagged: no report of ${key} was taken as routine.`,
          };
        }
        took({ kind: 'record', ref: id, work: [id] });
        return { status: 'flagged', text: `Flagged: the captain had to hear of the report on ${key}.` };
      },
      ({ turn }) => turn.heardByNow.length > 0,
    ),
    createFlagDuplicateTool<SteerwrightCall>(async ({ cardId, repeats, note }, { tie, took }) => {
      // With both ids unknown, the text names `cardId`, as `find` stops at the first.
      const unknown = [cardId, repeats].find((id) => cardStore.get(id) === undefined);
      if (unknown !== undefined) {
        return { status: 'unknown-card', text: `Nothing was flagged: no card has the id "${unknown}".` };
      }
      if (cardId === repeats) {
        return { status: 'same-card', text: 'Nothing was flagged: a card does not repeat itself.' };
      }
      // The lookup may find no task. The flag is recorded all the same, but nothing is tied and
      // the effect lists no work.
      const about = tasks.get(cardStore.get(cardId)?.taskId ?? '')?.id;
      if (about !== undefined) tie(about);
      cardStore.flagDuplicate(cardId, { of: repeats, note });
      took({ kind: 'record', ref: cardId, work: about === undefined ? [] : [about] });
      return { status: 'flagged', text: `Flagged: card ${cardId} repeats ${repeats}.` };
    }),
    createSupervisionLogTool<SteerwrightCall>(async (limit) =>
      decisions.recentSupervision(limit).map(({ taskId, at, ...outcome }) => {
        // Where the task can't be found, the entry still shows, with the bare id in place of the
        // handle.
        const task = tasks.get(taskId);
        return { task: task ? taskHandle(task) : taskId, at: new Date(at).toISOString(), ...outcome };
      }),
    ),
  ];
}
