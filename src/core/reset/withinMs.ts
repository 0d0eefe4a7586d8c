import { settledWithin } from '../common/settledWithin.ts';

/** What work answers in time; what takes longer is passed over, and goes on by itself. */
export async function withinMs<Result>(
  work: Promise<Result>,
  ms: number,
): Promise<{ readonly result: Result } | 'timed-out'> {
  return (
    (await settledWithin(
      work.then((result) => ({ result })),
      ms,
    )) ?? 'timed-out'
  );
}
