/*
 * Builds the parts that run crewmates' conversations and joins them: sessions open a conversation,
 * turns serve a task's inbox lane into it, and reports, holds, the ending and the watches act on
 * what comes of that. Many of these parts need one another in a circle, so they reach parts built
 * further down through callbacks that look up the constant when called; such a callback must not
 * run while createCrew is still building. What is built over the crew comes in the same way,
 * through later(). The parts share one map of live runtimes, one list of tool parts and one list
 * of shell parts, by reference.
 */
import { existsSync } from 'node:fs';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import type { AccountVault } from '../accounts/accountVault.ts';
import { noteFailedTurn } from '../accounts/failedTurn.ts';
import { sessionBinding } from '../accounts/sessionBinding.ts';
import type { Attachments } from '../attachments/attachments.ts';
import type { AxiArea } from '../axi/createAxi.ts';
import { type CrewOnBoard, composeView } from '../board/composeView.ts';
import type { CaptainWords } from '../cards/captainWords.ts';
import type { CardActions } from '../cards/cardActions.ts';
import type { CardService } from '../cards/cardService.ts';
import type { CrewmateCards } from '../cards/crewmateCards.ts';
import type { PutOffs } from '../cards/putOffs.ts';
import type { PassSteps } from '../clock/passSteps.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { dataPath } from '../common/dataFolder.ts';
import { Listeners } from '../common/listeners.ts';
import type { AppPaths } from '../common/paths.ts';
import type { QueueOfOne } from '../common/queueOfOne.ts';
import type { ComputersArea } from '../computers/createComputers.ts';
import type { GitDoors } from '../forge/door/gitDoors.ts';
import { resolveCommitName, withCommitName } from '../git/commitName.ts';
import { defaultBranchOf } from '../git/defaultBranch.ts';
import { git } from '../git/gitProcess.ts';
import type { HostApp } from '../host.ts';
import type { JobManager } from '../jobs/jobManager.ts';
import type { KnowledgeService } from '../knowledge/knowledgeService.ts';
import type { ModelRuntime } from '../pi/modelRuntime.ts';
import type { HomeCommits } from '../placed/homeCommits.ts';
import type { PlacedSessions } from '../placed/placedSessions.ts';
import type { PlacedJobExit } from '../placed/workAnswers.ts';
import type { WorkPlaces } from '../placed/workPlaces.ts';
import { COST_LIMIT } from '../preferences/costLimit.ts';
import type { AgentPrograms } from '../processes/agentPrograms.ts';
import type { TaskShell } from '../processes/hostEnv.ts';
import type { ReasoningChoice, TaskAccounts, TaskRouter } from '../routing/routing.ts';
import type { Runbooks } from '../runbooks/runbooks.ts';
import { sourceLines } from '../selfSource/sourceIdentity.ts';
import { LOCAL_MACHINE_ID, type SessionFactory } from '../session/contract.ts';
import { CallJournal } from '../storage/callJournal.ts';
import type { CostStore } from '../storage/costStore.ts';
import type { DecisionStore } from '../storage/decisionStore.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import type { OutsideWordsStore } from '../storage/outsideWordsStore.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import type { ToolRepetitions } from '../storage/toolRepetitions.ts';
import type { UsageStore } from '../storage/usage/usageStore.ts';
import type { ClosedCopies } from '../tasks/closedCopies.ts';
import { FieldPages } from '../tasks/queryPages.ts';
import { type QueriedTasks, queryTasks } from '../tasks/queryTasks.ts';
import { queueWaitLine } from '../tasks/queueWaitLine.ts';
import { copyPlaceOf } from '../tasks/taskCopies.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { CrewLiveText } from '../tasks/transcript/crewLiveText.ts';
import { CrewTranscripts } from '../tasks/transcript/crewTranscripts.ts';
import type { KeptSessions } from '../tasks/transcript/keptSessions.ts';
import { isInPlace } from '../tasks/workInPlace.ts';
import { bindTools } from '../tools/crewmateTool.ts';
import { CREWMATE_TOOLS } from '../tools/crewmateTools.ts';
import { hearAnswers } from '../tools/hearAnswers.ts';
import { jobExitWake, jobLostWake } from '../wakes/jobs.ts';
import { keyedTask } from '../wakes/tasks.ts';
import { modelMovedWake } from '../wakes/turns.ts';
import type { TypedWake } from '../wakes/wake.ts';
import type { WorkspaceService } from '../workspace/workspace.ts';
import { backgroundWorkOf } from './backgroundWork.ts';
import {
  type CrewBriefPart,
  type CrewHolds,
  type CrewShellPart,
  type CrewToolPart,
  type SettlingForCrew,
  type SteerwrightForCrew,
  SUPERVISOR_STEER,
  type TaskRuntime,
} from './crewCore.ts';
import { CrewSupervisor } from './crewSupervisor.ts';
import { LeftRunning } from './ending/leftRunning.ts';
import { HostOperations } from './ending/operations.ts';
import { CrewEnding } from './ending/taskEnding.ts';
import { CrewFacts, type CrewFactsHost } from './facts.ts';
import { CostLimits, type CostLimitsHost } from './holds/costs.ts';
import { CrewGates } from './holds/gate.ts';
import { type HoldEvents, HoldRules } from './holds/holds.ts';
import { CaptainOverrides, type OverridesHost } from './holds/overrides.ts';
import { CrewUpdates } from './holds/updates.ts';
import { followupTools } from './reports/followups.ts';
import { CrewProofs, unreadProof } from './reports/proofs.ts';
import { ReportedFiles } from './reports/reportedFiles.ts';
import { CrewReportIntake } from './reports/reports.ts';
import { reviewsOf } from './reports/review.ts';
import { type BrowsersOfCrew, browserTools } from './spec/browserTools.ts';
import { CrewCardReaders } from './spec/cardReaders.ts';
import { crewmateSessionSpec, saidToCrewmate } from './spec/crewmateSpec.ts';
import { recordServedWakes } from './spec/guidance.ts';
import { knowledgeTools, restOnDirections } from './spec/knowledge.ts';
import { placedSpecOf, withoutHomeTools } from './spec/placedSpec.ts';
import { buildCrewmateSystemPrompt } from './spec/prompt.ts';
import { crewmateCallbacksFor, crewmateToolsFor } from './spec/toolHooks.ts';
import { IdleLadder } from './standing/ladder.ts';
import { NextMove, type NextMoveHost } from './standing/nextMove.ts';
import { WorkPostures } from './standing/posture.ts';
import { CrewRepetition } from './standing/repetition.ts';
import { CrewSignIns } from './standing/signIns.ts';
import { CutOffWatch } from './standing/watchCutOffs.ts';
import { CrewWatchdog } from './standing/watchdog.ts';
import { createStarts, type StartsGround } from './starting/createStarts.ts';
import { HeldStarts } from './starting/heldStarts.ts';
import { type PanelBuilding, PanelWork } from './starting/panelWork.ts';
import { CrewStands, type CrewStandsOptions } from './starting/stand.ts';
import { deliverableOf } from './starting/workShape.ts';
import { BrowserNews } from './turns/browserNews.ts';
import { CrewmateTab } from './turns/crewmateTab.ts';
import { picturesOf } from './turns/lanePictures.ts';
import { CrewSessions } from './turns/sessions.ts';
import { CrewSteer } from './turns/steer.ts';
import { CrewTurnLease } from './turns/turnLease.ts';
import { CrewTurns } from './turns/turns.ts';
import { CrewTurnEnds } from './turns/turnsEnd.ts';
import { CrewWatch } from './turns/watch.ts';

