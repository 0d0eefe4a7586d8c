/*
 * Builds the settling services around one shared host object and returns the parts that others
 * use. The services get that same object in their constructors and reach one another through its
 * getters, which lets them depend on each other in a circle. The getters read constants that are
 * assigned further down, so a service may keep the host while it is constructed, but must not yet
 * ask it for one that is built later. What is built over settling comes through `later`, which is
 * called on use.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { CardService } from '../cards/cardService.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { type AppPaths, crewmateCardPicturesDir } from '../common/paths.ts';
import type { CrewToolPart } from '../crew/crewCore.ts';
import type { CrewSupervisor } from '../crew/crewSupervisor.ts';
import type { HomeForges } from '../forge/homeForges.ts';
import type { NamingRule } from '../git/naming.ts';
import type { HostCapabilities } from '../host.ts';
import { repoLocation } from '../projects/repoLocation.ts';
import type { RepoRegistry } from '../projects/repoRegistry.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import type { TaskCopies } from '../tasks/taskCopies.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { WorkspaceService } from '../workspace/workspace.ts';
import { createMergeCards } from './cards/createMergeCards.ts';
import { ChangeChecks } from './checks/changeChecks.ts';
import { checkTools } from './checks/checkTools.ts';
import { type AnswerPlace, ClosingNotes } from './closing/closingNotes.ts';
import { DoneClose } from './closing/doneClose.ts';
import { SettleLocks } from './closing/settleLocks.ts';
import { SettleService } from './closing/settleService.ts';
import { TaskClosing } from './closing/taskClosing.ts';
import { TaskDrop } from './closing/taskDrop.ts';
import { ChangeContext } from './merging/changeContext.ts';
import { ChangeMerge } from './merging/changeMerge.ts';
import { KeptApproval } from './merging/keptApproval.ts';
import { KeptMerge } from './merging/keptMerge.ts';
import { ChangeReviewing } from './reviews/changeReviewing.ts';
import type { SettleServiceHost } from './settleServiceHost.ts';
import type { ProjectBatches } from './settlingCore.ts';
import { settlingForCrew } from './settlingForCrew.ts';
import { ChangePresentations } from './story/changePresentations.ts';
import { ChangePublication } from './story/changePublication.ts';
import { storyTools } from './story/storyTools.ts';

/**
 * What has to exist before settling is built, in contrast to SettlingAwaits, which is asked for
 * afterwards.
 */
export interface SettlingGround {
  readonly host: Pick<HostCapabilities, 'mediaProbe'>;
  readonly paths: AppPaths;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly tasks: TaskService;
  readonly cards: CardService;
  readonly inbox: InboxStore;
  readonly workspace: WorkspaceService;
  readonly taskCopies: TaskCopies;
  readonly repoRegistry: Pick<RepoRegistry, 'declareNoChecks' | 'get'>;
  readonly forges: Pick<HomeForges, 'forgeAt'>;
  readonly supervisor: CrewSupervisor;
  /**
   * Asked on use, so that a rule which changes later is followed without building settling anew;
   * null stands for no rule.
   */
  readonly namingRule: () => NamingRule | null;
  readonly broadcastEvent: (event: ZwEvent) => void;
}

/** What settling needs of those who are built over it. */
export interface SettlingAwaits {
  /**
   * Read through the host's getter at the moment of use, not while the services are constructed.
   */
  readonly batches: ProjectBatches;
  readonly steerwright: { readonly asksEnding: { closingPlace(taskId: string): AnswerPlace } };
}

