import type { Figure } from '../figures.ts';
import { measureStores } from './saved/stores.ts';
import { measureTasks } from './saved/tasks.ts';

/** What the app reads and writes again and again of its saved record; each area adds its own measurements. */
export default async function* (): AsyncGenerator<Figure> {
  yield* measureTasks();
  yield* measureStores();
}
