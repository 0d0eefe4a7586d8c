/*
 * Builds the two objects that answer for tasks: a TaskProtocol for the board and a TaskRecords for
 * single tasks, which is handed the board. Both take the same task service and the same late
 * reference to the crew, so they read the same facts. Pushes of the board leave through the event
 * bus, while changes of single tasks go through broadcastEvent. The board is disposed along with
 * the `closing` stack.
 */
import type { ZwEvent } from '../../shared/records/event.ts';
import { taskHandle } from '../../shared/records/task.ts';
import type { AccountReader, OfferedModel } from '../accounts/accountReader.ts';
import type { TaskBrowsers } from '../browser/taskBrowsers.ts';
import type { CardService } from '../cards/cardService.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import type { CoreEventBus } from '../events.ts';
import { projectViews } from '../projects/projectViews.ts';
import type { RepoRegistry } from '../projects/repoRegistry.ts';
import type { RecordReader } from '../recordReads/recordReader.ts';
import { modelReasonOf } from '../routing/modelReason.ts';
import type { CardStore } from '../storage/cards/cardStore.ts';
import type { DecisionStore } from '../storage/decisionStore.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { CrewActions } from '../tasks/transcript/crewActions.ts';
import type { KeptSessions } from '../tasks/transcript/keptSessions.ts';
import { CREWMATE_TOOLS } from '../tools/crewmateTools.ts';
import type { CrewOnBoard } from './composeView.ts';
import { TaskProtocol } from './taskProtocol.ts';
import { TaskRecords } from './taskRecords.ts';

export interface BoardGround {
  readonly tasks: TaskService;
  readonly cards: Pick<CardService, 'snapshot' | 'has'>;
  readonly cardStore: CardStore;
  readonly recordReader: RecordReader;
  readonly keptSessions: KeptSessions;
  readonly decisions: Pick<DecisionStore, 'chosenModel'>;
  readonly accounts: Pick<AccountReader<unknown>, 'availableModels'>;
  readonly repoRegistry: Pick<RepoRegistry, 'list'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  /**
   * May be undefined; browserOf then answers undefined for whatever task it is asked about.
   */
  readonly taskBrowsers: { readonly browsers: Pick<TaskBrowsers, 'fact'> } | undefined;
  readonly events: Pick<CoreEventBus, 'emit'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
  readonly closing: AsyncDisposableStack;
}

/**
 * What createBoard takes through a function and not as a value. It has to be there by the time the
 * first row is composed, not when the board is built.
 */
export interface BoardAwaits {
  readonly crewOnBoard: CrewOnBoard;
}

/** What windows and panels are shown of the tasks, kept in step with the record. */
export function createBoard(ground: BoardGround, later: () => BoardAwaits) {
  const { tasks, cards, repoRegistry, ticker, events, broadcastEvent, closing } = ground;
  const { cardStore, recordReader, keptSessions, accounts, decisions } = ground;
  // Calls later() anew at each use. Calling it here once would demand the crew while the board is
  // still being wired.
  const crew = () => later().crewOnBoard;
  const taskBoard = new TaskProtocol({
    tasks,
    cards,
    crew,
    // A function, since TaskProtocol counts the tasks of its projects afresh each time it brings
    // its rows up to date.
    projects: () => projectViews(repoRegistry, tasks),
    broadcastEvent,
    emit: (push) => events.emit('amx:tasks:board', push),
    now: ticker.now,
  });
  // Disposal ends the board's listening to task changes and clears a push that is still on its
  // timer.
  closing.defer(() => taskBoard.dispose());
  const crewActions = new CrewActions(
    keptSessions,
    CREWMATE_TOOLS.map(({ name }) => name),
  );
  const taskRecords = new TaskRecords({
    tasks,
    crew,
    cardStore,
    recordReader,
    board: taskBoard,
    isOpenCard: (cardId) => cards.has(cardId),
    actionsOf: (task) => crewActions.of(task),
    modelReason: (task) =>
      modelReasonOf(task, {
        decisions,
        // A basis that resolves to no task gives undefined, and so has no key to show.
        keyOf: (basis) => {
          const found = tasks.resolve(basis);
          return found && taskHandle(found);
        },
      }),
    browserOf: (taskId) => ground.taskBrowsers?.browsers.fact(taskId),
    labels: { model: (model) => modelLabel(accounts.availableModels(), model) },
    now: ticker.now,
  });
  return { taskBoard, taskRecords };
}

/** A model by the name that the captain knows; one that no account offers any more by its id. */
function modelLabel(models: readonly OfferedModel[], saved: string): string {
  // A saved model is written as provider/id, and both parts have to match. With no match, the text
  // after the first slash is shown: 'p/x/y' becomes 'x/y'. Without a slash indexOf gives -1, so
  // the slice starts at 0 and the text stays whole.
  const found = models.find(({ provider, id }) => `${provider}/${id}` === saved);
  return found?.name ?? saved.slice(saved.indexOf('/') + 1);
}
