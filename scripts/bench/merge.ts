import type { Figure } from '../figures.ts';
import { measureWatchedChecks } from './merge/watchedChecks.ts';

export default async function* (): AsyncGenerator<Figure> {
  yield* measureWatchedChecks();
}
