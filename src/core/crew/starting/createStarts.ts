/*
 * Builds the objects that take work into the crew and get it started, and joins them to each
 * other. Filing hands a task to the starts, the gates dispatch a waiting one there, and a start
 * that finds its project's folder missing has a repair planned through the same filing. These
 * references run in a circle, so several are arrow functions that look up their target only when
 * called. None of those may be called before createStarts has built everything. The starts, the
 * gates and the filing share one way of making a brief.
 */
import type { Card } from '../../../shared/cards/card.ts';
import type { AskRecord } from '../../../shared/records/ask.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import type { KeptCardFiles } from '../../cards/keptFiles.ts';
import type { SessionClock } from '../../clock/sessionClock.ts';
import type { QueueOfOne } from '../../common/queueOfOne.ts';
import type { Decisions } from '../../decisions/decision.ts';
import type { ForgeSignIns } from '../../forge/signIns/forgeSignIns.ts';
import type { KnowledgeService } from '../../knowledge/knowledgeService.ts';
import { type KnownWork, knownFor } from '../../knowledge/knownFor.ts';
import type { WorkPlaces } from '../../placed/workPlaces.ts';
import type { QuotaGates } from '../../quota/quota.ts';
import type { TaskAccounts, TaskRouter } from '../../routing/routing.ts';
import type { CardStore } from '../../storage/cards/cardStore.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import type { RepoStore } from '../../storage/repoStore.ts';
import type { ClosedCopies } from '../../tasks/closedCopies.ts';
import type { TaskCopies } from '../../tasks/taskCopies.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { TypedWake } from '../../wakes/wake.ts';
import type { WorkspaceService } from '../../workspace/workspace.ts';
import { type DescribedWork, taskBrief } from '../brief/taskBrief.ts';
import type { CrewBriefPart, CrewConversations, CrewStarting } from '../crewCore.ts';
import { type AssignedReview, assignReview } from '../reports/review.ts';
import { InPlaceWork } from './inPlace.ts';
import { CrewIntake } from './intake.ts';
import { DecisionKindClassifier } from './kindClassifier.ts';
import type { PanelBuilding } from './panelWork.ts';
import { branchForStart, copyForStart, type StartCopyHost, startHead } from './startCopy.ts';
import { StartGates } from './startGates.ts';
import { carriesPictures, findsModel, routeStart, waitsForLevel } from './startRoute.ts';
import { CrewStarts } from './starts.ts';

export interface StartsGround {
  readonly tasks: TaskService;
  readonly inbox: InboxStore;
  readonly repos: Pick<RepoStore, 'get' | 'list'>;
  readonly cardStore: Pick<CardStore, 'newestAnswerForTask' | 'messages'>;
  readonly cardFiles: Pick<KeptCardFiles, 'filesIn'>;
  readonly workspace: WorkspaceService;
  readonly taskCopies: TaskCopies;
  readonly closedCopies: Pick<ClosedCopies, 'remove'>;
  readonly taskRouter: TaskRouter;
  readonly taskAccounts: TaskAccounts;
  readonly routeOrder: QueueOfOne;
  readonly quotaGates: QuotaGates;
  readonly decisionModels: Pick<Decisions, 'decide'>;
  readonly forgeSignIns: Pick<ForgeSignIns, 'knownHosts'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly workPlaces: Pick<WorkPlaces, 'chosen' | 'computerOf' | 'reaches' | 'whyNot'>;
  /** Absent in a build that keeps no knowledge. */
  readonly knowledge?: KnowledgeService;
  /** Absent in a build that keeps no panels of the captain's own. */
  readonly panelBuilding?: PanelBuilding | undefined;
}

/** What starts ask of the rest of the crew. */
export interface StartsHost {
  readonly conversations: Pick<CrewConversations, 'open'>;
  readonly tellSteerwright: (wake: TypedWake, taskId: string) => void;
  readonly tellCaptain: (text: string, taskId: string) => void;
  readonly briefParts: readonly CrewBriefPart[];
}

