import {
  outsideNotSent,
  outsideOpened,
  outsideRefused,
  outsideSent,
  outsideUnknown,
} from '../../shared/i18n/messages.ts';
import type { WriteOutcome } from '../../shared/records/taskDelivery.ts';
import type { TypedWake } from '../wakes/wake.ts';
import type { HeldCall, WriteAskSent } from './heldCalls.ts';

/** Why nobody knows what became of a call that had left as the app ended. */
export const CUT_OFF = 'The app ended before its answer came';

/** The line in Activity. */
export function writeSentLine(
  { kind, call, place }: Pick<HeldCall, 'call' | 'kind' | 'place'>,
  outcome: WriteOutcome,
): string {
  if (outcome.kind === 'refused') return outsideNotSent({ call, place });
  if (outcome.kind === 'unknown') return outsideUnknown({ call, place });
  if (kind === 'web') return outsideOpened({ address: call.replace(/^GET /, '') });
  const { status = 0 } = outcome;
  return status >= 400
    ? outsideRefused({ call, place, status: String(status) })
    : outsideSent({ call, place });
}

/** Tells the steerwright, once, what came of a call after the captain's click. */
export function writeAnsweredWake(
  { id, call, place }: Pick<HeldCall, 'call' | 'id' | 'place'>,
  { outcome, answer }: Pick<WriteAskSent, 'answer' | 'outcome'>,
): TypedWake {
  const { kind } = outcome;
  return {
    facts: {
      kind: 'write-answered',
      to: 'steerwright',
      ask: id,
      call,
      place,
      outcome: kind,
      ...(kind === 'answered'
        ? outcome.status !== undefined && { status: outcome.status }
        : { why: outcome.why }),
      ...(kind === 'refused' && outcome.confirming !== undefined && { confirming: outcome.confirming }),
      ...(answer !== undefined && { answer }),
    },
    once: `write-answered:${id}`,
  };
}
