import { ANYTHING_ELSE_ANSWER, type CardAnswer, type CardQuestion } from '../cards/answers.ts';

/** Controls into which the captain types words of their own. */
const WORD_CONTROLS: ReadonlySet<string> = new Set(['textarea', 'text']);

/**
 * The words the captain wrote with an answer. Labels of picked options and staged settings are the card's words, not
 * theirs.
 */
export function cardWrittenText(questions: readonly CardQuestion[], answers: readonly CardAnswer[]): string {
  const typed = new Set(
    questions.filter((question) => WORD_CONTROLS.has(question.control)).map((question) => question.name),
  );
  return answers
    .flatMap(({ name, values, changed, written }) => {
      if (written !== undefined) return [written];
      return name !== ANYTHING_ELSE_ANSWER && typed.has(name) && changed ? values : [];
    })
    .map((words) => words.trim())
    .filter((words) => words !== '')
    .join('\n');
}
