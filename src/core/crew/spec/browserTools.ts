/*
 * Builds the browser part of a crewmate's tool delegate for one task. The callbacks close over the
 * task's id and repo, and look up the browser's page when they are called, so one delegate stays
 * right while the crewmate moves between pages.
 */
import type { TaskRecord } from '../../../shared/records/task.ts';
import type { CaptainHands } from '../../browser/captain/captainHands.ts';
import { hasProjectPage } from '../../browser/captain/projectFolder.ts';
import { siteOf } from '../../browser/openBrowser.ts';
import { localPortOf } from '../../browser/starts/localPort.ts';
import type { PageStarts } from '../../browser/starts/pageStarts.ts';
import { startWords } from '../../browser/starts/startWords.ts';
import type { TaskBrowsers } from '../../browser/taskBrowsers.ts';
import type { CrewmateToolDelegate } from '../../tools/crewmateToolDelegate.ts';

export interface BrowsersOfCrew {
  readonly browsers: Pick<TaskBrowsers, 'current'>;
  readonly hands: Pick<CaptainHands, 'markSavedSignInFailed'>;
  readonly starts: Pick<PageStarts, 'kept'>;
  readonly closeTask: (taskId: string) => Promise<void>;
}

interface BrowserToolsGround {
  readonly taskBrowsers: BrowsersOfCrew | undefined;
  readonly repos: { readonly get: (id: string) => { readonly path: string } | undefined };
}

/** What the cards of a task's crewmate can do with its browser; nothing where tasks have none. */
export function browserTools(
  { id, repoId }: TaskRecord,
  { taskBrowsers, repos }: BrowserToolsGround,
): CrewmateToolDelegate {
  // An empty delegate has no browser key at all, so callers must expect it to be absent.
  if (!taskBrowsers) return {};
  const { browsers, hands, starts } = taskBrowsers;
  const urlNow = () => browsers.current(id)?.selected.url ?? '';
  return {
    browser: {
      hasPage: async (path) => {
        const project = repoId === null ? undefined : repos.get(repoId);
        // A task without a repo, or with one that repos doesn't know, answers false before any
        // folder is looked at.
        return project !== undefined && (await hasProjectPage(project.path, path));
      },
      // Returns undefined once the sign-in is marked, and otherwise the words that explain why
      // nothing was. The open page's site stands in only when no site is given.
      signInFailed: (given) => {
        const site = given ?? siteOf(urlNow());
        if (hands.markSavedSignInFailed(id, site)) return undefined;
        return `Your browser uses no saved sign-in for ${site}, so saved_failed marked nothing.`;
      },
      missingStart: () => {
        const url = urlNow();
        const isServed = browsers.current(id)?.folder !== undefined;
        // Words come back only for a local port that is neither served from the browser's folder
        // nor covered by a kept start.
        return localPortOf(url) && !isServed && !starts.kept(id, url) ? startWords.missing() : undefined;
      },
    },
  };
}