/** The way of work into the crew: filed, queued until its wait ends, and started. */
export function createStarts(ground: StartsGround, host: StartsHost) {
  const {
    tasks,
    inbox,
    repos,
    cardStore,
    cardFiles,
    workspace,
    taskCopies,
    closedCopies,
    quotaGates,
    ticker,
  } = ground;
  const { panelBuilding: building, knowledge } = ground;
  const { taskRouter: router, taskAccounts: accounts, routeOrder: order, forgeSignIns } = ground;
  // What a brief is made from. knownFor stays undefined in a build without knowledge, so taskBrief
  // has to do without it there.
  const sources = {
    ...{
      tasks,
      repos,
      cards: cardStore,
      knownFor: knowledge && ((work: KnownWork) => knownFor(knowledge, work)),
    },
    mediaOf: ({ body }: Card) => cardFiles.filesIn(body),
    filesOf,
    // The parts are called anew for each brief, so it gets what they answer at that moment, in the
    // order of the list.
    addedOf: (taskId: string) => host.briefParts.map((part) => part(taskId)),
  };
  const shared = {
    tasks,
    brief: (work: DescribedWork, review?: AssignedReview) => taskBrief(work, sources, review),
    assignReview: (builder: TaskRecord, assigned?: string) =>
      assignReview({ taskCopies, workspace }, builder, assigned),
    tellSteerwright: host.tellSteerwright,
  };
  const copies: StartCopyHost = {
    ...{ tasks, repos, workspace, building },
    // Asked anew at each call, so a host that becomes known after this wiring counts at the next
    // start.
    knownHosts: () => forgeSignIns.knownHosts(),
    // inPlaceWork is declared further down, and the arrow puts off reading it until a start calls;
    // read right here, it would throw a ReferenceError. Because 'start' is what noticed the
    // folder, the repair is filed when-ready and not on request.
    folderMissing: (repoId, of) => inPlaceWork.folderMissing(repoId, 'start', of),
  };
  const starts = new CrewStarts({
    ...shared,
    inbox,
    places: ground.workPlaces,
    conversations: host.conversations,
    // A task whose deviceId is null gets its copy from copyForStart; one that names a device goes
    // through branchForStart instead. Both draw on the same host.
    copyFor: (task) => (task.deviceId === null ? copyForStart(task, copies) : branchForStart(task, copies)),
    route: (current, ask) => routeStart(current, ask, { router, accounts, quotaGates, order }),
    classifier: new DecisionKindClassifier(ground.decisionModels),
    // A level is checked as a quota scope: 'premium' becomes 'bucket:premium', and the answer is
    // whether the gates accept that reference.
    isPlaced: (level) => quotaGates.quotaGateRefValid(`bucket:${level}`),
    removeCopy: (taskId) => closedCopies.remove(taskId),
    tellCaptain: host.tellCaptain,
  });
  const gates = new StartGates({
    ...shared,
    quotaGates,
    // Whether the task carries pictures is worked out at each call, so the answer follows the task
    // as it stands then.
    waitsForLevel: (task) => waitsForLevel(task, carriesPictures(task.id, tasks), router),
    findsModel: (task) => findsModel(task, carriesPictures(task.id, tasks), router),
    dispatch: (taskId) => starts.dispatchQueuedTask(taskId),
    now: ticker.now,
  });
  // intake does not exist yet at this point, so the arrow is needed here too; naming intake.plan
  // directly would throw.
  const inPlaceWork = new InPlaceWork({ tasks, repos, workspace, plan: (work) => intake.plan(work) });
  const intake: CrewIntake = new CrewIntake({
    ...shared,
    ...{ repos, building, quotaGates, workPlaces: ground.workPlaces },
    startFiled: (taskId) => starts.startFiled(taskId),
    tellCaptain: host.tellCaptain,
  });
  const starting: CrewStarting = {
    // Taking back failed starts is set going first but not awaited: the gates are swept without
    // waiting for it to settle.
    sweepGates: (now) => {
      void starts.takeBackFailed();
      gates.sweep(now);
    },
    watchGates: () => gates.watch(),
    dispatchQueuedTask: (taskId) => starts.dispatchQueuedTask(taskId),
    startQueuedNow: (reference) => starts.startQueuedNow(reference),
    startAgain: (taskId, actor) => starts.startAgain(taskId, actor),
  };
  return {
    intake,
    inPlaceWork,
    starts,
    gates,
    starting,
    startHead: (task: TaskRecord) => startHead(task, copies),
  };
}

/** Where the texts lie that were pasted into a message. */
function filesOf({ messageFiles }: AskRecord): readonly string[] {
  // An entry whose path is not a string drops out, since flatMap flattens the empty array away:
  // the paths 'a.txt' and undefined give ['a.txt'].
  return messageFiles.flatMap(({ path }) => (typeof path === 'string' ? path : []));
}
