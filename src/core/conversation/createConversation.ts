/*
 * Builds the conversation thread over the app's database, with asks looked up through the task
 * service and cards through the card service.
 */
import type { CardService } from '../cards/cardService.ts';
import type { AppDatabase } from '../storage/database.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { ConversationThread } from './conversationThread.ts';

export interface ConversationGround {
  readonly db: AppDatabase;
  readonly tasks: Pick<TaskService, 'capture'>;
  readonly cards: Pick<CardService, 'stored'>;
}

export function createConversation({ db, tasks, cards }: ConversationGround) {
  const conversation = new ConversationThread({
    db,
    // Capture is looked up on each call, not once at the start.
    getAsk: (askId) => tasks.capture.getAsk(askId),
    getCard: (cardId) => cards.stored(cardId),
  });
  return { conversation };
}
