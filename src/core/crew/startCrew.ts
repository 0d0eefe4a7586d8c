import { LAST_PART_CARD, NEXT_MOVE_CARD } from '../../shared/cards/ids.ts';
import type { AccountChange } from '../accounts/accountReader.ts';
import type { PageStarts } from '../browser/starts/pageStarts.ts';
import type { CardActions } from '../cards/cardActions.ts';
import type { CardService } from '../cards/cardService.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../clock/ticker.ts';
import type { Listeners } from '../common/listeners.ts';
import type { CoreEventBus, CoreEventSink } from '../events.ts';
import { routeJobExit } from '../fanOuts.ts';
import type { JobExit, JobManager } from '../jobs/jobManager.ts';
import type { CallJournal } from '../storage/callJournal.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import type { ClosedCopies } from '../tasks/closedCopies.ts';
import { closedTasks } from '../tasks/closedTasks.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { CrewLiveText } from '../tasks/transcript/crewLiveText.ts';
import { jobExitWake } from '../wakes/jobs.ts';
import type { CrewSupervisor } from './crewSupervisor.ts';
import type { LeftRunning } from './ending/leftRunning.ts';
import type { CrewEnding } from './ending/taskEnding.ts';
import { COST_CARD } from './holds/costCard.ts';
import { STALL_CARD } from './standing/ladderCard.ts';
import type { CrewRepetition } from './standing/repetition.ts';
import { attempt } from './starting/attempt.ts';
import type { PanelWork } from './starting/panelWork.ts';

/** The windows and whoever goes on with work need git and the network first. */
const LOOK_AFTER_MS = 30_000;

export interface StartedCrew {
  readonly supervisor: CrewSupervisor;
  readonly crewEnding: Pick<CrewEnding, 'watch'>;
  readonly panelWork: Pick<PanelWork, 'watch'>;
  readonly leftRunning: Pick<LeftRunning, 'goOn'>;
  readonly closedCopies: Pick<ClosedCopies, 'removeLeftBehind'>;
  readonly repetition: Pick<CrewRepetition, 'closed' | 'look'>;
  readonly callJournal: Pick<CallJournal, 'close'>;
  readonly crewLiveText: Pick<CrewLiveText, 'apply'>;
  readonly cardActions: Pick<CardActions, 'serves'>;
  readonly accounts: { readonly onChange: (listener: (change: AccountChange) => void) => () => void };
  readonly inbox: Pick<InboxStore, 'isPaused' | 'resetInFlight'>;
  readonly tasks: Pick<TaskService, 'graph' | 'listActive' | 'onChange' | 'placement'>;
  readonly cards: Pick<CardService, 'closeOut' | 'snapshot'>;
  readonly events: Pick<CoreEventBus, 'subscribe'>;
  readonly ticker: SessionClock;
  /** The tasks that were told what became of a secret. */
  readonly secretNews: Pick<Listeners<[taskId: string]>, 'subscribe'>;
  readonly taskBrowsers: { readonly starts: Pick<PageStarts, 'turn'> } | undefined;
  readonly crewTurnBegins: Pick<Listeners<[taskId: string]>, 'subscribe'>;
  readonly crewTurnEnds: Pick<Listeners<[taskId: string]>, 'subscribe'>;
  /** Has what a turn on another computer committed and said be here as well. */
  readonly bringTurnHome: (taskId: string) => Promise<void>;
  readonly jobs: Pick<JobManager, 'reportInterrupted'>;
  readonly jobExits: Pick<Listeners<[exit: JobExit]>, 'subscribe'>;
  readonly closing: AsyncDisposableStack;
}

