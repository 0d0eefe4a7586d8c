/*
 * Ties each channel name for repositories, projects and the projects folder to the service that
 * answers it. Nearly every entry passes its arguments straight on and hands back what the service
 * returns, errors included. The entry for configuring a repository is the one that joins two
 * services, and there the order matters.
 */
import type { TagChecks } from '../decisions/tagging/tagChecks.ts';
import { handlers } from '../dispatcher/handlers.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { ForkDestinations } from './forkDestinations.ts';
import type { ProjectChanges } from './projectChanges.ts';
import { projectViews } from './projectViews.ts';
import type { RepoRegistry } from './repoRegistry.ts';

export interface ProjectServices {
  readonly repoRegistry: RepoRegistry;
  readonly projectChanges: ProjectChanges;
  readonly forkDestinations: Pick<ForkDestinations, 'choose'>;
  readonly tasks: Pick<TaskService, 'changeProjectTags' | 'projects'>;
  readonly tagChecks: TagChecks;
}

/**
 * Keeps no state of its own; whatever lasts between calls lies in the services passed in.
 */
export function projectHandlers(services: ProjectServices) {
  const { repoRegistry, projectChanges, forkDestinations, tasks, tagChecks } = services;
  return handlers({
    'amx:repos:list': () => [...repoRegistry.list()],
    'amx:repos:setup': (spec) => repoRegistry.setup(spec),
    'amx:repos:configure': async (id, { contributeTo, ...patch }) => {
      // Runs first and is awaited, so a refused choice throws before the registry has written
      // anything of the patch. Taking contributeTo out of the patch keeps it from reaching
      // configure.
      if (contributeTo) await forkDestinations.choose(id, contributeTo);
      return repoRegistry.configure(id, patch);
    },
    'amx:repos:move': (target) => projectChanges.move(target),
    'amx:repos:removal': (id) => ({ refusal: projectChanges.removalRefusal(id) ?? null }),
    'amx:repos:remove': (id) => projectChanges.remove(id),
    'amx:projects:list': () => projectViews(repoRegistry, tasks),
    'amx:projects:rename': (id, name) => repoRegistry.renameProject(id, name),
    'amx:projects:tags': (change) => tasks.changeProjectTags(change),
    'amx:projects:tag-check:get': (projectId) => tagChecks.view(projectId),
    'amx:projects:tag-check': (change) => tagChecks.change(change),
    'amx:settings:projects-folder:get': () => repoRegistry.projectsFolder(),
    'amx:settings:projects-folder:set': async (path) => {
      await repoRegistry.setProjectsFolder(path);
      // Answers with what the registry now reports, not with the path that was sent.
      return repoRegistry.projectsFolder();
    },
  });
}
