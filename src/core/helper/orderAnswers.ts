/*
 * Routes an order from the home to the session host or the working copies by its channel name. The
 * name is checked first, as it picks the schema, and the handler then gets the parsed arguments
 * instead of the raw ones.
 */
import { isWorkOrderChannel, type WorkOrderChannel, workOrders } from '../../shared/link/workOrders.ts';
import type { Ask } from '../connection/workLink.ts';
import type { OrderAnswers, SessionHost } from './sessionHost.ts';
import type { WorkingCopies } from './workingCopies.ts';

/** Answers the home's orders. One that doesn't fit its schema is refused whole, before anything is done. */
export function orderAnswers(sessions: SessionHost, copies: WorkingCopies): Ask {
  // The later spread wins, so a working-copy channel is answered from `copies` even if the
  // sessions had one of that name.
  const answers: OrderAnswers<WorkOrderChannel> = { ...sessions.answers, ...copyAnswers(copies) };
  return async (channel, args) => {
    if (!isWorkOrderChannel(channel))
      throw new Error(`Rejected ${channel}: this computer doesn't know that order`);
    // The schema covers the whole argument list, because its parsed data is applied as one below.
    const request = workOrders[channel].request.safeParse(args);
    if (!request.success) throw new Error(`Rejected ${channel}: malformed request`);
    // Each answer stands under its own channel, whose schema has read the arguments.
    return Reflect.apply(answers[channel], undefined, request.data);
  };
}

/**
 * `task` picks the copy, and the remaining fields travel on as one object.
 */
function copyAnswers(
  copies: WorkingCopies,
): OrderAnswers<Extract<WorkOrderChannel, `amx:working-copy:${string}`>> {
  return {
    'amx:working-copy:status': ({ task }) => copies.status(task),
    'amx:working-copy:revision': ({ task, ...asked }) => copies.revision(task, asked),
    'amx:working-copy:keep': async ({ task }) => ({ kept: await copies.keep(task) }),
    'amx:working-copy:retire': async ({ task, kept }) => {
      // Awaited, so that a failure rejects the order and `ok` is answered only after the copy is
      // retired.
      await copies.retire(task, kept);
      return { ok: true };
    },
    'amx:working-copy:read': ({ task, ...asked }) => copies.read(task, asked),
    'amx:working-copy:bring': async ({ task, ...piece }) => {
      await copies.bring(task, piece);
      return { ok: true };
    },
  };
}
