import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { z } from 'zod';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { dataPath } from '../common/dataFolder.ts';
import { type AppPaths, crewmateEvidenceDir } from '../common/paths.ts';
import { settledWithin } from '../common/settledWithin.ts';
import type { CoreEventBus } from '../events.ts';
import type { HostCapabilities } from '../host.ts';
import type { AgentPrograms } from '../processes/agentPrograms.ts';
import type { TaskShell } from '../processes/hostEnv.ts';
import type { Setting } from '../storage/settings/setting.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import { copyPlaceOf } from '../tasks/taskCopies.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { type BrowserReturned, CaptainHands } from './captain/captainHands.ts';
import { CaptainOpens, type PageUnanswered } from './captain/captainOpens.ts';
import { KeptProfile } from './captain/keptProfile.ts';
import { PageFeed } from './captain/pageFeed.ts';
import { serveProject } from './captain/projectFolder.ts';
import { WebSignIns } from './captain/webSignIns.ts';
import { browserOps } from './commands/browserOps.ts';
import { CrewmateCommands } from './commands/crewmateCommands.ts';
import { browserLookup, startConnectionGuard } from './guard/connectionGuard.ts';
import { keptPagesIn } from './keptPages.ts';
import { PrivateSites } from './privateSites.ts';
import { portOwners } from './starts/localPort.ts';
import { PageStarts } from './starts/pageStarts.ts';
import { type GuardOwner, TaskBrowsers } from './taskBrowsers.ts';

export interface BrowsersGround {
  readonly host: Pick<HostCapabilities, 'taskBrowser'>;
  readonly paths: AppPaths;
  readonly settings: Pick<SettingsStore, 'get' | 'set'>;
  readonly tasks: Pick<TaskService, 'get' | 'refreshPresentation'>;
  readonly agentPrograms: AgentPrograms;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly events: Pick<CoreEventBus, 'emit'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
  readonly closing: AsyncDisposableStack;
}

/** What task browsers need of those who are built over them. */
export interface BrowsersAwait {
  /** Brings a crewmate what became of its browser in the captain's hands. */
  readonly browserNews: {
    readonly returned: (taskId: string, returned: BrowserReturned) => void;
    readonly unanswered: (taskId: string, page: PageUnanswered) => void;
    /** The crewmate needs no help any more. */
    readonly withdrawn: (taskId: string) => void;
  };
  /** What the commands of a task's crewmate find around them, once its conversation was open. */
  readonly crewShellOf: (taskId: string) => TaskShell | undefined;
}

/** A quit waits no longer for the sites that nobody is to stay signed in to. */
const SIGN_OUT_MS = 2_000;

const PRIVATE_SITES: Setting<readonly string[]> = {
  key: 'private-sites',
  schema: z.array(z.string()).readonly(),
  fallback: [],
};

/** The browsers of the home's tasks; none where the host can open no pages. */
export function createBrowsers(ground: BrowsersGround, later: () => BrowsersAwait) {
  const { host, settings } = ground;
  const privateSites = new PrivateSites({
    read: () => settings.get(PRIVATE_SITES),
    write: (sites) => settings.set(PRIVATE_SITES, sites),
  });
  const taskBrowsers = host.taskBrowser && homeTaskBrowsers(host.taskBrowser, privateSites, ground, later);
  return { privateSites, taskBrowsers };
}

export type HomeTaskBrowsers = ReturnType<typeof homeTaskBrowsers>;

function homeTaskBrowsers(
  engine: NonNullable<HostCapabilities['taskBrowser']>,
  privateSites: PrivateSites,
  { paths, tasks, agentPrograms, ticker, events, broadcastEvent, closing }: BrowsersGround,
  later: () => BrowsersAwait,
) {
  const folder = dataPath(paths.userData, 'task-pages');
  const { now } = ticker;
  const note = (taskId: string, text: string) => broadcastEvent({ type: 'steerwright_note', text, taskId });
  const startGuard = ({ local, onRefused }: GuardOwner) =>
    startConnectionGuard({ local, onRefused, listed: privateSites.lists, lookup: browserLookup });
  const ownerOfPort = portOwners((pid) => agentPrograms.ownerOf(pid));
  const kept = keptPagesIn(join(folder, 'open-at-quit.json'));
  const browsers = new TaskBrowsers({
    ...{ engine, startGuard, ownerOfPort, kept, note, now },
    session: randomBytes(6).toString('hex'),
    isListed: privateSites.lists,
    isStarting: (taskId) => starts.starting(taskId),
    evidenceFolder: (taskId) => crewmateEvidenceDir(paths, taskId),
    onChange: (taskId) => {
      feed.follow(taskId);
      const fact = browsers.fact(taskId);
      if (fact) events.emit('amx:browser:fact', { taskId, fact });
      tasks.refreshPresentation([taskId]);
    },
  });
  const feed = new PageFeed(browsers);
  const starts: PageStarts = new PageStarts({
    folder: paths.crewmatesDir,
    programs: agentPrograms,
    shellOf: (taskId) => later().crewShellOf(taskId),
    onStarting: (taskId) => browsers.changed(taskId),
  });
  const signIns = new WebSignIns(join(folder, 'sign-ins'), now);
  const profile = new KeptProfile({
    ...{ engine, signIns, visitedFile: join(folder, 'visited.json') },
    startGuard: () => startGuard({ local: (...port) => hands.reaches(...port), onRefused: () => {} }),
  });
  const hands: CaptainHands = new CaptainHands({
    ...{ browsers, signIns, profile, note },
    onReturned: (...returned) => later().browserNews.returned(...returned),
    onStopped: (taskId) => void starts.stopWithBrowser(taskId),
  });
  const opens = new CaptainOpens({
    ...{ browsers, starts, ownerOfPort },
    serve: serveProject,
    keptFolder: (taskId) => kept.of(taskId)?.folder,
    onUnanswered: (...page) => later().browserNews.unanswered(...page),
  });
  const commands = new CrewmateCommands({
    ...{ browsers, starts, ownerOfPort, isListed: privateSites.lists, now },
    folders: {
      work: (taskId) => {
        const task = tasks.get(taskId);
        const place = task && copyPlaceOf(task);
        return place && 'folder' in place ? place.folder : undefined;
      },
      evidence: (taskId) => crewmateEvidenceDir(paths, taskId),
    },
    onOpened: (taskId) => opens.crewmateOpened(taskId),
    withdrawHelp: (taskId) => {
      if (!hands.withdrawHelp(taskId)) return false;
      later().browserNews.withdrawn(taskId);
      return true;
    },
  });
  const ops = browserOps((taskId) => commands.forTask(taskId));
  closing.defer(async () => {
    await browsers.closeAll();
    await settledWithin(hands.close(), SIGN_OUT_MS).catch((error: unknown) =>
      console.error('[browser] A sign-in of no later use was not ended:', error),
    );
    await Promise.all([starts.close(), profile.close(), engine.close()]);
  });
  return {
    ...{ browsers, hands, opens, feed, starts, signIns, profile },
    /** Serves the command in the tasks' shells. */
    ops,
    /** The task closed: nothing of its pages is left running. */
    async closeTask(taskId: string): Promise<void> {
      ops.forget(taskId);
      await Promise.all([browsers.closeTask(taskId), starts.forget(taskId)]);
    },
  };
}
