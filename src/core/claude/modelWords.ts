import { excerpt } from '../../shared/common/cutText.ts';

const EXCERPT_CHARS = 2_000;

/** What a model reads when its client was killed before it had written down the end of the last turn. */
export function unkeptTurnWords(asked: string, answer: string): string {
  const [question, said] = [asked, answer].map((words) => excerpt(words, EXCERPT_CHARS));
  return `Your record of the last turn is not whole. You were asked:\n${question}\n\nYou had done that, and said:\n${said}`;
}

/** What a model reads when its client had to leave in the midst of a turn, and the turn goes on with another. */
export const GO_ON_WORDS =
  'The app paused your turn for a moment; nobody asked anything new. Go on where you left off. A command that was still running was stopped: run it again if you still need it.';
