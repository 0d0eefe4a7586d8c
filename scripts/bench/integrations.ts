import type { Figure } from '../figures.ts';
import { measureKeptWords } from './integrations/keptWords.ts';

/** What the outside services cost that the captain connects. */
export default async function* (): AsyncGenerator<Figure> {
  yield* measureKeptWords();
}
