import type { SettleEffect } from '../../shared/cards/actions.ts';
import { standingAuthorization } from '../../shared/records/mergeApproval.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import { isAnswerTask } from '../cards/answerTasks.ts';
import type { CardActions } from '../cards/cardActions.ts';
import type { CrewToolPart } from '../crew/crewCore.ts';
import type { CrewEnding } from '../crew/taskEnding.ts';
import { type ChecksStart, startChecks } from './checks/startChecks.ts';
import type { ClosingNotes } from './closing/closingNotes.ts';
import { resumePendingSettles } from './closing/resume.ts';
import { followMerges, type MergesFollow } from './merging/followMerges.ts';
import type { SettleServiceHost } from './settleServiceHost.ts';
import type { SettleMode } from './settlingCore.ts';
import { storyTools } from './story/storyTools.ts';

export interface StartedSettling extends MergesFollow, ChecksStart {
  readonly settling: SettleServiceHost;
  readonly cardActions: Pick<CardActions, 'carriesOut'>;
  readonly crewServes: (part: CrewToolPart) => void;
  readonly crewEnding: Pick<CrewEnding, 'settledBy'>;
  readonly closingNotes: Pick<ClosingNotes, 'place'>;
}

/** Takes up what the last run left, and has the captain's choices on cards settle work. */
export function startSettling(services: StartedSettling): void {
  const { settling, cardActions, crewEnding, closingNotes } = services;
  crewEnding.settledBy({
    endApprovals({ id, delivery }) {
      if (standingAuthorization(delivery)) {
        settling.approvals.endAuthorization(id, 'invalidated', 'its task was closed');
      }
    },
    placeOutcome: (task) => closingNotes.place(task),
  });
  resumePendingSettles(settling);
  followMerges(settling, services);
  services.crewServes(storyTools(settling));
  startChecks(settling, services);
  cardActions.carriesOut('settle', ({ card: { taskId = '' }, action: { effect, label } }) => {
    const task = settling.tasks.get(taskId);
    if (effect?.kind !== 'settle' || task === undefined) return {};
    const { mode, proceedWithOpen = false } = effect;
    const ask = { actor: 'captain', confirm: true, proceedWithOpen } as const;
    return {
      afterwards: async () => {
        if (mode === 'done') await closeAsDone(settling, task, `The captain chose "${label}".`);
        else await settling.settles.reportCardSettle(taskId, modeOf(settling, task, mode), ask);
      },
    };
  });
}

async function closeAsDone(settling: SettleServiceHost, { id }: TaskRecord, evidence: string): Promise<void> {
  const { tasks, doneCloses, settles } = settling;
  const why = isAnswerTask(tasks, id) ? 'answered' : 'finished';
  await settles.wakeOnceSettled(id, 'done', doneCloses.close(id, { actor: 'captain', why, evidence }));
}

/** A card says "merge" wherever the change goes: a project without a code host takes it into its folder. */
function modeOf(
  { tasks }: SettleServiceHost,
  task: TaskRecord,
  mode: Exclude<SettleEffect['mode'], 'done'>,
): SettleMode {
  if (mode === 'discard') return 'discard';
  return mode === 'land' || tasks.policiesOf(task).delivery.value === 'local-only' ? 'land' : 'merge-pr';
}
