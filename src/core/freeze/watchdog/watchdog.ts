// The thread that watches the main one: it hears its beats, and keeps the records of freezes and clock passes.

import { parentPort } from 'node:worker_threads';
import type { StepMark } from '../../clock/passSteps.ts';
import { FreezeRecord } from './freezeRecord.ts';
import { LineRecord } from './lineRecord.ts';
import type { FromWatchdog, ToWatchdog } from './messages.ts';
import { StallWatch } from './stallWatch.ts';

/** A day of them. */
const PASSES_KEPT = 1_440;

interface Watching {
  readonly stalls: StallWatch;
  readonly passes: LineRecord;
}

let mark: StepMark = { running: null, unsettled: [] };
let watching: Watching | undefined;

const tell = (message: FromWatchdog) => parentPort?.postMessage(message);

parentPort?.on('message', (message: ToWatchdog) => {
  if ('watch' in message) {
    const { freezes, passes, build } = message.watch;
    const record = new FreezeRecord(freezes);
    for (const line of record.interruptUnfinished(new Date())) tell(line);
    tell({ recovered: true });
    watching = {
      stalls: new StallWatch({ record, build, mark: () => mark, tell }),
      passes: new LineRecord(passes, PASSES_KEPT),
    };
  } else if ('beat' in message) watching?.stalls.hear(message.beat);
  else if ('mark' in message) mark = message.mark;
  else if ('pass' in message) watching?.passes.add(message.pass);
  else watching?.stalls.stop();
});
