import type { Card } from '../../shared/cards/card.ts';
import { sameValue } from '../../shared/common/sameValue.ts';
import { cardChoiceQuestions } from '../tools/cardQuestions.ts';
import { answerLines } from './answerLines.ts';
import type { CaptainResolution } from './cardService.ts';

/**
 * Refuses a card that asks again what the captain has answered: the same question with the same options. One that they
 * declined or put off may be asked again.
 */
export function refuseAnsweredQuestions(
  card: Pick<Card, 'body'>,
  answeredBefore: () => readonly CaptainResolution[],
  marksOf: (answered: CaptainResolution) => ((words: string) => string) | undefined,
): void {
  const asked = cardChoiceQuestions(card);
  if (asked.length === 0) return;
  for (const answered of answeredBefore()) {
    const { card: past, action, answers = [] } = answered;
    const chosen = past.actions.find(({ id }) => id === action.id);
    if (chosen === undefined || chosen.declines || chosen.until) continue;
    const repeated = cardChoiceQuestions(past).find((one) => asked.some((other) => sameValue(one, other)));
    if (repeated === undefined) continue;
    const marked = marksOf(answered);
    const chose = marked ? `with this choice:\n${marked(action.label)}\n` : `with "${action.label}". `;
    throw new Error(
      [
        `Card refused: the captain already answered this question on card "${past.id}", ${chose}Act on it.`,
        ...answerLines(past.body, answers, marked),
      ].join('\n'),
    );
  }
}
