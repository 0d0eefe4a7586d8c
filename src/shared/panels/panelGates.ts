import type { AutomationList } from '../records/automation.ts';
import type { KeptJobsView } from '../records/keptJob.ts';
import type { KnowledgeCollections } from '../records/knowledgeView.ts';

/* What some of the app's panels wait for: none of them stands on a rail before. */

/** Whether anything is known. A collection that can't be read isn't an empty one. */
export function isAnythingKnown(read: KnowledgeCollections): boolean {
  return (
    read.state === 'unavailable' ||
    read.collections.some(({ concepts, findings, directions }) => concepts + findings + directions > 0)
  );
}

/** Whether the captain has automations. What a runbook brings by itself is none of theirs. */
export function hasAutomations({ rules }: Pick<AutomationList, 'rules'>): boolean {
  return rules.some(({ brought }) => !brought);
}

/** Whether a job outlived its task. */
export function hasKeptJobs({ jobs }: Pick<KeptJobsView, 'jobs'>): boolean {
  return jobs.length > 0;
}
