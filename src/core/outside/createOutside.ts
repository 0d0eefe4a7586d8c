/*
 * Wires together the services through which work reaches the outside world, and decides which of
 * those tools a task gets. The gateway, the web reader and the build rows are built first and
 * handed to the sends, while they present their held asks through those same sends; a late-bound
 * function closes that circle. Integration asks and feedback are wired beside them. The caller
 * gets back the services it needs and outsideTools, which builds a crewmate's delegate from
 * whether the task is a reader and whether its project has a code host.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { givenFields } from '../../shared/common/givenFields.ts';
import { GITHUB_COM } from '../../shared/forge/forgeKinds.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import type { CardService } from '../cards/cardService.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import type { CrewSupervisor } from '../crew/crewSupervisor.ts';
import type { CrewCardReaders } from '../crew/spec/cardReaders.ts';
import type { Forge } from '../forge/forge.ts';
import type { HomeForges } from '../forge/homeForges.ts';
import type { IntegrationsService } from '../integrations/integrationsService.ts';
import { integrationWords } from '../integrations/integrationWords.ts';
import type { StandingDirections } from '../knowledge/standingDirections.ts';
import type { PersonalExtensions } from '../personal/extensions/personalExtensions.ts';
import { sliceOfStore } from '../personal/storeSlices.ts';
import type { SettleServiceHost } from '../settling/settleServiceHost.ts';
import { isUnsafeDataReader } from '../tasks/readerWords.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { CrewmateToolDelegate } from '../tools/crewmateToolDelegate.ts';
import { BuildRows } from './buildRows.ts';
import { FeedbackHost, type FeedbackHostOptions } from './feedback/feedbackHost.ts';
import { GithubGatewayService } from './githubGatewayService.ts';
import { IntegrationAsks } from './integrationAsks.ts';
import { pageNetwork } from './pageNetwork.ts';
import { type ProjectVisibility, ReaderWebService } from './readerWebService.ts';
import { WriteAskSends } from './writeAskSends.ts';

export interface OutsideGround {
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly tasks: TaskService;
  readonly cards: Pick<CardService, 'has' | 'hostCards' | 'showOpenCard'>;
  readonly integrations: IntegrationsService;
  readonly personalExtensions: Pick<PersonalExtensions, 'has' | 'viewOf'>;
  readonly forges: HomeForges;
  readonly host: { readonly app: FeedbackHostOptions['app'] };
  readonly accounts: FeedbackHostOptions['accounts'];
  readonly repoRegistry: { readonly list: FeedbackHostOptions['projects'] };
  readonly forgeSignIns: FeedbackHostOptions['signIns'];
  readonly supervisor: CrewSupervisor;
  readonly crewCardReaders: Pick<CrewCardReaders, 'steer'>;
  readonly settling: SettleServiceHost;
  readonly knowledge: { readonly directions: Pick<StandingDirections, 'standing'> };
  readonly broadcastEvent: (event: ZwEvent) => void;
}

/** Calls that leave for the outside world, and what holds them for the captain. */
export function createOutside(ground: OutsideGround) {
  const { ticker, tasks, cards, forges, forgeSignIns, supervisor, crewCardReaders, settling } = ground;
  const { integrations, personalExtensions } = ground;
  // Like notify and tell below, this function is passed on apart from its owner, so it must not
  // rely on the ticker as its this.
  const { now } = ticker;
  const { notify, tell } = settling;
  // Gives undefined when the task has no repo or the repo has no forge; callers treat both as
  // having no code host.
  const forgeFor = (task: TaskRecord): Forge | undefined => {
    const repo = settling.repoOf(task);
    return repo && settling.forgeOf(repo);
  };
  // Refers to sends, which is declared further down because it needs the gateway, the web reader
  // and the build rows. That works as long as nobody calls this while createOutside still runs: a
  // call before sends is assigned would throw a ReferenceError.
  const presentAsks = (taskId: string) => sends.present(taskId);
  const gateway = new GithubGatewayService({
    ...{ tasks, forges, forgeFor, presentAsks, now, sleep, taskCopies: settling.taskCopies },
    heardDirections: ({ repoId }) => ground.knowledge.directions.standing(repoId ?? undefined),
    // Settling's members are asked for when they are called.
    checks: {
      checkForCrew: (taskId) => settling.checks.checkForCrew(taskId),
      reading: (taskId) => settling.checks.reading(taskId),
      rerunAccepted: (taskId, path) => settling.checks.rerunAccepted(taskId, path),
      watchRun: (taskId, runId) => settling.checks.watchRun(taskId, runId),
    },
    // The supervisor's members are read here at the time of the write, and a request without a
    // validation effect passes an empty one.
    beforeValidationWrite: (taskId, { validationEffect = '' }) =>
      supervisor.members.reports.consumeValidationEffect(taskId, validationEffect),
  });
  const web = new ReaderWebService({
    ...{ tasks, presentAsk: presentAsks, now },
    network: pageNetwork(),
    projectVisibility: (task) => visibilityOf(task, forgeFor(task)),
  });
  // These two are read at once, so the supervisor's members must be ready before createOutside is
  // called.
  const { intake, starts } = supervisor.members;
  const buildRows = new BuildRows({
    ...{ tasks, intake, forgeFor, notify, tell, now },
    present: presentAsks,
    start: (taskId) => starts.startQueuedNow(taskId),
  });
  // The written type matters: presentAsks refers to sends, and the values given here were built
  // with presentAsks, so inferring it could run in a circle.
  const sends: WriteAskSends = new WriteAskSends({
    ...{ tasks, gateway, web, buildRows, notify, tell, integrations: integrations.calls },
    hostCards: cards.hostCards,
    crewmateHears: crewCardReaders.steer,
  });
  const integrationAsks = new IntegrationAsks({
    ...{ tasks, integrations, hostCards: cards.hostCards, notify, tell },
    presentTask: presentAsks,
    isOpenCard: (card) => cards.has(card),
    showOpenCard: (card) => cards.showOpenCard(card),
    isPanel: (key) => personalExtensions.has(key),
    panelTitle: (key) => {
      // Drops everything up to the first colon, so "panel:notes" is looked up as "notes"; a key
      // without a colon is used whole, as indexOf gives -1 and the slice starts at 0. An extension
      // without a view is titled by its id.
      const { extensionId: id } = sliceOfStore(key.slice(key.indexOf(':') + 1));
      return personalExtensions.viewOf(id)?.title ?? id;
    },
  });
  const feedbackHost = new FeedbackHost({
    ...{ app: ground.host.app, tasks, accounts: ground.accounts, signIns: forgeSignIns },
    projects: () => ground.repoRegistry.list(),
    api: () => forges.accountForge().api,
    // Feedback goes to the same sends as the held writes, and does not leave from here.
    keep: (taskId, write) => sends.keepFeedback(taskId, write),
  });
  return {
    integrationAsks,
    feedbackHost,
    codeHostGateway: gateway,
    writeAskSends: sends,
    /** The tools through which a crewmate reaches the outside world. */
    outsideTools: (task: TaskRecord): CrewmateToolDelegate => {
      // Both answers, and the sign-in state below, are read when the delegate is built. A later
      // sign-in adds no tool to a delegate that already exists.
      const isReader = isUnsafeDataReader(task);
      const isHosted = forgeFor(task) !== undefined;
      // Without a code host of its own, work speaks to the captain's account there. A reader never does.
      const reachesHost = isHosted || (!isReader && forgeSignIns.stateOf(GITHUB_COM) !== 'none');
      // A tool that does not apply is left out altogether. A reader with a code host gets them
      // all; a reader without one gets the web and the integrations, but neither GitHub calls nor
      // build rows. Other work gets the GitHub calls alone, and only with a code host or a
      // sign-in.
      return {
        ...(reachesHost && {
          onGithubRead: (request) => gateway.readForCrew(task.id, request),
          onGithubWrite: (request, { alongside }) => gateway.writeForCrew(task.id, request, alongside),
        }),
        ...(isReader && { onWebRead: (request) => web.read(task.id, request) }),
        ...(isReader && {
          onIntegrations: async (name) =>
            integrationWords(integrations.for({ kind: 'task', taskId: task.id }), name),
          // The call is made in the task's name and carries the signal along, so that it can be
          // aborted. The crewmate gets only the text of the result.
          onIntegrationCall: async ({ name, input = {}, ...asked }, { signal }) => {
            const call = { integration: name, input, ...givenFields(asked), signal };
            return (await integrations.for({ kind: 'task', taskId: task.id }).call(call)).text;
          },
        }),
        ...(isReader && isHosted && { onBuildRow: (row, call) => buildRows.keep(task.id, row, call) }),
      };
    },
  };
}

/** A task without a project holds nothing of one. */
async function visibilityOf({ repoId }: TaskRecord, forge: Forge | undefined): Promise<ProjectVisibility> {
  if (repoId === null) return 'public';
  try {
    const destination = await forge?.storyDestination();
    // Without a forge the optional call gives undefined, which counts as unknown, just as a branch
    // does.
    if (destination === undefined || destination.kind === 'branch') return 'unknown';
    const { visibility } = destination;
    // Three outcomes: a missing visibility stays unknown, "public" is public, and any other value,
    // such as "private", is not-public.
    return visibility === undefined ? 'unknown' : visibility === 'public' ? 'public' : 'not-public';
  } catch {
    // A failed lookup is no proof either way, so it is answered as unknown and does not reject.
    return 'unknown';
  }
}
