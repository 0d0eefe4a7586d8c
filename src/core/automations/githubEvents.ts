/*
 * Presents GitHub's workflow runs as an event source that rules can listen to. The kinds of events
 * are mapped once from a fixed table, each look goes through the host's reader, and a filter is
 * derived from where a task's project lies. Filters are built for github.com only.
 */
import { GITHUB_COM } from '../../shared/forge/forgeKinds.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import type { ForgeLocation } from '../forge/forge.ts';
import { lookForRuns, RUN_EVENTS, refusesRunFilter } from '../forge/github/runEvents.ts';
import type { LookReader } from '../forge/github/workflowRunLook.ts';
import { readerFenceLabel } from '../outside/readerRules.ts';
import type { EventSource, OutsideEventKind } from './eventSource.ts';

export interface GithubEventsHost {
  readonly isConnected: () => boolean;
  readonly read: LookReader;
  /** Where a task's project lies; nothing for a task without one. */
  readonly locationOf: (task: TaskRecord) => ForgeLocation | undefined;
}

/**
 * Mapped when the module loads, so each source made here shares the same list. A filter's name
 * becomes its id, and its other fields are kept as they are.
 */
const KINDS: readonly OutsideEventKind[] = RUN_EVENTS.map(({ name, label, every, filters }) => ({
  ...{ event: name, label, everyMinutes: every },
  filters: filters.map(({ name: id, ...filter }) => ({ id, ...filter })),
}));

/** What happens on GitHub: the runs of workflows. */
export function githubEvents({ isConnected, read, locationOf }: GithubEventsHost): EventSource {
  return {
    integration: 'github',
    name: 'GitHub',
    kinds: KINDS,
    words: { label: readerFenceLabel('github') },
    isConnected,
    refuses: refusesRunFilter,
    async look(event, from) {
      const { told, ...seen } = await lookForRuns(event, from, read);
      return { ...seen, events: told.map(({ id, words: title }) => ({ id, title })) };
    },
    filterOf(task, itsOwn) {
      // A task without a location falls back to an empty object, so it fails the check below
      // instead of crashing here. A location without a host counts as github.com.
      const { kind, host = GITHUB_COM, owner, name } = locationOf(task) ?? {};
      if (kind !== 'github' || host !== GITHUB_COM || !owner || !name) {
        throw new Error(`${task.key} "${task.title}" has no project on GitHub whose runs could be told.`);
      }
      if (itsOwn && task.branch === '') throw new Error(`${task.key} "${task.title}" has no branch yet.`);
      // Owner "acme" and name "app" give "acme/app". The branch narrows the filter only when
      // itsOwn is set.
      return { repository: `${owner}/${name}`, ...(itsOwn && { branch: task.branch }) };
    },
  };
}
