/*
 * Yields the figures of three benches in turn, each begun only after the one before has ended.
 */
import type { Figure } from '../figures.ts';
import { measureCloses } from './merge/closes.ts';
import { measureClicks } from './merge/oneClick.ts';
import { measureWatchedChecks } from './merge/watchedChecks.ts';

export default async function* (): AsyncGenerator<Figure> {
  yield* measureClicks();
  yield* measureWatchedChecks();
  yield* measureCloses();
}
