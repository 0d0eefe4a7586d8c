/*
 * Runs the shared session contract against a PlacedSession whose runtime is held at the other end
 * of a joined link. An order goes from the placed session over `link.home.ask` to `answerOrders`,
 * which hands it to the task's HeldConversation. Event records come back through `answerDevice`
 * into `take` of the placed session. Both ends find their partner by task id in two maps that
 * `open` fills, so opening a task again replaces its entries.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { joinedWorkLink } from '../../../test/standins/joinedWorkLink.ts';
import { startPiWorld } from '../../../test/standins/piWorld.ts';
import { testSessionContract } from '../../../test/suites/sessionContract.ts';
import type { PlacedEventRecord } from '../../shared/link/placedSession.ts';
import { HeldConversation } from '../helper/heldConversation.ts';
import { PlacedTasks } from '../helper/placedTasks.ts';
import { workFolder } from '../helper/workFolder.ts';
import type { SessionFactory } from '../session/contract.ts';
import { openInMemoryDatabase } from '../storage/database.ts';
import { PlacedStore } from '../storage/placedStore.ts';
import { PlacedSession } from './placedSession.ts';

const DEVICE = 'device-1';

/** Opens each conversation on another computer, with the given runtime there, and answers for it here. */
function placedFactory(runtime: SessionFactory, folder: string): SessionFactory {
  const store = new PlacedStore(openInMemoryDatabase());
  const link = joinedWorkLink(DEVICE);
  const onProblem = (line: string) => assert.fail(line);
  const tasks = new PlacedTasks(workFolder(join(folder, 'there')), { home: link.device, onProblem });
  const held = new Map<string, HeldConversation>();
  const sessions = new Map<string, PlacedSession>();
  // Until `open` has entered the placed session, `through` is undefined, so no record counts as
  // taken.
  link.answerDevice(async (_, _channel, [request]) => {
    const { task, records } = request as { task: string; records: readonly PlacedEventRecord[] };
    return { through: await sessions.get(task)?.take(records), kept: 0 };
  });
  link.device.answerOrders(async (channel, [order]) => {
    const { task, orderId, text, reason } = order as Record<string, string>;
    // `assert.fail` never returns, so an order for a task that was not opened ends here.
    const conversation = held.get(task ?? '') ?? assert.fail();
    const id = orderId ?? '';
    // A prompt isn't awaited: the order is answered with turn 1 at once, while the turn may still
    // run. Steering and interrupting answer with their own results instead.
    if (channel === 'amx:session:prompt') conversation.prompt({ turn: 1, orderId: id }, text ?? '', []);
    if (channel === 'amx:session:steer') return { delivered: await conversation.steer(id, text ?? '', []) };
    if (channel === 'amx:session:interrupt') return { interrupted: await conversation.interrupt(reason) };
    if (channel === 'amx:session:let-go') await conversation.leave();
    return { turn: 1, ok: true };
  });
  return {
    backend: runtime.backend,
    controlProfile: runtime.controlProfile,
    open: async (spec) => {
      const { owner: task } = spec;
      const session = await runtime.open(spec);
      const conversation = new HeldConversation(tasks.get(task), session, Date.now);
      held.set(task, conversation);
      // `task` is spread in last, so it wins over one in the order.
      const ask = (channel: string, order: object) =>
        link.home.ask(DEVICE, channel, [{ ...order, task }]) as Promise<never>;
      // Both ways of asking are the same single ask, so nothing is repeated here after a break.
      const placed = new PlacedSession({
        ...{ deviceId: DEVICE, store, state: conversation.state(), sessionsDir: join(folder, 'sessions') },
        ...{ backend: runtime.backend, controlProfile: runtime.controlProfile, retired: () => {} },
        taskId: task,
        link: { ask, askUntilAnswered: ask },
      });
      sessions.set(task, placed);
      return placed;
    },
  };
}

testSessionContract({
  name: 'another computer',
  can: { holdHere: false, detach: false, chooseLevel: true },
  start: async (t, folder) => {
    const world = await startPiWorld(t, folder);
    return { ...world, factory: placedFactory(world.factory, folder) };
  },
});
