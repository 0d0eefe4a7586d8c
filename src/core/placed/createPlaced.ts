/*
 * Puts together the parts that let tasks run on other computers and returns them as one set. The
 * parts need each other in a circle, so several closures name constants declared further down;
 * that works as long as none of them is called before those lines have run. Work comes home
 * through `bringTurnHome`, which queues by task and has the commits and the conversation's record
 * fetched side by side. Closing sets a shared flag, after which a waiting run does nothing and a
 * failed arrival is no longer reported.
 */
import { errorWords } from '../../shared/common/errorWords.ts';
import { isClosedTask, type TaskRecord } from '../../shared/records/task.ts';
import { type AppPaths, crewmateEvidenceDir } from '../common/paths.ts';
import { QueuesOfOne } from '../common/queueOfOne.ts';
import { DeviceOutOfReachError } from '../connection/workLink.ts';
import type { DeviceLink } from '../devices/deviceLink.ts';
import type { HomeDevices } from '../devices/homeDevices.ts';
import type { SessionFactory } from '../session/contract.ts';
import type { AppDatabase } from '../storage/appDatabase.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import { PlacedStore } from '../storage/placedStore.ts';
import type { RepoStore } from '../storage/repoStore.ts';
import type { ClosedCopies } from '../tasks/closedCopies.ts';
import type { TaskCopies } from '../tasks/taskCopies.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { WorkspaceService } from '../workspace/workspace.ts';
import { HomeCommits } from './homeCommits.ts';
import { bringWorkHome } from './leavingComputer.ts';
import { type CrewOfPlaced, PlacedSessions } from './placedSessions.ts';
import { PlacedWords } from './placedWords.ts';
import { RecordCopy } from './recordCopy.ts';
import { type CrewOfAnswers, WorkAnswers } from './workAnswers.ts';
import { WorkComputers } from './workComputers.ts';
import { WorkPlaces } from './workPlaces.ts';

export interface PlacedGround {
  readonly db: AppDatabase;
  readonly paths: AppPaths;
  readonly deviceLink: DeviceLink;
  readonly devices: Pick<HomeDevices, 'beforeDrop' | 'list'>;
  readonly repos: Pick<RepoStore, 'get'>;
  readonly tasks: TaskService;
  readonly taskCopies: Pick<TaskCopies, 'reach'>;
  readonly closedCopies: Pick<ClosedCopies, 'remove'>;
  readonly inbox: Pick<InboxStore, 'inFlight'>;
  readonly workspace: WorkspaceService;
  readonly sessions: { readonly pi: SessionFactory; readonly claude: SessionFactory };
  readonly closing: AsyncDisposableStack;
}

export interface PlacedAwaits {
  readonly crewForPlaced: CrewOfPlaced & CrewOfAnswers;
}

