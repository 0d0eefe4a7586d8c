import type { KnowledgeSource } from '../../shared/records/knowledge.ts';
import { knowledgeIdsIn } from '../../shared/words/knowledgeIds.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { dataPath } from '../common/dataFolder.ts';
import type { AppPaths } from '../common/paths.ts';
import type { CoreEventBus } from '../events.ts';
import type { RepoStore } from '../storage/repoStore.ts';
import { copyPlaceOf } from '../tasks/taskCopies.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { checkSource } from './captureSources.ts';
import { KnowledgeService } from './knowledgeService.ts';

export interface KnowledgeGround {
  readonly paths: Pick<AppPaths, 'userData'>;
  readonly repos: Pick<RepoStore, 'get' | 'list'>;
  readonly tasks: Pick<TaskService, 'allowances' | 'get' | 'projects' | 'resolve'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly events: Pick<CoreEventBus, 'emit'>;
  readonly closing: AsyncDisposableStack;
}

/** What outlives tasks: what the crew found out, what the captain told, and how they want work done. */
export function createKnowledge({ paths, repos, tasks, ticker, events, closing }: KnowledgeGround) {
  const together = (id: string) => {
    const projectId = repos.get(id)?.projectId;
    return repos.list().flatMap((repo) => (repo.projectId === projectId ? repo.id : []));
  };
  const foldersOf = ({ origin, actor }: KnowledgeSource) => {
    const task = tasks.get(actor.replace(/^task:/, ''));
    const place = task && copyPlaceOf(task);
    const copy = place?.at === 'copy' ? place.folder : undefined;
    return [repos.get(origin.project ?? '')?.path, copy].filter((folder) => folder !== undefined);
  };
  const knowledge = new KnowledgeService({
    folder: dataPath(paths.userData, 'knowledge'),
    projects: {
      list: () =>
        repos.list().map(({ id, name, projectId }) => {
          const isAlone = together(id).length === 1;
          return { id, name: isAlone ? name : (tasks.projects.get(projectId)?.name ?? name) };
        }),
      together,
    },
    now: ticker.now,
    changed: () => events.emit('amx:knowledge:changed', { ok: true }),
    approvedRemovals: (reference) => {
      const task = tasks.resolve(reference);
      return task ? tasks.allowances.alreadyAllowed(task).flatMap(({ covers }) => removalsIn(covers)) : [];
    },
    check: (source) => checkSource(source, foldersOf(source)),
  });
  closing.defer(() => knowledge.close());
  return { knowledge };
}

/** The entries that a yes covers to be removed: a yes to anything else that names them is none. */
function removalsIn(covers: string): readonly string[] {
  return /\b(?:retir|remov|delet)/i.test(covers) ? knowledgeIdsIn(covers).map(({ id }) => id) : [];
}
