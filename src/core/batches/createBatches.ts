/*
 * Builds the Batches object on the settling services, the project registry and the saved repos,
 * and returns it with a guard for changes of delivery and a reader of views. The callback given to
 * savedBatches gets a project's record before and after a change: it brings the place of each
 * change in either record onto its task, then emits the view if that differs. Events and
 * batchViews draw with the same function.
 */
import { randomBytes } from 'node:crypto';
import { sameValue } from '../../shared/common/sameValue.ts';
import type { BatchRecord } from '../../shared/records/batch.ts';
import { ownsBatches } from '../../shared/records/batch.ts';
import type { BatchesView } from '../../shared/records/batchesView.ts';
import { taskHandle } from '../../shared/records/task.ts';
import type { CoreEventBus } from '../events.ts';
import type { BeforeDelivery, RepoRegistry } from '../projects/repoRegistry.ts';
import type { SettleServiceHost } from '../settling/settleServiceHost.ts';
import type { RepoStore } from '../storage/repoStore.ts';
import { Batches } from './batches.ts';
import { batchesView } from './batchesView.ts';
import { savedBatches, UnreadableBatches } from './batchRecords.ts';
import { CONTRIBUTION_WORDS } from './batchWords.ts';
import { homeGit } from './homeGit.ts';
import { memberTasks } from './memberTasks.ts';
import { batchStatus, standing } from './record/places.ts';

export interface BatchesGround {
  readonly settling: SettleServiceHost;
  readonly repoRegistry: Pick<RepoRegistry, 'foundChecks' | 'get'>;
  readonly repos: RepoStore;
  readonly events: Pick<CoreEventBus, 'emit'>;
}

/**
 * Each byte gives two hex digits, so the suffix of a batch's branch has eight.
 */
const SUFFIX_BYTES = 4;

/** Combines the approved changes of projects that merge in batches. */
export function createBatches({ settling, repoRegistry, repos, events }: BatchesGround) {
  const tasks = memberTasks(settling, repoRegistry);
  const view = (projectId: string, record: BatchRecord) => {
    const repo = repoRegistry.get(projectId);
    const forge = repo && settling.forgeOf(repo);
    return batchesView(projectId, record, {
      ...{ name: repo?.name ?? projectId, now: settling.now() },
      labelOf: (change) => forge?.label(change) ?? change.branch,
      taskOf(taskId) {
        const task = settling.tasks.get(taskId);
        return { taskId, key: task ? taskHandle(task) : taskId, title: task?.title ?? '' };
      },
    });
  };
  const batches = new Batches({
    tasks,
    git: homeGit(tasks),
    records: savedBatches(repos, (projectId, before, after) => {
      // The places go onto the tasks before the event goes out, so whoever hears it and reads a
      // task finds the new place there.
      keepPlaces(settling, before, after);
      const [was, now] = [view(projectId, before), view(projectId, after)];
      if (!sameValue(was, now)) events.emit('amx:repos:batches', now);
    }),
    project: (id) => repoRegistry.get(id),
    forgeFor: (id) => {
      const repo = repoRegistry.get(id);
      return repo && settling.forgeOf(repo);
    },
    namingRule: settling.namingRule,
    tell: (text) => settling.tell(text),
    now: settling.now,
    suffix: () => randomBytes(SUFFIX_BYTES).toString('hex'),
  });
  // A list of one or none, so that flatMap drops a project whose record can't be read.
  const savedView = (id: string): readonly BatchesView[] => {
    try {
      return [view(id, batches.record(id))];
    } catch (error) {
      // Activity says so, and the other projects are shown.
      if (error instanceof UnreadableBatches) return [];
      throw error;
    }
  };
  return {
    batches,
    beforeDelivery: beforeDelivery(batches),
    /** Of projects with changes in line or in a batch, or with a batch that ended of late. */
    batchViews: () =>
      repos
        .withBatches()
        .flatMap(savedView)
        .filter(({ waiting, open, finished }) => waiting > 0 || open || finished.length > 0),
  };
}

/** Ends the batches of a project whose changes go another way from now on. */
function beforeDelivery(batches: Batches): BeforeDelivery {
  // The refusal comes before any call to batches, so a project that is turned down keeps its
  // batches as they are.
  return async (repo, { delivery, isMoved }) => {
    const forgeKind = repo.host?.kind ?? null;
    if (delivery === 'queue-pr' && repo.contribution?.destination && !isMoved) {
      throw new Error(CONTRIBUTION_WORDS);
    }
    // This asks about the delivery so far and the next line about the new one, so refuseSquashOnly
    // is reached only by a project that didn't own batches yet.
    if (ownsBatches(repo.delivery, { forgeKind })) await batches.leave(repo.id, isMoved);
    else if (ownsBatches(delivery, { forgeKind })) await batches.refuseSquashOnly(repo.id);
  };
}

/** Each task keeps where its change stands, for whoever draws it. */
function keepPlaces({ tasks }: SettleServiceHost, before: BatchRecord, after: BatchRecord): void {
  // A later entry wins, so a task in both records counts with its newer head. One that is only in
  // the old record stays in, since a change that has left needs its place updated too.
  const heads = new Map([...changesIn(before), ...changesIn(after)]);
  tasks.atomic(() => {
    for (const [taskId, head] of heads) {
      const task = tasks.get(taskId);
      if (!task) continue;
      const queueStatus = batchStatus(standing(after, taskId, head));
      if (!sameValue(queueStatus, task.delivery?.queueStatus))
        tasks.delivery.recordCourse(taskId, { queueStatus });
    }
  });
}

/**
 * The trial comes last and so wins in keepPlaces over the same task in line. Its version is the
 * fix's own head, while trial.head is the held batch with the fix on top.
 */
function changesIn({ line, open }: BatchRecord): readonly (readonly [string, string])[] {
  const { members = [], trial } = open ?? {};
  const changes = [...members, ...line].map(({ taskId, head }) => [taskId, head] as const);
  return trial ? [...changes, [trial.task, trial.version]] : changes;
}