/** Work of this home's on other computers: which it is, the conversations there, and what their crewmates ask of the home. */
export function createPlaced(ground: PlacedGround, later: () => PlacedAwaits) {
  const { paths, tasks, deviceLink, closedCopies, sessions, closing } = ground;
  const store = new PlacedStore(ground.db);
  // The crew is looked up at each use and not here, so this function itself never needs it to
  // exist yet.
  const crew = () => later().crewForPlaced;
  const onProblem = (line: string) => console.error(`[placed] ${line}`);
  const computers: WorkComputers = new WorkComputers({
    work: deviceLink,
    // `placedSessions` is declared further down and takes `computers` itself. The arrow puts off
    // the lookup; naming `placedSessions.met` directly would throw a ReferenceError at this point.
    met: (...met) => placedSessions.met(...met),
    reached: (deviceId) => {
      crew().reached(deviceId);
      // The line can have broken before what a turn left was here.
      for (const task of tasks.listActive()) if (task.deviceId === deviceId) void bringTurnHome(task.id);
    },
    onProblem,
  });
  const profileOf = (backend: 'claude' | 'pi') => ({
    ...sessions[backend].controlProfile,
    // Whatever runs there is told in the conversation's events.
    backgroundWork: 'client' as const,
  });
  const placedSessions = new PlacedSessions({
    ...{ computers, store, tasks, paths, crew, inbox: ground.inbox, onProblem },
    profiles: { claude: profileOf('claude'), pi: profileOf('pi') },
    closed: ({ id }) => void closedCopies.remove(id),
  });
  const recordCopy = new RecordCopy({ paths, computers });
  const bringLeft = async (taskId: string): Promise<void> => {
    // The entry goes as the run begins, not as it ends: this run may already have read past what a
    // later caller wants brought, so that caller must get a run of its own.
    waiting.delete(taskId);
    const task = tasks.get(taskId);
    // The task is read again here because it can have closed, or lost its other computer, while
    // the run waited.
    if (!task?.deviceId || isClosedTask(task)) return;
    // Each arrival handles its own failure, so commits that can't come don't keep the conversation
    // from coming, and `bringTurnHome` doesn't reject for either. A computer out of reach isn't
    // reported, as `reached` asks again for its active tasks.
    const come = (arrival: Promise<unknown>) =>
      arrival.catch((error: unknown) => {
        if (isOver || error instanceof DeviceOutOfReachError) return;
        onProblem(`what task ${taskId} left there did not come home: ${errorWords(error)}`);
      });
    await Promise.all([
      come(homeCommits.bring(task)),
      come(recordCopy.bring(task.deviceId, taskId, 'sessions')),
    ]);
  };
  const bringing = new QueuesOfOne<string>();
  /** What is asked for but hasn't begun: it serves whoever asks meanwhile. */
  const waiting = new Map<string, Promise<void>>();
  let isOver = false;
  closing.defer(() => {
    isOver = true;
  });
  /** Commits and conversation come here with the end of each turn; what can't come now comes at the next contact. */
  const bringTurnHome = (taskId: string): Promise<void> => {
    // With one run under way, three more calls make just one further run: the first of them queues
    // it, the other two find its promise in `waiting`.
    const asked = waiting.get(taskId) ?? bringing.run(taskId, () => (isOver ? undefined : bringLeft(taskId)));
    // This relies on the run not beginning inside the call above. Its delete would then come
    // before this set, and a finished promise would be handed out from then on.
    waiting.set(taskId, asked);
    return asked;
  };
  const homeCommits = new HomeCommits({ computers, tasks, paths, workspace: ground.workspace });
  const workAnswers = new WorkAnswers({
    ...{ tasks, computers, store, paths, crew },
    ...{ sessions: placedSessions, copies: recordCopy, commits: homeCommits },
  });
  // The stack disposes last in, first out, so the answers are stopped before `isOver` is set.
  closing.defer(() => workAnswers.stop());
  const leaving = new QueuesOfOne<string>();
  const leavingHost = {
    ...{ tasks, computers, commits: homeCommits },
    stop: (taskId: string) => crew().stop(taskId),
    goOnHere: (task: TaskRecord) => crew().goOnHere(task),
  };
  // Whoever removes it a second time meanwhile finds its work here.
  ground.devices.beforeDrop((device, drop) =>
    leaving.run(device.id, () => bringWorkHome(leavingHost, device, drop)),
  );
  ground.taskCopies.reach({
    checkedOut: (task) => homeCommits.checkedOut(task),
    branchHead: (task) => homeCommits.bring(task),
    heldWork: (task) => homeCommits.heldWork(task),
    // A task that runs here, or whose computer is out of reach, has no folder to name and gets
    // undefined.
    filesDir: ({ id, deviceId }) =>
      deviceId !== null && computers.inReach(deviceId) ? crewmateEvidenceDir(paths, id) : undefined,
    end: async (task, options) => {
      await homeCommits.end(task, options);
      // The store forgets the task only after `end` has resolved. When `end` rejects, the entry
      // stays, so that ending it can be tried again; once closing has begun, the store isn't
      // touched.
      if (!isOver) store.forget(task.id);
    },
  });
  return {
    workComputers: computers,
    workPlaces: new WorkPlaces({ devices: ground.devices, repos: ground.repos, computers }),
    placedSessions,
    workAnswers,
    homeCommits,
    bringTurnHome,
    placedWords: new PlacedWords({ computers, work: deviceLink, devices: ground.devices }),
  };
}
