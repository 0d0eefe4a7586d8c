import { join } from 'node:path';
import { appPathsFor } from '../common/paths.ts';

/**
 * Everything in the folder of a computer that runs work, beside the home that it joined (`home.json`): what it has in common with a
 * home's own data folder, and the rest. Naming an entry creates nothing.
 */
export function workFolder(dir: string) {
  const at = (name: string) => join(dir, name);
  return {
    ...appPathsFor(dir),
    lock: at('running.lock'),
    /** One folder for each task that the home placed here. */
    tasks: at('tasks'),
    /** The projects' clones, named by their origins. */
    repos: at('repos'),
    /** Commits on their way to the home, or from it. */
    bundles: at('bundles'),
    jobs: at('jobs.json'),
    overflow: at('overflow'),
    /** The turns that were stopped for the app's update. */
    updateSave: at('update-save.json'),
  };
}
export type WorkFolder = ReturnType<typeof workFolder>;
