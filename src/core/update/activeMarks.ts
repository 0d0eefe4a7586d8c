// Waits for the app on a Mac.

import { z } from 'zod';
import { dataPath } from '../common/dataFolder.ts';
import { RecordFile } from '../common/recordFile.ts';

/** In the data folder: the last day and month that were marked, and nothing else. */
export const ACTIVE_MARK_FILE = 'active-marks.json';

const markedSchema = z.object({ day: z.string(), month: z.string() });

/** Tells the feed, with a read that is made anyway, that some copy was in use on a day or in a month. It names no copy. */
export interface ActiveMark {
  readonly says: 'day' | 'day, month';
  /** Called once the server answered: a read that failed is made up for by the next one. */
  readonly answered: () => void;
}

export interface ActiveMarks {
  /** The mark of this read; nothing where the day has had its own. */
  next(): ActiveMark | undefined;
}

export function createActiveMarks(userData: string, now: () => number): ActiveMarks {
  const file = new RecordFile(dataPath(userData, ACTIVE_MARK_FILE), markedSchema, { day: '', month: '' });
  return {
    next: () => {
      const day = pacificDay(now());
      const month = day.slice(0, 'yyyy-mm'.length);
      const marked = file.read();
      // What can't be written again would count each read.
      if (marked.day === day || !file.isReadable()) return undefined;
      return {
        says: marked.month === month ? 'day' : 'day, month',
        answered: () => {
          try {
            file.write({ day, month });
          } catch (error) {
            console.error('[update] this day may be counted twice:', error);
          }
        },
      };
    },
  };
}

/** The calendar day where the feed's days begin, as yyyy-mm-dd. */
export function pacificDay(at: number): string {
  const day = Temporal.Instant.fromEpochMilliseconds(at).toZonedDateTimeISO('America/Los_Angeles');
  return day.toPlainDate().toString();
}
