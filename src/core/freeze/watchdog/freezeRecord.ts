import { jsonIn } from '../../../shared/common/jsonIn.ts';
import { type FinishedFreeze, freezeLineSchema, isFinished, type UnfinishedFreeze } from '../freezeLine.ts';
import { LineRecord } from './lineRecord.ts';

export const RECORD_MAX_LINES = 500;

/** The freeze record on disk. A stall has one line in it, which says first that it began. */
export class FreezeRecord {
  readonly #lines: LineRecord;

  constructor(path: string) {
    this.#lines = new LineRecord(path, RECORD_MAX_LINES);
  }

  /** Kept at once: the run may end within the stall. */
  started(incidentId: string, at: Date): void {
    const line = { incidentId, status: 'started', at: at.toISOString() } satisfies UnfinishedFreeze;
    this.#lines.add(line);
  }

  finished(line: FinishedFreeze): void {
    this.#put(line);
  }

  /** What earlier runs never finished, now said to be cut short. */
  interruptUnfinished(now: Date): readonly UnfinishedFreeze[] {
    const cut = this.#lines.lines
      .map((line) => freezeLineSchema.safeParse(jsonIn(line)).data)
      .flatMap((line) => (line && !isFinished(line) && line.status === 'started' ? line : []))
      .map(({ incidentId, at }): UnfinishedFreeze => {
        // The clock may have been set back meanwhile.
        const by = Math.max(now.getTime(), Date.parse(at) + 1);
        return { incidentId, status: 'interrupted', at, interruptedAt: new Date(by).toISOString() };
      });
    for (const line of cut) this.#put(line);
    return cut;
  }

  #put(line: FinishedFreeze | UnfinishedFreeze): void {
    const { incidentId } = line;
    this.#lines.replace(
      (old) => freezeLineSchema.safeParse(jsonIn(old)).data?.incidentId === incidentId,
      line,
    );
  }
}
