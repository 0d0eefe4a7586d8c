import type { RepoView } from '../../shared/records/repo.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import type { CardService } from '../cards/cardService.ts';
import type { CrewMembers } from '../crew/crewSupervisor.ts';
import type { Forge } from '../forge/forge.ts';
import type { NamingRule } from '../git/naming.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import type { TaskCopies } from '../tasks/taskCopies.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { TypedWake } from '../wakes/wake.ts';
import type { WorkspaceService } from '../workspace/workspace.ts';
import type { ProjectBatches, SettlingMembers } from './settlingCore.ts';

/** What settling reaches of the home, and its own members. A member asks for the few of these that it calls. */
export interface SettleServiceHost extends SettlingMembers {
  readonly tasks: TaskService;
  readonly cards: CardService;
  readonly inbox: InboxStore;
  readonly workspace: WorkspaceService;
  readonly taskCopies: TaskCopies;
  /** The project that a task works on. */
  readonly repoOf: (task: Pick<TaskRecord, 'repoId'>) => RepoView | undefined;
  /** The code host of a project; nothing for one that lies on none with change requests. */
  readonly forgeOf: (repo: RepoView) => Forge | undefined;
  readonly crew: CrewMembers;
  readonly batches: ProjectBatches;
  /** Records that no checks run in a project, and whose task said so at which version. */
  readonly declareNoChecks: (repoId: string, by: NonNullable<RepoView['noChecks']>['by']) => void;
  /** The steerwright hears of it. */
  readonly notify: (wake: TypedWake, taskId?: string) => void;
  /** A line in Activity. */
  readonly tell: (text: string, taskId?: string) => void;
  /** The rule by which changes are named; null while none is on. */
  readonly namingRule: () => NamingRule | null;
  /** Where the pictures of a task's story are kept. */
  readonly mediaDir: (taskId: string) => string;
  readonly now: () => number;
  /** Settles after so many milliseconds. */
  readonly pause: (ms: number) => Promise<unknown>;
}
