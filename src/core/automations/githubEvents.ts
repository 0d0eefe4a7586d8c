import { GITHUB_COM } from '../../shared/forge/forgeKinds.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import type { ForgeLocation } from '../forge/forge.ts';
import {
  type LookMark,
  type LookReader,
  lookAtRuns,
  lookMarkSchema,
} from '../forge/github/workflowRunLook.ts';
import { readerFenceLabel } from '../outside/readerRules.ts';
import type { EventSource, OutsideEventKind } from './eventSource.ts';

export interface GithubEventsHost {
  readonly isConnected: () => boolean;
  readonly read: LookReader;
  /** Where a task's project lies; nothing for a task without one. */
  readonly locationOf: (task: TaskRecord) => ForgeLocation | undefined;
}

const FILTERS = [
  { id: 'repository', label: 'Repository', required: true },
  { id: 'workflow', label: 'Workflow', required: false },
  { id: 'branch', label: 'Branch', required: false },
] as const;

const KINDS = [
  { event: 'workflow_run_failed', label: 'A workflow run fails', everyMinutes: 2, filters: FILTERS },
  { event: 'workflow_run_finished', label: 'A workflow run finishes', everyMinutes: 2, filters: FILTERS },
] as const satisfies readonly OutsideEventKind[];

/** The name stands in the address that is read, so nothing but a repository's can. */
const REPOSITORY = /^(?!\.)[\w.-]+\/(?!\.{1,2}$)[\w.-]+$/;

/** What happens on GitHub: the runs of workflows. */
export function githubEvents({ isConnected, read, locationOf }: GithubEventsHost): EventSource {
  return {
    integration: 'github',
    name: 'GitHub',
    kinds: KINDS,
    words: { label: readerFenceLabel('github') },
    isConnected,
    refuses: ({ repository = '' }) =>
      REPOSITORY.test(repository) ? undefined : `"${repository}" is no repository. Name it as "owner/name".`,
    async look(event, { place, filter, underWay }) {
      const kind = KINDS.find((one) => one.event === event);
      if (!kind) throw new Error(`GitHub tells no "${event}".`);
      const { repository = '', workflow, branch } = filter;
      const narrowed = { repository, workflow, branch };
      const mark = place === undefined ? undefined : markIn(place);
      const { told, mark: next } = await lookAtRuns(kind.event, narrowed, read, mark, underWay);
      return {
        events: told.map(({ id, words: title }) => ({ id, title })),
        place: JSON.stringify(next),
        ...(place !== undefined && mark === undefined && { lost: true }),
      };
    },
    filterOf(task, itsOwn) {
      const { kind, host = GITHUB_COM, owner, name } = locationOf(task) ?? {};
      if (kind !== 'github' || host !== GITHUB_COM || !owner || !name) {
        throw new Error(`${task.key} "${task.title}" has no project on GitHub whose runs could be told.`);
      }
      if (itsOwn && task.branch === '') throw new Error(`${task.key} "${task.title}" has no branch yet.`);
      return { repository: `${owner}/${name}`, ...(itsOwn && { branch: task.branch }) };
    },
  };
}

function markIn(place: string): LookMark | undefined {
  try {
    return lookMarkSchema.safeParse(JSON.parse(place)).data;
  } catch {
    return undefined;
  }
}
