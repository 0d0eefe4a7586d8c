/*
 * Times how long a commissioned crewmate takes to reach its first model request, leaving out the
 * time spent in three workspace methods. Wrappers around those methods add their durations to a
 * shared counter, which is reset before each start and subtracted after it. A promise resolved by
 * the model server's answer callback ends each measurement.
 */
import { harbourHome } from '../../../test/standins/harbourHome.ts';
import type { ModelRequest } from '../../../test/standins/modelServer.ts';
import { atMost, type Figure, median } from '../../figures.ts';
import { promptFigure } from './promptFigure.ts';

const STARTS = 9;

/** From the steerwright's call to the crewmate's first request, without what git and the package manager take. */
export async function* measureStart(): AsyncGenerator<Figure> {
  const ends: (() => unknown)[] = [];
  const t = { after: (end: () => unknown) => void ends.push(end) };
  try {
    const { home, server } = await harbourHome(t);
    const { supervisor, workspace } = home.core.services;

    let apart = 0;
    // A start of 900 ms with 600 ms inside wrapped methods counts as 300 ms. The work is called
    // without its object, so a wrapped method must not rely on this.
    const timed = <Args extends unknown[], Answer>(work: (...args: Args) => Promise<Answer>) => {
      return async (...args: Args) => {
        const began = performance.now();
        const answer = await work(...args);
        apart += performance.now() - began;
        return answer;
      };
    };
    for (const name of ['createTaskWorktree', 'installDependencies', 'taskBranchName'] as const) {
      Object.assign(workspace, { [name]: timed<never[], unknown>(workspace[name]) });
    }
    const times: number[] = [];
    let told: ModelRequest | undefined;
    for (let start = 0; start < STARTS; start += 1) {
      const asked = Promise.withResolvers<ModelRequest>();
      // Set before the commission, so the first request cannot be missed; later requests resolve
      // an already settled promise, which does nothing.
      server.answer((request) => {
        asked.resolve(request);
        return 'Done.';
      });
      apart = 0;
      const began = performance.now();
      const intent = { goal: `Look at ${start}`, userWords: '' };
      await supervisor.members.intake.commission({ title: `Look at ${start}`, intent });
      told = await asked.promise;
      times.push(performance.now() - began - apart);
    }
    // The first one loads the runtime.
    yield promptFigure('crew: what a crewmate is told', told, 40_000);
    yield atMost('crew start beyond git and install', median(times.slice(1)), 'ms', 500);
  } finally {
    for (const end of ends.toReversed()) await end();
  }
}
