/*
 * Compares a crewmate's report among 1,000 closed tasks with one among 10,000, then passes on the
 * figures for crew starts and streaming. The crews are torn down before those later figures, so
 * they do not run beside them.
 */
import { ReportingCrew } from '../../test/standins/reportingCrew.ts';
import { atMost, type Figure, timeRatio } from '../figures.ts';
import { measureStart } from './crew/start.ts';
import { measureStreaming } from './crew/streaming.ts';

const REPORTS_A_ROUND = 20;

export default async function* (): AsyncGenerator<Figure> {
  const ends: (() => void)[] = [];
  const [few, many] = [1_000, 10_000].map((closed) => {
    const crew = new ReportingCrew({ after: (end) => void ends.push(end) });
    fileClosed(crew, closed);
    // Returning a closure keeps the slow filling out of the timed part.
    return () => reports(crew);
  });
  if (few && many) {
    const ratio = await timeRatio(few, many);
    yield atMost('crew report sorted among 10,000 closed tasks', ratio, 'times as long as among 1,000', 1.25);
  }
  for (const end of ends) end();
  yield* measureStart();
  yield* measureStreaming();
}

function fileClosed({ world: { tasks } }: ReportingCrew, count: number): void {
  tasks.service.atomic(() => {
    for (let index = 0; index < count; index += 1) {
      tasks.file(`closed-${index}`);
      tasks.close(`closed-${index}`);
    }
  });
}

/** Each is a whole turn: its report is taken, sorted, and told to the steerwright. */
async function reports(crew: ReportingCrew): Promise<void> {
  // Awaiting the report before ending the turn keeps the rounds strictly one after another.
  for (let index = 0; index < REPORTS_A_ROUND; index += 1) {
    crew.begin();
    await crew.report(`Step ${index} is done.`);
    crew.end();
  }
}
