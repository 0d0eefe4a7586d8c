/*
 * Shapes what is sent for a crewmate whose conversation is held on another computer. placedSpecOf
 * extends what was already said to it with the project's address, its branch and base, and a few
 * abilities read from the tool delegate. withoutHomeTools makes a delegate without the handlers
 * that have to run at home.
 */
import type { PlacedSpec } from '../../../shared/link/placedSession.ts';
import type { SaidCrewmate } from '../../../shared/records/saidCrewmate.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import { withoutSignIn } from '../../projects/address.ts';
import type { RepoStore } from '../../storage/repoStore.ts';
import type { CrewmateToolDelegate } from '../../tools/crewmateToolDelegate.ts';

/** What a crewmate's conversation on another computer is opened with. */
export function placedSpecOf(
  task: TaskRecord,
  said: SaidCrewmate,
  tools: Pick<CrewmateToolDelegate, 'contributionNotes' | 'keepsValidation' | 'takesFiles'>,
  {
    repos,
    base,
    isAnew,
  }: {
    readonly repos: Pick<RepoStore, 'get'>;
    readonly base: PlacedSpec['base'];
    readonly isAnew: boolean;
  },
): PlacedSpec {
  // No repo on the task, a repo that isn't found and one without an origin all end as a null
  // project. A fork adds pushOrigin beside the origin.
  const repo = task.repoId === null ? undefined : repos.get(task.repoId);
  const fork = repo?.contribution?.fork?.origin;
  return {
    ...said,
    ...(isAnew && { anew: true }),
    ...(tools.takesFiles && { takesFiles: true }),
    ...(tools.keepsValidation && { keepsValidation: true }),
    ...(tools.contributionNotes !== undefined && { contributionNotes: tools.contributionNotes }),
    project: repo?.origin
      ? { origin: withoutSignIn(repo.origin), ...(fork && { pushOrigin: withoutSignIn(fork) }) }
      : null,
    branch: task.branch,
    ...(base && { base }),
  };
}

/** The tools that stay with the home: what they are for is here. */
export function withoutHomeTools(tools: CrewmateToolDelegate): CrewmateToolDelegate {
  // The rest pattern makes a new object and leaves the one passed in as it was. A handler that
  // isn't named here is sent along, so a new one that needs the home has to be added to this list.
  const {
    onStartProgram: _program,
    onBuildRow: _row,
    onWebRead: _web,
    onIntegrations: _integrations,
    onIntegrationCall: _call,
    onPlacePanel: _panel,
    ...sent
  } = tools;
  return sent;
}