/** Ends finished work: merges, lands, discards and closes it. */
export function createSettling(ground: SettlingGround, later: () => SettlingAwaits) {
  const { paths, ticker, tasks, cards, inbox, workspace, repoRegistry, forges, supervisor } = ground;
  const { broadcastEvent: broadcast } = ground;
  const settling: SettleServiceHost = {
    // A getter, because a plain property would call later() right here, before those who are built
    // over settling need exist.
    get batches() {
      return later().batches;
    },
    ...{ tasks, cards, inbox, workspace, taskCopies: ground.taskCopies, crew: supervisor.members },
    // A task without a project has a null repoId and gives undefined without a question to the
    // registry.
    repoOf: ({ repoId }) => (repoId === null ? undefined : repoRegistry.get(repoId)),
    // Where the repo has no location, that empty answer is passed on and no forge is looked up.
    // ChangeContext.locate then says that the project lies on no code host with pull requests.
    forgeOf: (repo) => {
      const location = repoLocation(repo);
      return location && forges.forgeAt(location);
    },
    declareNoChecks: (repoId, by) => repoRegistry.declareNoChecks(repoId, by),
    notify: (wake, taskId) => inbox.enqueueNews(STEERWRIGHT_RECIPIENT, wake, 'agent', taskId),
    // Broadcast as an event, where notify puts its news in the steerwright's inbox. The taskId key
    // is left out altogether when there is no task.
    tell: (text, taskId) =>
      broadcast({ type: 'steerwright_note', text, ...(taskId !== undefined && { taskId }) }),
    namingRule: ground.namingRule,
    mediaDir: (taskId) => crewmateCardPicturesDir(paths, taskId),
    now: ticker.now,
    // With ref false a pending pause does not keep the Node process alive, so the app can end in
    // the middle of a wait.
    pause: (ms) => sleep(ms, undefined, { ref: false }),
    // This getter and those like it below defer the read of a constant that is declared after this
    // object. Written as a plain property, `settles` would throw a ReferenceError here, as it has
    // no value yet.
    get settles() {
      return settles;
    },
    get drops() {
      return drops;
    },
    get doneCloses() {
      return doneCloses;
    },
    get exclusion() {
      return exclusion;
    },
    get closings() {
      return closings;
    },
    lease: supervisor.members.lease,
    get approvals() {
      return approvals;
    },
    get kept() {
      return kept;
    },
    get changes() {
      return changes;
    },
    get merges() {
      return merges;
    },
    get reviewing() {
      return reviewing;
    },
    get checks() {
      return checks;
    },
    get stories() {
      return stories;
    },
    get publishing() {
      return publishing;
    },
    // Other services see the notes of the merge cards; the whole set of parts goes to the story
    // tools and to the caller.
    get mergeCards() {
      return mergeCardParts.notes;
    },
  };
  const exclusion = new SettleLocks(settling);
  const closings = new TaskClosing(settling);
  const drops = new TaskDrop(settling);
  const doneCloses = new DoneClose(settling);
  // Takes drops directly and not through the host, so it has to stay below the line that builds
  // them.
  const settles = new SettleService(settling, drops);
  const changes = new ChangeContext(settling);
  const checks = new ChangeChecks(settling);
  const approvals = new KeptApproval(settling);
  const kept = new KeptMerge(settling);
  const merges = new ChangeMerge(settling);
  const stories = new ChangePresentations(settling);
  // Stories are handed over as a value too, so they must be built before this.
  const publishing = new ChangePublication(settling, stories, ground.host.mediaProbe);
  const reviewing = new ChangeReviewing(settling);
  const mergeCardParts = createMergeCards(settling);
  // Both factories get finished parts, the merge cards and the checks, and so come after them.
  const [ofStories, ofChecks] = [storyTools(settling, mergeCardParts), checkTools(settling, checks, paths)];
  /** The tools with which a crewmate brings its change to its merge. */
  const settlingTools: CrewToolPart = (...of) => ({
    ...ofStories(...of),
    ...ofChecks(...of),
  });
  // The arrow puts off later() until a closing place is asked for; calling it here would need the
  // steerwright before it is built.
  const closingNotes = new ClosingNotes(settling, (taskId) =>
    later().steerwright.asksEnding.closingPlace(taskId),
  );
  // The host itself goes out as well, so that callers work with the same services and locks as the
  // parts built here.
  return {
    settling,
    closingNotes,
    settlingForCrew: settlingForCrew(settling, closingNotes),
    settlingTools,
    changeChecks: checks,
    mergeCardParts,
  };
}
