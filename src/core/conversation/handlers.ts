/*
 * Answers the conversation's channels. A turn from the composer is prepared first, gets a note
 * about suggested tags if it asks for them, and then goes to the steerwright; the other channels
 * take a message back or read state, the last turn or a page of the thread.
 */
import type { TakeBackResult } from '../../shared/records/conversation.ts';
import type { Through } from '../../shared/records/through.ts';
import { askedThrough } from '../actor.ts';
import { type PreparedTurn, prepareComposerTurn } from '../attachments/composerTurn.ts';
import type { OverflowFiles } from '../attachments/overflow.ts';
import type { TagChecks } from '../decisions/tagging/tagChecks.ts';
import { tagSuggestionNote } from '../decisions/tagging/tagSuggestion.ts';
import { handlers, OK } from '../dispatcher/handlers.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { ConversationThread } from './conversationThread.ts';

export interface ConversationServices {
  readonly steerwright: {
    converse(message: PreparedTurn & { readonly through?: Through }): Promise<void>;
    takeBack(askId: string): TakeBackResult;
    isBusy(): boolean;
    isFolding(): boolean;
  };
  readonly conversation: ConversationThread;
  readonly tasks: Pick<TaskService, 'capture'>;
  readonly overflow: Pick<OverflowFiles, 'overflowFilePath'>;
  readonly tagChecks: Pick<TagChecks, 'suggestionFacts'>;
}

export function conversationHandlers(services: ConversationServices) {
  const { steerwright, conversation, tasks, overflow, tagChecks } = services;
  return handlers({
    async 'amx:converse'(turn) {
      // The tag request is split off here, so the steerwright sees it only as a note in the text.
      const { suggestTags, ...message } = prepareComposerTurn(turn, overflow);
      const notes =
        suggestTags === undefined ? [] : [tagSuggestionNote(tagChecks.suggestionFacts(suggestTags))];
      const through = askedThrough();
      await steerwright.converse({
        ...message,
        text: [message.text, ...notes].join('\n\n'),
        ...(through && { through }),
      });
      // Reached only once converse has resolved; if it rejects, so does this handler.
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
