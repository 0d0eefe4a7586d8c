import {
  type LookMark,
  type LookReader,
  lookAtRuns,
  lookMarkSchema,
  type ToldRun,
} from './workflowRunLook.ts';

const FILTERS = [
  { name: 'repository', label: 'Repository', required: true },
  { name: 'workflow', label: 'Workflow', required: false },
  { name: 'branch', label: 'Branch', required: false },
] as const;

/** What GitHub tells of the runs of workflows. */
export const RUN_EVENTS = [
  { name: 'workflow_run_failed', label: 'A workflow run fails', every: 2, filters: FILTERS },
  { name: 'workflow_run_finished', label: 'A workflow run finishes', every: 2, filters: FILTERS },
] as const;

/** The name stands in the address that is read, so nothing but a repository's can. */
const REPOSITORY = /^(?!\.)[\w.-]+\/(?!\.{1,2}$)[\w.-]+$/;

/** Why these filters can't narrow the runs; nothing when they can. */
export function refusesRunFilter({
  repository = '',
}: Readonly<Record<string, string | undefined>>): string | undefined {
  return REPOSITORY.test(repository)
    ? undefined
    : `"${repository}" is no repository. Name it as "owner/name".`;
}

export interface RunsFrom {
  /** Up to where an earlier look came; nothing for the first. */
  readonly place?: string | undefined;
  readonly filter: Readonly<Record<string, string | undefined>>;
  /** The end of what goes on at the first look counts too. */
  readonly underWay?: boolean;
}

/** What came since a place, the oldest first. `lost` says that the place can't be read: it tells from now on. */
export async function lookForRuns(
  event: string,
  { place, filter, underWay = false }: RunsFrom,
  read: LookReader,
): Promise<{ readonly told: readonly ToldRun[]; readonly place: string; readonly lost?: true }> {
  const kind = RUN_EVENTS.find(({ name }) => name === event);
  if (!kind) throw new Error(`GitHub tells no "${event}".`);
  const { repository = '', workflow, branch } = filter;
  const mark = place === undefined ? undefined : markIn(place);
  const { told, mark: next } = await lookAtRuns(
    kind.name,
    { repository, workflow, branch },
    read,
    mark,
    underWay,
  );
  return {
    told,
    place: JSON.stringify(next),
    ...(place !== undefined && mark === undefined && { lost: true }),
  };
}

function markIn(place: string): LookMark | undefined {
  try {
    return lookMarkSchema.safeParse(JSON.parse(place)).data;
  } catch {
    return undefined;
  }
}
