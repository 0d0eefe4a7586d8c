/*
 * Builds one slice out of the presses, replies and threads of single cards, handing the three
 * parts the same store tools, so that a sent reply can update the thread and a press can take
 * along the reply field.
 */
import type { Slice } from '../slice.ts';
import type { CardReadings } from './cardAnswers.ts';
import { type CardActionApi, type CardActions, cardActions } from './cardSliceActions.ts';
import { type CardReplies, type CardReplyApi, cardReplies } from './cardSliceReply.ts';
import { type CardThreadApi, type CardThreads, cardThreads } from './cardSliceThreads.ts';

/** What the window holds of single cards, by their ids. */
export interface CardSlice extends CardActions, CardReplies, CardThreads {}

export type CardApi = CardActionApi & CardReplyApi & CardThreadApi;

export function cardSlice(savedAnswers: CardReadings): Slice<CardSlice, CardApi> {
  return (tools) => ({
    ...cardActions(savedAnswers)(tools),
    ...cardReplies(tools),
    ...cardThreads(tools),
  });
}
