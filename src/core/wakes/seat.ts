import { z } from 'zod';
import { kindWords, OPERATIONAL } from './kindWords.ts';

const turn = z.object({
  /** The captain's words that the turn read. */
  asked: z.array(z.string()).readonly(),
  /** The names of the tools it called. */
  tools: z.array(z.string()).readonly(),
  said: z.string(),
  failed: z.boolean().optional(),
});

/** What becomes of the steerwright's own seat: the account and model that it answers on. */
export const SEAT_WORDS = {
  'seat-moved': kindWords(
    {
      /** The captain moved the seat; otherwise the app had to. */
      onCaptainsWord: z.boolean(),
      /** The provider's name as the captain knows it. */
      provider: z.string(),
      model: z.string(),
      /** The last turns on the seat before, oldest first: the new conversation knows nothing of them. */
      turns: z.array(turn).readonly(),
    },
    ({ onCaptainsWord, provider, model, turns }) => {
      const why = onCaptainsWord ? " on the captain's word" : '';
      const moved = `${OPERATIONAL} Your seat moved${why}: you now answer on ${provider} (${model}).`;
      if (turns.length === 0) return moved;
      return [`${moved} Your last turns on the seat before, oldest first:`, ...turns.map(turnLine)].join(
        '\n',
      );
    },
  ),
};

/** One turn of a conversation, for another that goes on from it. */
export function turnLine({ asked, tools, said, failed }: z.infer<typeof turn>): string {
  const parts = [
    ...asked.map((words) => `the captain said "${words}"`),
    ...(tools.length > 0 ? [`you called ${tools.join(', ')}`] : []),
    ...(said === '' ? [] : [`you said "${said}"`]),
    ...(failed ? ['the turn failed'] : []),
  ];
  return `- ${parts.join('; ')}`;
}
