/*
 * Compares dispatching a queued task whose kind of work must first be asked with one whose kind is
 * already given. The crew's decide method is replaced by one that answers after a fixed wait, so
 * the ratio of the two medians shows how much of that wait a start really feels.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { StartingCrew } from '../../../test/standins/startingCrew.ts';
import { atMost, type Figure, median } from '../../figures.ts';

const STARTS = 15;
/** Sooner than git has a working copy ready. */
const ANSWER_MS = 20;

/** What it costs a start that a model says first which kind of work it is. */
export async function* measureStarts(): AsyncGenerator<Figure> {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  try {
    const home = new StartingCrew(folder);
    home.decide = async () => {
      await setTimeout(ANSWER_MS);
      const said = {
        value: 'fix',
        outcome: 'answered',
        source: 'adapted/v1',
        version: '',
        model: 'xai/grok',
      };
      return { kind: said } as never;
    };
    const times = { asked: [] as number[], known: [] as number[] };
    for (let start = 0; start < STARTS; start += 1) {
      // Both ways take turns within each round, so a slow spell of the machine falls on both.
      for (const way of ['asked', 'known'] as const) {
        const id = `${way}-${start}`;
        const shape = way === 'known' ? { kind: 'fix' as const } : {};
        home.tasks.file(id, { repoId: 'r1', intent: { goal: 'Mend the login', userWords: '' }, shape });
        const from = performance.now();
        await home.members.starts.dispatchQueuedTask(id);
        times[way].push(performance.now() - from);
      }
    }
    // Medians of 115 ms asked and 100 ms known give 1.15, within the limit of 1.2.
    const ratio = median(times.asked) / median(times.known);
    yield atMost('guidance: a start whose kind of work is asked', ratio, 'times as long as one without', 1.2);
  } finally {
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
