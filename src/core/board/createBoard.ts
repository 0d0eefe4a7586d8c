import type { ZwEvent } from '../../shared/records/event.ts';
import type { CardService } from '../cards/cardService.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import type { CoreEventBus } from '../events.ts';
import { projectViews } from '../projects/projectViews.ts';
import type { RepoRegistry } from '../projects/repoRegistry.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { ViewOwners } from './composeView.ts';
import { TaskProtocol } from './taskProtocol.ts';

export interface BoardGround {
  readonly tasks: TaskService;
  readonly cards: Pick<CardService, 'snapshot'>;
  readonly repoRegistry: Pick<RepoRegistry, 'list'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly events: Pick<CoreEventBus, 'emit'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
  readonly closing: AsyncDisposableStack;
}

/** What windows and panels are shown of the tasks, kept in step with the record. */
export function createBoard(ground: BoardGround) {
  const { tasks, cards, repoRegistry, ticker, events, broadcastEvent, closing } = ground;
  const owners: ViewOwners = {};
  const taskBoard = new TaskProtocol({
    tasks,
    cards,
    owners,
    projects: () => projectViews(repoRegistry, tasks),
    broadcastEvent,
    emit: (push) => events.emit('amx:tasks:board', push),
    now: ticker.now,
  });
  closing.defer(() => taskBoard.dispose());
  return {
    taskBoard,
    /** Adds what the rows show that others own. */
    boardShows: (more: ViewOwners): void => {
      Object.assign(owners, more);
      taskBoard.cardsChanged();
    },
  };
}