/**
 * What has to exist before the crew is built. The whole ground is also passed on to createStarts,
 * sessionBinding, browserTools and taskReads, so narrowing or removing a member can break one of
 * those even where createCrew doesn't touch it by name.
 */
export interface CrewGround extends StartsGround {
  readonly host: { readonly app: Pick<HostApp, 'packaged' | 'version' | 'commit'> };
  readonly knowledge: KnowledgeService;
  readonly panelBuilding: PanelBuilding;
  readonly paths: AppPaths;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly passSteps: Pick<PassSteps, 'run'>;
  readonly tasks: TaskService;
  readonly closedCopies: ClosedCopies;
  readonly inbox: InboxStore;
  readonly outsideReads: Pick<OutsideWordsStore, 'noteTold'>;
  readonly attachments: Attachments;
  readonly cards: CardService;
  readonly cardActions: Pick<CardActions, 'act'>;
  readonly captainWords: Pick<Listeners<[said: CaptainWords]>, 'tell'>;
  /**
   * One store serves several parts, so its type is the sum of what the starts, the facts, the
   * overrides, the task queries and the next move ask of it. A part that needs one more method
   * declares it in its own host type, and the intersection carries it here.
   */
  readonly cardStore: StartsGround['cardStore'] &
    CrewFactsHost['cards'] &
    OverridesHost['cardStore'] &
    QueriedTasks['cardStore'] &
    NextMoveHost['cardStore'];
  readonly repos: StartsGround['repos'] &
    CrewFactsHost['repos'] &
    QueriedTasks['repos'] &
    CostLimitsHost['repos'];
  readonly keptSessions: KeptSessions;
  readonly toolRepetitions: ToolRepetitions;
  readonly taskTimeline: QueriedTasks['taskTimeline'];
  readonly recordReader: QueriedTasks['recordReader'];
  readonly crewmateCards: CrewmateCards;
  readonly putOffs: PutOffs;
  /**
   * Undefined where there are no browsers for tasks; the ending then has none to close.
   */
  readonly taskBrowsers: BrowsersOfCrew | undefined;
  readonly settings: SettingsStore;
  readonly runbooks: Pick<Runbooks, 'crew' | 'wakes'>;
  readonly decisions: Pick<DecisionStore, 'chosenModel' | 'lastSupervised' | 'recordSupervision'>;
  readonly usage: Pick<UsageStore, 'record'>;
  readonly costs: CostStore;
  readonly workspace: WorkspaceService;
  readonly jobs: JobManager;
  readonly agentPrograms: AgentPrograms;
  readonly leftBehind: ComputersArea['leftBehind'];
  readonly keepJobs: ComputersArea['keepJobs'];
  readonly taskCommands: AxiArea['taskCommands'];
  /**
   * A function rather than a value, because it is asked anew whenever instructions are built here:
   * a connection made in the meantime shows in the next conversation's instructions.
   */
  readonly integrations: { readonly hasConnections: () => boolean };
  readonly gitDoors: GitDoors;
  /**
   * Keyed by the two backends that the stands' backendOf can answer, 'pi' and 'claude'. A third
   * backend would need its factory here.
   */
  readonly sessions: { readonly pi: SessionFactory; readonly claude: SessionFactory };
  readonly baseRuntime: () => Promise<ModelRuntime>;
  readonly accounts: AccountVault;
  readonly taskRouter: TaskRouter;
  readonly taskAccounts: TaskAccounts;
  readonly reasoningChoice: ReasoningChoice;
  readonly speedChoice: CrewStandsOptions['speed'];
  readonly routeOrder: QueueOfOne;
  readonly broadcastEvent: (event: ZwEvent) => void;
  readonly workPlaces: StartsGround['workPlaces'] & Pick<WorkPlaces, 'isOutOfReach' | 'placeOf'>;
  readonly placedSessions: Pick<PlacedSessions, 'attach' | 'open'>;
  readonly homeCommits: Pick<HomeCommits, 'send'>;
}

