import type { Figure } from '../figures.ts';
import { measureKnowledge } from './guidance/knowledge.ts';
import { measureMaps } from './guidance/maps.ts';
import { measureMinute } from './guidance/minute.ts';
import { measureStarts } from './guidance/starts.ts';

/** What guides work: how quickly the app looks it up. Each subject adds its figures here. */
export default async function* (): AsyncGenerator<Figure> {
  yield* measureKnowledge();
  yield* measureMaps();
  yield* measureMinute();
  yield* measureStarts();
}
