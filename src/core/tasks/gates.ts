import {
  isClosedTask,
  sameGate,
  type TaskActor,
  type TaskGate,
  type TaskRecord,
} from '../../shared/records/task.ts';
import { idleFrom } from './idleTime.ts';
import type { TaskWriter } from './taskWriter.ts';

/** The kind of a hold that ends once any model can take the task. */
export const NO_MODEL_HOLD = 'no-model';

/** An open card about a task, as its gate is worked out of it. */
export interface GateCard {
  readonly id: string;
  /** It asks the captain something. */
  readonly asks: boolean;
}

/**
 * What holds a task, of everything that may hold it at once: first the card that asks the captain, then what its crewmate
 * said that it waits on them for, then the hold until a time, an allowance or a sign-in.
 */
export function gateOf(
  { hold, delivery }: Pick<TaskRecord, 'hold' | 'delivery'>,
  cards: readonly GateCard[],
): TaskGate | null {
  const wait = delivery?.captainWait;
  const named = cards.find(({ id }) => id === wait?.cardId);
  const card = named ?? cards.find(({ asks }) => asks);
  if (card === undefined && wait === undefined) return hold;
  const reason = card === named ? wait?.reason : undefined;
  return { kind: 'captain', ...(card && { ref: card.id }), ...(reason !== undefined && { reason }) };
}

/** What a write patches so that the task is held by this, or by nothing but its cards. */
export function heldBy(
  writer: TaskWriter,
  task: TaskRecord,
  hold: TaskGate | null,
): Pick<TaskRecord, 'hold' | 'gate'> {
  return { hold, gate: gateOf({ ...task, hold }, writer.cardsAbout(task.id)) };
}

/** Sets the hold of a task, or lifts it; answers whether that changed anything. */
export function changeHold(
  writer: TaskWriter,
  taskId: string,
  hold: TaskGate | null,
  why?: string,
  actor: TaskActor = 'host',
): boolean {
  const task = writer.mustGet(taskId);
  if (sameGate(task.hold, hold)) return false;
  writer.patch(taskId, { hold });
  if (!settleGate(writer, taskId, why, actor)) sayGate(writer, taskId, hold, why, actor);
  return true;
}

/**
 * Works out anew what holds a live task, and answers whether that changed. What its crewmate waits for on a card ends with
 * that card. The rows that stand for a card or for the captain's own step are held by what they were filed with. While it
 * was held, its crewmate could not go on: that time is not counted as idle.
 */
export function settleGate(writer: TaskWriter, taskId: string, why?: string, actor?: TaskActor): boolean {
  const task = writer.mustGet(taskId);
  if (isClosedTask(task) || task.kind !== 'work') return false;
  const cards = writer.cardsAbout(taskId);
  const waitsFor = task.delivery?.captainWait?.cardId;
  if (waitsFor !== undefined && !cards.some(({ id }) => id === waitsFor)) {
    endCaptainWait(writer, taskId);
    return settleGate(writer, taskId, why, actor);
  }
  const gate = gateOf(task, cards);
  if (sameGate(task.gate, gate)) return false;
  const isFreed = gate === null && task.idleSince !== null;
  writer.patch(taskId, { gate, ...(isFreed && idleFrom(writer.now)) });
  sayGate(writer, taskId, gate, why, actor);
  return true;
}

export function endCaptainWait(writer: TaskWriter, taskId: string): void {
  if (writer.tasks.delivery.patch(taskId, { captainWait: undefined })) writer.touched(taskId);
}

function sayGate(
  writer: TaskWriter,
  taskId: string,
  gate: TaskGate | null,
  why?: string,
  actor: TaskActor = 'host',
): void {
  const held = gate?.reason === undefined ? 'held' : `held - ${gate.reason}`;
  const text = why ?? (gate ? held : 'no longer held');
  writer.addEvent({ taskId, actor, kind: 'status', text, data: { gate } });
}
