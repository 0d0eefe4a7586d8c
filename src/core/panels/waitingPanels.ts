/*
 * Works out which of the app's panels have nothing to show, by asking several channels at once and
 * testing each answer for content. Just the panels tested here can be waiting; any other is left
 * out of the answer.
 */
import { z } from 'zod';
import { fieldNames } from '../../shared/common/fieldNames.ts';
import type { InvokeChannel } from '../../shared/ipc.ts';
import { hasAutomations, hasKeptJobs, isAnythingKnown } from '../../shared/panels/panelGates.ts';
import type { AppPanelId } from '../../shared/panels/panelId.ts';
import { automationListSchema } from '../../shared/records/automation.ts';
import { keptJobsViewSchema } from '../../shared/records/keptJob.ts';
import { knowledgeCollectionsSchema } from '../../shared/records/knowledgeView.ts';
import type { TaskBoard } from '../../shared/records/taskBoard.ts';
import { onRail } from '../../shared/taskWords/nowPanel.ts';

export interface PanelContents {
  /**
   * Called after the reads have settled, so the tasks are as fresh as the answer.
   */
  readonly board: () => Pick<TaskBoard, 'tasks' | 'closedLeftOut'>;
  /** Asks a channel without arguments. */
  readonly read: (channel: InvokeChannel) => unknown;
}

/** The app's panels that stand on no rail now, because there is nothing for them to show. */
export async function waitingPanels({ board, read }: PanelContents): Promise<readonly AppPanelId[]> {
  // Apart from the kept jobs, a read that fails rejects the whole call. `Promise.try` also catches
  // a `read` that throws at once, so that case too counts as having kept jobs.
  const [known, automations, kept, batches] = await Promise.all([
    read('amx:knowledge:collections'),
    read('amx:automation:list'),
    // A list that can't be read isn't an empty one.
    Promise.try(() => read('amx:automation:kept')).then(
      (jobs) => hasKeptJobs(keptJobsViewSchema.parse(jobs)),
      () => true,
    ),
    read('amx:repos:batches'),
  ]);
  // With no batches the length is 0 and `batches-panel` waits; one batch is enough to bring it
  // back.
  const hasContent: Partial<Record<AppPanelId, boolean>> = {
    now: onRail(board()),
    knowledge: isAnythingKnown(knowledgeCollectionsSchema.parse(known)),
    'batches-panel': z.array(z.unknown()).parse(batches).length > 0,
    automation: kept || hasAutomations(automationListSchema.parse(automations)),
  };
  return fieldNames(hasContent).filter((id) => !hasContent[id]);
}
