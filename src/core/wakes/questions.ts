/*
 * Words both halves of an exchange with a crewmate. The first kind hands over the question with
 * its request id, which the crewmate has to name in a report; the second words the response for
 * the side that asked, quoting the question again so that it can be read without the earlier turn.
 */
import { z } from 'zod';
import { kindWords, OPERATIONAL } from './kindWords.ts';

/** What the steerwright asks a crewmate, and what the crewmate answers. */
export const QUESTION_WORDS = {
  'steerwright-question': kindWords(
    { request: z.string(), question: z.string() },
    ({ request, question }) =>
      `${question}\n\nThis waits for your answer. Name it among the responses of a report: request_id "${request}", ` +
      'a response_id of your own, and the status "answered", or "not-yet-answered" while the answer is still to come.',
  ),
  'requested-response': kindWords(
    {
      request: z.object({
        id: z.string(),
        taskId: z.string(),
        question: z.string(),
        /** The captain's message that the question was asked for. */
        message: z.string().optional(),
      }),
      status: z.string(),
      text: z.string(),
      /** Where the crewmate wrote the answer for the captain. */
      line: z.object({ cardId: z.string(), messageId: z.number() }).optional(),
    },
    ({ request, status, text, line }) => {
      const response = `${OPERATIONAL} the crewmate on task ${request.taskId} responded to your question "${request.question}" with the status "${status}": ${text}`;
      // Both conditions are needed: a line that comes with the status "not-yet-answered" still
      // gets the general advice, since only an "answered" one may claim that the captain has the
      // answer already.
      const next =
        line && status === 'answered'
          ? `The crewmate wrote it as message ${line.messageId} in the thread of card ${line.cardId}, where the captain reads it: it is the answer to the captain's message this request was asked for, so do not write it again.`
          : 'Answer the captain on the original card when this request concerns their question.';
      return `${response}\n${next}`;
    },
  ),
};