/** What the crew needs of those who are built over it. */
export interface CrewAwaits {
  /**
   * Like the other members here, this is fetched through later() at the moment of use. That lets
   * the crew be made first and these be built with the crew in hand.
   */
  readonly steerwrightForCrew: SteerwrightForCrew;
  readonly settlingForCrew: SettlingForCrew;
  readonly holdEvents: HoldEvents;
  readonly settlingTools: CrewToolPart;
  readonly outsideTools: CrewToolPart;
  readonly programStarts: { readonly toolsFor: CrewToolPart };
  /** The notes that the runs of an automation leave one another. */
  readonly runNotes: { readonly section: CrewBriefPart; readonly toolsFor: CrewToolPart };
}

/** The home's crew: every crewmate's conversation, its turns, and what reaches it. */
export function createCrew(ground: CrewGround, later: () => CrewAwaits) {
  const { paths, ticker, tasks, inbox, cards, settings, usage, workspace, jobs, accounts } = ground;
  const { broadcastEvent: broadcast } = ground;
  const { now } = ticker;
  // Runtimes by task id. This very map goes to the sessions, the cost limits, the updates, the
  // watchdog, the repetition watch and the supervisor, so it has to be changed in place: a new map
  // put in its stead would leave them looking at the old one.
  const live = new Map<string, TaskRuntime>();
  const crewmateStarts = new Listeners<[taskId: string]>();
  // The tell of this and of crewTurnEnds is handed to the turns as a bare function, so it has to
  // work without the object it was taken from.
  const crewTurnBegins = new Listeners<[taskId: string]>();
  const crewTurnEnds = new Listeners<[taskId: string]>();
  /** What the commands of crewmates find around them, by task. */
  const crewShells = new Map<string, TaskShell>();
  // Puts a wake into the steerwright's own inbox, filed under the task. It differs from tell
  // below, which stores nothing itself and broadcasts a note to whoever listens at that moment.
  const notify = (wake: TypedWake, taskId: string) =>
    inbox.enqueueNews(STEERWRIGHT_RECIPIENT, wake, 'agent', taskId);
  const tell = (text: string, taskId?: string) =>
    broadcast({ type: 'steerwright_note', text, ...(taskId !== undefined && { taskId }) });

  const serves = (accountId: string) => accounts.servesSync(accountId);

  const isCutOff = (accountId: string) => accounts.cutOff(accountId) !== undefined;
  const backgroundWork = backgroundWorkOf(jobs, (taskId) => live.get(taskId));
  // What the postures, the report intake and the idle ladder all judge a task by. They spread the
  // same object, so they can't disagree on whether an account is held or a proof is unread. It
  // names facts, stands and settling before those constants are set, which works because they are
  // looked up when a member is called; calling servesTurn at this point would throw.
  const witnessed = {
    ...{ tasks, cards, now, backgroundWork },
    runtimeOf: (taskId: string) => live.get(taskId),
    // True when the task has an account, that account is cut off, and the task isn't served
    // elsewhere. A task without an account is not held, and a cut-off here doesn't hold back work
    // that is served elsewhere.
    isAccountHeld: (task: TaskRecord): boolean =>
      task.accountId !== null && isCutOff(task.accountId) && !stands.isServedElsewhere(task),
    owners: {
      putOff: (task: TaskRecord) => ground.putOffs.standingFor(task.id),
      servesTurn: (task: TaskRecord): boolean => facts.servesTurn(task.id, now()),
      unreadProof: (task: TaskRecord) => unreadProof(tasks, task),
      onItsWayIn: (task: TaskRecord) => settling().onItsWayIn(task),
      reviewsOf: (task: TaskRecord) => reviewsOf(tasks, task, now()),
      isOutOfReach: (task: TaskRecord) => ground.workPlaces.isOutOfReach(task),
    },
  };
  const postures = new WorkPostures({ ...witnessed, inbox, accounts });
  // Facts and postures ask each other: postures reach facts through servesTurn, and facts reach
  // postures through isWorking. Neither may put its question to the other from its constructor.
  const facts: CrewFacts = new CrewFacts({
    tasks,
    inbox,
    accounts,
    broadcast,
    cards: ground.cardStore,
    repos: ground.repos,
    isWorking: (task) => postures.isWorking(task),
  });
  const costLimits: CostLimits = new CostLimits({
    tasks,
    inbox,
    costs: ground.costs,
    repos: ground.repos,
    // Read from the settings at each question, so a changed limit counts without building the crew
    // again.
    asksByDefault: () => settings.get(COST_LIMIT),
    hostCards: cards.hostCards,
    runtimes: live,
    serveLane: (taskId) => turns.serveLane(taskId),
  });
  const updates: CrewUpdates = new CrewUpdates({
    ...{ tasks, inbox, runtimes: live, turnBegins: crewTurnBegins, turnEnds: crewTurnEnds },
    serveLane: (taskId) => turns.serveLane(taskId),
    // Waits for each row before it hands over the next, so that a crewmate gets them in the order
    // in which the inbox lists them.
    handOverWaiting: async (taskId) => {
      for (const row of inbox.pending(taskId)) await turns.handOver(row, () => {});
    },
    // Asks the cost limits directly and not through holds below, because holds puts the updates'
    // own hold first: the updates would then take their own hold for somebody else's.
    isHeldOtherwise: (task) =>
      task.gate !== null ||
      costLimits.laneHold(task.id) !== undefined ||
      witnessed.isAccountHeld(task) ||
      ground.workPlaces.isOutOfReach(task),
  });
  // The hold of an update takes no task id, since it applies to the whole crew, and it goes before
  // a cost hold on the single task. With both in force a caller learns of the update, and of the
  // cost limit once the update's hold is gone.
  const holds: CrewHolds = {
    laneHold: (taskId) => updates.laneHold() ?? costLimits.laneHold(taskId),
  };
  // A function, and so is settling: what they return is built after the crew, so reading it here
  // once would ask for it too early. Some parts get the function itself, others call it inside
  // their own callbacks.
  const steerwright = () => later().steerwrightForCrew;
  const settling = () => later().settlingForCrew;
  const reportedFiles = new ReportedFiles({ paths, tasks });
  const reports = new CrewReportIntake({
    reportedFiles,
    ...witnessed,
    answerSteps: (taskId) => steerwright().answerSteps(taskId),
    inbox,
    decisions: ground.decisions,
    broadcast,
    taskCopies: ground.taskCopies,
    proofs: new CrewProofs({ tasks, cards, inbox, paths, now, taskCopies: ground.taskCopies }),
  });
  const panelWork = new PanelWork({
    building: ground.panelBuilding,
    tasks,
    starts: crewmateStarts,
    turnEnds: crewTurnEnds,
  });
  // What a crewmate's tools can do, one part for each area. Conversations held here and on other
  // computers are both answered out of this list, so a new part reaches both unless
  // withoutHomeTools takes it away. Runtimes are looked up when a tool is called: a card that is
  // shown during a turn is noted on that turn, and without a turn nothing is noted.
  const toolParts: CrewToolPart[] = [
    (task) => panelWork.toolsFor(task),
    (task) => leftRunning.toolsFor(task),
    (task) => reports.toolsFor(task),
    ({ id }) =>
      ground.crewmateCards.toolsOf(
        id,
        () => live.get(id)?.label ?? '',
        (cardId) => live.get(id)?.turn?.cards.add(cardId),
      ),
    ({ id }) => followupTools(id, { tasks, runtimeOf: (taskId) => live.get(taskId) }),
    () => taskReads(ground),
    (task) => browserTools(task, ground),
    (task) => knowledgeTools(task, ground.knowledge),
    (...of) => later().programStarts.toolsFor(...of),
    (...of) => later().settlingTools(...of),
    (...of) => later().outsideTools(...of),
    (...of) => later().runNotes.toolsFor(...of),
  ];
  /** A crewmate's git, and what its project's packages run as they are installed, go through the door. */
  const gitShellOf = (task: TaskRecord) => {
    // Undefined for a task without a project and also for one whose project is no longer found.
    // The shell is then made with a null origin and without folder or default branch.
    const repo = task.repoId === null ? undefined : ground.repos.get(task.repoId);
    // A task in place gets no folder entry, as it works in the project's folder itself. The
    // default branch is a function, so git is asked for it when it is needed and not at each
    // shell.
    return ground.gitDoors.shellOf(task.id, {
      origin: repo?.origin ?? null,
      // Looks the project up again instead of using the one found above, so a fork recorded after
      // the shell was made is still found.
      fork: () => (repo ? ground.repos.get(repo.id)?.contribution?.fork?.origin : undefined),
      ...(repo && !isInPlace(task) && { folder: repo.path }),
      ...(repo && { defaultBranch: async () => (await defaultBranchOf(repo.path)).name }),
    });
  };
  // The list itself is passed into each conversation's spec, and crewShells pushes onto it. A part
  // added later therefore counts from the next conversation that is opened, while running ones
  // keep the shell they have.
  const shellParts: CrewShellPart[] = [
    async (_, cwd) => ({ env: withCommitName({}, await resolveCommitName(cwd)), path: [] }),
    ({ id }) => ground.taskCommands.shellOf(id),
    gitShellOf,
  ];

  /** Another computer's shells have no way into this app. */
  const reaches = ({ id, deviceId }: TaskRecord, family: string) =>
    deviceId === null && ground.taskCommands.reach(id, family);

  const stands: CrewStands = new CrewStands({
    bind: (accountId, providerId) => sessionBinding(ground, accountId, providerId),
    // One account with a default login is enough for 'claude', whatever the provider's other
    // accounts are bound by. A provider with no accounts at all falls to 'pi'.
    backendOf: (providerId) =>
      accounts.list(providerId).some(({ id }) => accounts.binding(id)?.via === 'default-login')
        ? 'claude'
        : 'pi',
    router: ground.taskRouter,
    accounts: ground.taskAccounts,
    reasoning: ground.reasoningChoice,
    speed: ground.speedChoice,
    // Models of disabled accounts are left out, and repeats are kept: two enabled accounts that
    // offer the same three models give six entries. Whoever needs distinct models has to sort that
    // out.
    listedModels: () => accounts.list().flatMap(({ id, enabled }) => (enabled ? accounts.modelsOf(id) : [])),
    serves,
    accountsOf: (providerId) => accounts.list(providerId).map(({ id }) => id),
    inOrder: (work) => ground.routeOrder.run(work),
    // Keeps the new choice on the task's record, as provider and id joined by a slash: provider
    // "p" with model "m" is saved as "p/m". The account is saved in the same call, so the two
    // don't come apart.
    moved: (taskId, { provider, id }, accountId) =>
      tasks.turns.goOnWith(taskId, { model: `${provider}/${id}`, accountId }),
  });
  const leftRunning = new LeftRunning({
    ...{ tasks, notify },
    leftBehind: ground.leftBehind,
    keepJobs: ground.keepJobs,
  });
  const ending: CrewEnding = new CrewEnding({
    tasks,
    jobs,
    cards,
    broadcast,
    leftRunning,
    closedCopies: ground.closedCopies,
    commands: {
      // Takes back both ways in that the shell parts opened, the task's commands and its git door.
      // A new shell part that opens a way in for a task needs its counterpart here, or that way
      // outlives the task's work.
      withdraw: (taskId) => {
        ground.taskCommands.withdraw(taskId);
        ground.gitDoors.withdraw(taskId);
      },
    },
    settling,
    sessions: { letGo: (taskId) => sessions.letGo(taskId) },
    begun: (taskId) => turns.begun(taskId),
    panelsLeft: async (taskId) => panelWork.ended(taskId),
    // Forgets the shell before it waits for the browsers to close, so crewShellOf already answers
    // undefined while the closing goes on.
    browserLeft: async (taskId) => {
      crewShells.delete(taskId);
      await ground.taskBrowsers?.closeTask(taskId);
    },
    sweepGates: () => starting.sweepGates(now()),
    steps: ground.passSteps,
  });
  // Opens, renews and lets go of conversations, here through specFor and elsewhere through
  // placedSessions. The ending and the turns are tied to it in a circle: it holds the ending
  // directly, while the ending and this object's own calls to turns go through callbacks.
  const sessions: CrewSessions = new CrewSessions({
    runtimes: live,
    factories: ground.sessions,
    stands,
    serves,
    tasks,
    inbox,
    ending,
    tell,
    specFor: async (task, stand) => {
      recordServedWakes(task, { tasks, runbooks: ground.runbooks });
      const spec = await crewmateSessionSpec(task, stand, {
        ...{ paths, settings, tasks, runbooks: ground.runbooks },
        ...{ commands: jobs, shellParts },
        // Wraps the task's tools so that what is heard from their answers is noted under that
        // task's id as told to it.
        toolsFor: (of) =>
          hearAnswers(crewmateToolsFor(of, toolParts), (text) => ground.outsideReads.noteTold(of.id, text)),
        build: sourceLines(ground.host.app),
        // Names only the families of commands that this task's shell reaches, so the instructions
        // don't promise a command that would be refused. Integrations need a connection as well as
        // the reach.
        instructionsFor: (of, tools) =>
          buildCrewmateSystemPrompt(stand.backend, tools, of, {
            browser: reaches(of, 'browser'),
            secrets: reaches(of, 'secrets'),
            load: reaches(of, 'load'),
            integrations: ground.integrations.hasConnections() && reaches(of, 'integrations'),
          }),
        folderMissing: (of) => inPlaceWork.folderMissing(of.repoId ?? '', 'start', of),
      });
      // Kept for crewShellOf. It is set for conversations held here; those opened elsewhere don't
      // pass through this function.
      if (spec.shell) crewShells.set(task.id, spec.shell);
      return spec;
    },
    elsewhere: {
      attach: (task) => ground.placedSessions.attach(task),
      open: async (task, stand, isAnew) => {
        recordServedWakes(task, { tasks, runbooks: ground.runbooks });
        // The same reduced callbacks make the tools that the crewmate is told of and the spec that
        // answers them. Were the two made apart, it could be offered a tool that nobody there
        // answers.
        const served = withoutHomeTools(crewmateCallbacksFor(task, toolParts));
        const said = saidToCrewmate(task, stand, bindTools(CREWMATE_TOOLS, served), {
          ...{ paths, settings, tasks, runbooks: ground.runbooks },
          build: sourceLines(ground.host.app, { isElsewhere: true }),
          // Leaves out the command families that the local instructions name, in keeping with
          // reaches, which is false for a task with a device id.
          instructionsFor: (of, tools) => buildCrewmateSystemPrompt(stand.backend, tools, of),
        });
        // A start commit is looked up just for a task that has no saved conversation yet. One with
        // a session file goes on without a base.
        const head = task.sessionFile === null ? await startHead(task) : undefined;
        // The commit has to be sent before the spec is made, because the spec carries what the
        // sending returns. No start commit, or no device to send it to, means no base.
        const base =
          head === undefined || task.deviceId === null
            ? undefined
            : await ground.homeCommits.send(task.deviceId, task.id, task.repoDir, head);
        const spec = placedSpecOf(task, said, served, { repos: ground.repos, base, isAnew });
        return ground.placedSessions.open(task, spec);
      },
    },
    started: ({ taskId, label }) => {
      const title = tasks.get(taskId)?.title ?? '';
      broadcast({ type: 'task_started', taskId, title, machineId: LOCAL_MACHINE_ID, crewmate: label });
      // Told after the broadcast, so listeners act on a start that has been announced already.
      crewmateStarts.tell(taskId);
    },
    hear: (runtime, event) => {
      // The repetition watch sees tool observations and no other event, and sees them before the
      // turns do. The turns get every event, observations included.
      if (event.type === 'tool_observation') repetition.observe(runtime.taskId, [event]);
      turns.hear(runtime, event);
    },
    begun: (taskId) => turns.begun(taskId),
    serveLane: (taskId) => turns.serveLane(taskId),
  });
  const isServedElsewhere = (task: TaskRecord) => stands.isServedElsewhere(task);
  const signIns = new CrewSignIns({ accounts, hostCards: cards.hostCards, isServedElsewhere });
  const ends = new CrewTurnEnds({
    signIns,
    inbox,
    tasks,
    reports,
    notify,
    // The account is told of the failure first, even for a task served elsewhere, and the answer
    // is when work can go on. If the account's hold resets at 900 and the failure says 600, the
    // answer is 900; without an account it is 600; for a task served elsewhere it is undefined,
    // whatever either says.
    noteFailure: (task, accountId, failure) => {
      const held = accountId === undefined ? undefined : noteFailedTurn(accounts, accountId, failure);
      return isServedElsewhere(task) ? undefined : (held?.resetsAt ?? failure.cutOff?.resetsAt);
    },
    isCutOff,
    // The lane is served after the renewal is through, so that what waits goes into the new
    // conversation and not into the one being left.
    renew: async ({ taskId }) => {
      await sessions.renew(taskId);
      await turns.serveLane(taskId);
    },
    closeOutCards: (taskId) => cards.closeOut({ actor: 'crewmate', taskId }),
    isClosing: () => sessions.isClosing,
  });
  const turns: CrewTurns = new CrewTurns({
    inbox,
    tasks,
    runtimeOf: (taskId) => live.get(taskId),
    sessions,
    holds,
    ends,
    broadcast,
    now,
    reaches: (task) => ground.workPlaces.reaches(task),
    gathered: (taskId, since) => reports.gathered(taskId, since),
    restoreCopy: async (task) => {
      // Applies to a task of a project whose work belongs in a copy while the project's folder is
      // gone. It stops before the restore and throws the words made for a missing folder, which
      // say more than a failed restore would. Tasks without a project, or whose place is no copy,
      // go straight on.
      if (task.repoId !== null && copyPlaceOf(task).at === 'copy' && !existsSync(task.repoDir)) {
        throw new Error(await inPlaceWork.folderMissing(task.repoId, 'start', task));
      }
      return ground.taskCopies.restore(task);
    },
    // Installs with the task's git shell, so that git run by a package's install goes through the
    // same door as the crewmate's own.
    installDependencies: async (cwd, task) => workspace.installDependencies(cwd, await gitShellOf(task)),
    openingNote: (taskId) => reports.openingNote(taskId),
    turnBegan: crewTurnBegins.tell,
    turnEnded: crewTurnEnds.tell,
    recordSteers: (taskId, rows) => steer.recordServed(taskId, rows),
    picturesOf: (rows) => picturesOf(rows, ground.attachments),
    // The cost limits are told after the usage is recorded. The placed event is undefined for a
    // conversation held here, and the model is left out of the entry when the session can't name
    // one.
    recordUsage: ({ taskId, accountId, session }, used) => {
      const model = session.modelRef();
      const placedEvent = session.elsewhere?.heard().event;
      usage.record({ taskId, accountId, at: now(), usage: used, placedEvent, ...(model && { model }) });
      costLimits.recorded(taskId);
    },
    modelMoved: ({ taskId }, { model, fallback }) => {
      const task = tasks.get(taskId);
      // A change of model without a fallback is no news for the steerwright, and neither is one
      // for a task that is no longer found.
      if (!task || !fallback) return;
      const { from: asked, category } = fallback;
      // True when the task asked for a certain model by id, which lets the wake tell a broken
      // choice from an ordinary move.
      const named = task.shape?.override_model_id !== undefined;
      notify(modelMovedWake(keyedTask(task), { asked, answers: model, category, named }), taskId);
    },
  });
  const begun = (taskId: string) => turns.begun(taskId);
  const lease = new CrewTurnLease({ tasks, sessions, begun, turnEnds: crewTurnEnds });
  const wake = (taskId: string) => sessions.wake(taskId);
  // Made after the turns because it takes them as they are; the turns reach back to it through
  // recordSteers, at the time of a turn.
  const steer: CrewSteer = new CrewSteer({
    inbox,
    tasks,
    holds,
    turns,
    wake,
    settling,
    keepPictures: (images) => ground.attachments.keepImages(images),
    captainWrote: ground.captainWords.tell,
  });
  const watch = new CrewWatch({ inbox, tasks, turns, notify, tell });
  const watchdog = new CrewWatchdog({
    ...{ live, tasks, backgroundWork, turns, notify },
    isOutOfReach: (task) => ground.workPlaces.isOutOfReach(task),
  });
  const callJournal = new CallJournal(dataPath(paths.userData, 'completed-calls'));
  // Gets the journal's scan as a bare function, so scan has to work without its object. The
  // observations come in through the sessions' hear above.
  const repetition = new CrewRepetition({
    ...{ live, tasks, notify, now, keptSessions: ground.keptSessions, streaks: ground.toolRepetitions },
    scan: callJournal.scan,
    costOf: (taskId) => costLimits.costOf(taskId),
  });
  const { decisions } = ground;
  const ladder = new IdleLadder({
    ...witnessed,
    ...{ inbox, decisions, steer, sessions, holds, settling },
  });
  // Takes serveability from the facts right here and not in a callback, so the facts have to be
  // built before this.
  const cutOffs = new CutOffWatch({
    ...{ accounts, tasks, inbox, decisions, now },
    serveability: facts.serveability,
    isServedElsewhere,
  });
  // Needs the sessions, so it comes late, yet the ending, the sessions and the turns above already
  // use inPlaceWork, starting and startHead inside their callbacks. Until this line has run, such
  // a callback would throw.
  const { starts, intake, inPlaceWork, starting, startHead } = createStarts(ground, {
    briefParts: [(taskId) => later().runNotes.section(taskId)],
    conversations: sessions,
    tellSteerwright: notify,
    tellCaptain: tell,
  });
  const gates = new CrewGates({
    ...{ tasks, cards, inbox, now, putOffs: ground.putOffs },
    steer: (taskId, steered) => {
      // The words are kept first and handed over second, so they stay in the inbox for a paused
      // crewmate. The handing over isn't awaited: the gate goes on without it.
      const handOver = steer.keep(taskId, steered, SUPERVISOR_STEER);
      // A crewmate that was stopped reads it with the next words.
      if (!inbox.isPaused(taskId)) void handOver(true);
    },
  });
  const holdRules = new HoldRules({ tasks, events: () => later().holdEvents, now });
  const heldStarts = new HeldStarts({ tasks, inbox, cards, starts, steerwright, tellCaptain: tell, now });
  // One set of answers for the board and for the views that the operations compose below, so both
  // describe a task alike.
  const crewOnBoard: CrewOnBoard = {
    workPosture: (task) => postures.workPosture(task),
    waitFacts: (task) => postures.waitFacts(task),
    deliverable: deliverableOf,
    place: (task) => ground.workPlaces.placeOf(task),
    cost: ({ id }) => costLimits.costOf(id),
    queueWait: (task) => queueWaitLine(task, tasks.graph),
    isStopped: ({ id }) => inbox.isPaused(id),
    // A task that hasn't started has no tier, even if a model was already chosen for it. After the
    // start it is the tier that was served.
    tier: ({ id, startedAt }) => (startedAt === null ? undefined : decisions.chosenModel(id)?.served),
  };
  const operations = new HostOperations({
    ...{ tasks, cards, starts, heldStarts, sessions, steer, ending, settling },
    pressCard: async (...choice) => (await ground.cardActions.act(...choice)).refusal,
    // Groups the whole snapshot of cards by task at each call, so the view shows the cards as they
    // are now, at the price of going through all of them for one task.
    viewOf: (task) =>
      composeView(task, {
        tasks,
        cards: Map.groupBy(cards.snapshot(), ({ taskId }) => taskId),
        crew: crewOnBoard,
      }),
    tellCaptain: tell,
  });
  const nextMove = new NextMove({
    ...{ tasks, cards, inbox, decisions, cardStore: ground.cardStore, putOffs: ground.putOffs },
    // Has to split by status just as startNow below does: an active task is continued and so has
    // no reason against a start, while for the others the starts decide.
    startRefusal: (task) => (task.status === 'active' ? undefined : starts.refusal(task)),
    startNow: async ({ id, status }) => {
      await (status === 'active' ? operations.runTaskOp(id, 'continue-task') : starts.startQueuedNow(id));
    },
  });
  const supervisor = new CrewSupervisor(
    {
      ...{ live, sessions, steer, turns, watch, watchdog, ladder, reports, ending, lease, facts, postures },
      reportedFiles,
      ...{ starts, intake, starting, heldStarts, operations },
      overrides: new CaptainOverrides({ tasks, cards, cardStore: ground.cardStore, inbox, steer, now }),
      ...{ gates, holdRules },
      ...{ costLimits, updates, holds },
      nextMove,
      inPlaceWork,
    },
    {
      tasks,
      inbox,
      accounts,
      serves,
      cutOffs,
      signIns,
      isServedElsewhere,
      closedCopies: ground.closedCopies,
    },
  );
  // Comes after the supervisor because it takes the overrides out of its members.
  restOnDirections(supervisor.members.overrides, ground.knowledge);
  // Given to the tab and also returned, so that live text put in by others shows up in the tab.
  // Both have to hold this same object.
  const crewLiveText = new CrewLiveText();
  const crewmateTab = new CrewmateTab({
    tasks,
    inbox,
    transcripts: new CrewTranscripts(ground.keptSessions),
    liveText: crewLiveText,
  });
  const crewCardReaders = new CrewCardReaders({
    ...{ steer, tasks, notify, now },
    attachments: ground.attachments,
  });
  return {
    supervisor,
    /** Told of each crewmate that has started on a task. */
    crewmateStarts,
    /** Told of each turn of a crewmate's as it begins. */
    crewTurnBegins,
    /** Told of each turn of a crewmate's once its end is on the record. */
    crewTurnEnds,
    /** Gives the shells of crewmates something more, from their next conversation on. */
    crewShells: (part: CrewShellPart): void => void shellParts.push(part),
    /** What the app answers a task's crewmate, wherever its conversation is held. */
    crewCallbacks: (task: TaskRecord) => crewmateCallbacksFor(task, toolParts),
    /** What other computers that hold crewmates' conversations reach of the crew. */
    crewForPlaced: {
      // Takes away the same tools as the opening of a placed conversation does, so that what
      // another computer calls matches what its crewmate was offered.
      callbacks: (task: TaskRecord) => withoutHomeTools(crewmateCallbacksFor(task, toolParts)),
      takeUp: (taskId: string) => turns.takeUp(taskId),
      stop: async (taskId: string) => {
        // Puts the stop down to the captain, given by way of the devices and with no decision
        // behind it.
        const source = { actor: 'captain', via: 'devices', decision: null } as const;
        // Interrupts where there is a runtime and waits for that before letting go. The letting go
        // happens either way, so a task with no runtime is still released.
        if (live.has(taskId)) await sessions.interruptCrewmate(taskId, 'interrupt', source);
        await sessions.letGo(taskId);
      },
      // Brings a task from another computer to this one. The git steps come first and the record
      // changes after them, so if making the copy or restoring the files fails, the task still
      // counts as being on the other computer.
      goOnHere: async (task: TaskRecord) => {
        const { id, repoDir, branch } = task;
        const copy = await workspace.createTaskWorktree(id, { repoDir, branch });
        // Null when nothing was kept, and the new copy then stays as the branch has it. Otherwise
        // the kept files are written to the working tree alone; the index isn't touched, so what
        // was uncommitted there is uncommitted here too.
        const kept = await workspace.keptHead(repoDir, id);
        // What wasn't committed there is in the kept commit alone.
        if (kept !== null) await git(copy.cwd, ['restore', `--source=${kept}`, '--worktree', '--', '.']);
        // Device and workspace change together: one without the other would have the task count as
        // here while pointing at a folder elsewhere, or the reverse. A null device stands for this
        // computer.
        tasks.atomic(() => {
          tasks.placement.setDevice(id, null);
          tasks.placement.setWorkspace(id, copy);
        });
        // Its conversation stayed there.
        await sessions.renew(id);
      },
      // Looks again at what had to wait while the other computer was out of reach: first the
      // gates, then the inbox, which isn't waited for.
      reached: () => {
        starting.sweepGates(now());
        void watch.sweepInbox();
      },
      jobEnded: (taskId: string, exit: PlacedJobExit) => {
        const { jobId: id, command, exitCode, interrupted } = exit;
        const lost = { id, ownerId: taskId, command, stoppedByQuit: interrupted === 'quit' };
        // Exit code 0 without an interruption gives the wake of an ended job, and so does 1. A
        // null code or any interruption gives that of a lost job, even when a code came along:
        // code 1 with 'quit' is lost, and marked as stopped by the quit. The test is for null
        // because 0 is a real exit code.
        const ended =
          exitCode === null || interrupted
            ? jobLostWake(lost, 'crewmate')
            : jobExitWake({ ...exit, ownerId: taskId, exitCode }, 'crewmate');
        watch.deliverJobResult(taskId, ended);
      },
    },
    /** Does something with a crewmate's saved conversation while that is closed; false while anything works for its task. */
    whileCrewmateAside: async (taskId: string, work: () => Promise<void>): Promise<boolean> =>
      backgroundWork(taskId).length === 0 && turns.whileAside(taskId, work),
    crewEnding: ending,
    panelWork,
    leftRunning,
    repetition,
    callJournal,
    crewCardReaders,
    crewOnBoard,
    crewLiveText,
    crewmateTab,
    browserNews: new BrowserNews({ tasks, steer, cards, captainWrote: ground.captainWords.tell }),
    // Undefined before the task's first conversation here has its spec, and again once the ending
    // has cleared up after the task.
    crewShellOf: (taskId: string): TaskShell | undefined => crewShells.get(taskId),
  };
}

/** The record of tasks as one crewmate reads it. */
function taskReads(over: QueriedTasks): ReturnType<CrewToolPart> {
  // Made anew each time the tools are put together, so one crewmate's place in a long field isn't
  // mixed up with another's. The pages last as long as the callback that holds them.
  const pages = new FieldPages();
  return { onQueryTasks: (query) => queryTasks(over, query, pages) };
}
