import type { TakeBackResult } from '../../shared/records/conversation.ts';
import { type PreparedTurn, prepareComposerTurn } from '../attachments/composerTurn.ts';
import type { OverflowFiles } from '../attachments/overflow.ts';
import { handlers, OK } from '../dispatcher/handlers.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { ConversationThread } from './conversationThread.ts';

export interface ConversationServices {
  readonly steerwright: {
    converse(message: PreparedTurn): Promise<void>;
    takeBack(askId: string): TakeBackResult;
    isBusy(): boolean;
    isFolding(): boolean;
  };
  readonly conversation: ConversationThread;
  readonly tasks: Pick<TaskService, 'capture'>;
  readonly overflow: Pick<OverflowFiles, 'overflowFilePath'>;
}

export function conversationHandlers({ steerwright, conversation, tasks, overflow }: ConversationServices) {
  return handlers({
    async 'amx:converse'(turn) {
      await steerwright.converse(prepareComposerTurn(turn, overflow));
      return OK;
    },
    'amx:conversation:take-back': (askId) => steerwright.takeBack(askId),
    'amx:conversation:state': () => ({
      busy: steerwright.isBusy(),
      ...(steerwright.isFolding() && { folding: true }),
    }),
    'amx:conversation:last-turn': () => tasks.capture.lastTurn(),
    'amx:conversation:thread': (asked) => conversation.page(asked),
  });
}