/** Takes up what the last run left, and from then on serves the tasks' lanes. */
export function startCrew(services: StartedCrew): void {
  const { supervisor, crewEnding, accounts, inbox, tasks, cards, ticker, jobs, jobExits, closing } = services;
  const { watch, watchdog, ladder, facts, postures, gates, nextMove, starting, reports, turns, heldStarts } =
    supervisor.members;
  const { costLimits, inPlaceWork, updates } = supervisor.members;
  services.cardActions.serves(COST_CARD, ({ id }) => costLimits.cardOf(id.slice(COST_CARD.length)));
  // What the last run's turns held is due again before anybody looks at a lane.
  // Turns on other computers go on, and their rows with them.
  const elsewhere = tasks.listActive().filter(({ deviceId }) => deviceId !== null);
  inbox.resetInFlight(elsewhere.map(({ id }) => id));
  updates.forgetCutStops();
  heldStarts.resume();
  // What crewmates showed in turns that the last run cut would stay hidden.
  for (const { id: taskId, deviceId } of tasks.listActive()) {
    if (deviceId === null) cards.closeOut({ actor: 'crewmate', taskId });
  }
  // What the last run left starting went back to the queue before anybody had read the cards.
  for (const { taskId } of cards.snapshot()) if (taskId !== undefined) tasks.placement.settleGate(taskId);
  closing.defer(services.secretNews.subscribe((taskId) => void turns.serveLane(taskId)));
  costLimits.checkAll();
  void finishCloses(services);
  const follow: CoreEventSink = (...push) => {
    if (push[0] !== 'amx:event') return;
    services.crewLiveText.apply(push[1]);
    // A project's own limit may let its tasks go on.
    if (push[1].type === 'repo_configured') costLimits.sweep();
  };
  closing.defer(services.events.subscribe(follow));
  const starts = services.taskBrowsers?.starts;
  closing.defer(services.crewTurnBegins.subscribe((taskId) => void starts?.turn(taskId, true)));
  closing.defer(services.crewTurnEnds.subscribe((taskId) => void starts?.turn(taskId, false)));
  const bringHome = (taskId: string) => {
    services.bringTurnHome(taskId).catch((error: unknown) => {
      // It comes with the next turn, or with the task's end.
      console.error(`[crew] The work of ${taskId} stays on its computer for now:`, error);
    });
  };
  closing.defer(services.crewTurnEnds.subscribe(bringHome));
  closing.defer(() => supervisor.disposeAll());
  closing.defer(crewEnding.watch());
  closing.defer(services.panelWork.watch());
  closing.defer(accounts.onChange(({ accountId }) => supervisor.accountChanged(accountId)));
  const deliverJobResult: typeof watch.deliverJobResult = (taskId, wake) =>
    watch.deliverJobResult(taskId, wake);
  closing.defer(jobExits.subscribe((exit) => routeJobExit(exit, { jobExitWake, deliverJobResult })));
  closing.defer(facts.watch());
  closing.defer(starting.watchGates());
  closing.defer(gates.watch());
  services.cardActions.serves(STALL_CARD, ({ taskId = '' }) => ladder.cardOf(taskId));
  closing.defer(ladder.watch());
  closing.defer(ticker.register('quiet-turns', TICK_PERIOD_MS, (now) => watchdog.checkQuietTasks(now)));
  closing.defer(() => services.callJournal.close());
  closing.defer(
    ticker.register('repeated-calls', TICK_PERIOD_MS, () => {
      services.repetition.look().catch((error: unknown) => {
        console.error('[crew] The look for repeated calls failed:', error);
      });
    }),
  );
  closing.defer(
    tasks.onChange((change) => {
      for (const taskId of closedTasks(change)) services.repetition.closed(taskId);
    }),
  );
  closing.defer(
    ticker.register('idle-ladder', TICK_PERIOD_MS, (now) => {
      supervisor.reconcileCutOffs();
      ladder.reconcileIdle(now);
    }),
  );
  for (const id of [NEXT_MOVE_CARD, LAST_PART_CARD]) services.cardActions.serves(id, nextMove.cardOf);
  closing.defer(ticker.register('next-move', TICK_PERIOD_MS, (now) => nextMove.check(now)));
  closing.defer(
    ticker.register('gate-sweep', TICK_PERIOD_MS, async (now) => {
      attempt('the end of a turn', () => turns.keepEnds());
      attempt('the look at cost limits', () => costLimits.sweep());
      attempt('the look at what crewmates wait for', () => reports.wakeCheckBacks(now));
      gates.sweep(now);
      attempt('the look at queued work', () => starting.sweepGates(now));
      attempt('the look at held Starts', () => heldStarts.sweep());
      await watch.sweepInbox();
      postures.refresh();
    }),
  );
  watch.tellLostJobs(() => jobs.reportInterrupted());
  watch.wakeCutTurns();
  let isClosing = false;
  const look = setTimeout(() => void inPlaceWork.checkFoldersAtStart(() => isClosing), LOOK_AFTER_MS);
  closing.defer(() => {
    isClosing = true;
    clearTimeout(look);
  });
  // The rest of the home is put together first.
  queueMicrotask(() => void watch.sweepInbox());
}

/** What the end of the last run cut short. The stops of a task may need its working copy, which goes after them. */
async function finishCloses({ leftRunning, closedCopies }: StartedCrew): Promise<void> {
  for (const finish of [() => leftRunning.goOn(), () => closedCopies.removeLeftBehind()]) {
    try {
      await finish();
    } catch (error) {
      console.error('[crew] What an earlier run left of closed tasks could not be cleared away:', error);
    }
  }
}
