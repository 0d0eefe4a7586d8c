import { z } from 'zod';
import { INTELLIGENCE_LEVELS } from '../../shared/records/workShape.ts';
import { SYSTEM_WORDS } from '../../shared/words/deviceWords.ts';
import { kindWords, OPERATIONAL } from './kindWords.ts';
import { aboutTask, type WakeKeyedTask, wakeKeyedTask, wakeTask } from './tasks.ts';
import type { TypedWake } from './wake.ts';

const system = z.enum(['macos', 'linux', 'windows']);
type System = z.infer<typeof system>;
const computer = z.object({ name: z.string(), system });

const closedWait = wakeKeyedTask.extend({ closed: z.string() });

/** Where no model can serve the level that the work asks for. */
const reasoningWait = {
  task: wakeTask,
  requested: z.enum(INTELLIGENCE_LEVELS),
  /** No model is placed at that level at all. */
  empty: z.boolean(),
  /** The task carries pictures, and none there reads them. */
  pictures: z.boolean(),
  /** The level that could serve it now. */
  served: z.enum(INTELLIGENCE_LEVELS).optional(),
};

const takenModel = {
  /** The provider's id, a slash and the model's. */
  model: z.string(),
  /** The model that the captain named, where another took the work. */
  unavailable: z.string().optional(),
};

/** What becomes of the starts of queued work. */
export const START_WORDS = {
  'queued-started': kindWords(
    { task: wakeTask, ...takenModel },
    (facts) =>
      `${queued(facts.task)} started - its wait ended. A crewmate is working on it now, on ${takenModelWords(facts)}`,
  ),
  /** Work that started without a wait, and for which the captain had named a model. */
  'named-model-started': kindWords(
    { task: wakeTask, ...takenModel },
    (facts) => `${aboutTask(facts.task)}, which you started, is running now, on ${takenModelWords(facts)}`,
  ),
  'queued-start-failed': kindWords(
    { task: wakeTask, error: z.string() },
    ({ task, error }) => `${queued(task)} could not start: ${error}`,
  ),
  'captain-start': kindWords(
    { task: wakeKeyedTask, move: z.literal('start'), at: z.number(), from: z.literal('task-card') },
    ({ task }) =>
      `${queued(task)} (${task.key}) is to start: the captain pressed Start on its card. It starts by itself once your turn ends. Change it before that only where the captain's own words ask for it.`,
  ),
  'start-model-unconfirmed': kindWords(
    { task: wakeTask, named: z.string() },
    ({ task, named }) =>
      `${aboutTask(task)}, which you started, is running now, with no model recorded, so ${named} is not confirmed.`,
  ),
  'dead-wait': kindWords({ task: wakeKeyedTask, on: closedWait }, ({ task, on }) =>
    [
      `${queuedByKey(task)} waits on ${on.key} "${on.title}", which was ${on.closed}, so its wait can never end;`,
      `the dead edge is blocks ${on.key} -> ${task.key}.`,
    ].join(' '),
  ),
  'reasoning-wait': kindWords(reasoningWait, ({ task, requested, empty, pictures, served }) => {
    const wait = reasoningWaitWords(requested, empty, pictures);
    const now = served === undefined ? 'the default model' : `a ${served} model`;
    return `${aboutTask(task)} needs a ${requested} model and ${wait} unless you say otherwise, and ${now} could serve it now.`;
  }),
  'model-wait': kindWords(
    { task: wakeTask, why: z.string() },
    ({ task, why }) => `${aboutTask(task)} waits, and starts by itself once a model can take it. ${why}`,
  ),
  'system-wait': kindWords(
    {
      task: wakeKeyedTask,
      required: z.array(system).readonly(),
      computers: z.array(computer).readonly(),
    },
    ({ task, required, computers }) => {
      const systems = required.map((name) => SYSTEM_WORDS[name]).join(' or ');
      const there = computers.map(({ name, system }) => `${name} runs ${SYSTEM_WORDS[system]}`).join(', ');
      return (
        `${queuedByKey(task)} requires ${systems}, and no computer runs it: ${there}. ` +
        `No room or reading ends this wait: it starts once a computer that runs ${systems} is paired and in reach, ` +
        'or once what it requires changes (update_task placement_requirements).'
      );
    },
  ),
  'nothing-merged': kindWords(
    { task: wakeKeyedTask, waits: z.array(closedWait).readonly() },
    ({ task: { id, key, title }, waits }) => {
      const closed = waits.map((wait) => `${wait.key} "${wait.title}" (${wait.closed})`).join(', ');
      return (
        `${OPERATIONAL} queued side-effect task ${id} ${key} "${title}" stays unstarted: every task it waits on closed with nothing merged ` +
        `(${closed}), so nothing has shipped for its outside action to tell.`
      );
    },
  ),
};

/** Told once for each task that a wait can never end on. */
export function deadWaitWake(task: WakeKeyedTask, on: WakeKeyedTask, closed: string): TypedWake {
  return { facts: { kind: 'dead-wait', task, on: { ...on, closed } }, once: `dead-wait:${on.id}` };
}

/** Told once for the same systems, in whatever order they are required. */
// Waits for crewmates on other computers.
export function systemWaitWake(
  task: WakeKeyedTask,
  required: readonly System[],
  computers: readonly z.infer<typeof computer>[],
): TypedWake {
  const once = `system-wait:${required.toSorted().join('+')}`;
  return { facts: { kind: 'system-wait', task, required, computers }, once };
}

/** Each wait with how it closed; one without a reason was done. A wait that moves makes another wake. */
export function nothingMergedWake(
  task: WakeKeyedTask,
  waits: readonly (WakeKeyedTask & { readonly closed?: string | null | undefined })[],
): TypedWake {
  const closed = waits.map((wait) => ({ ...wait, closed: wait.closed ?? 'done' }));
  const ids = waits.map(({ id }) => id).toSorted();
  return { facts: { kind: 'nothing-merged', task, waits: closed }, once: `nothing-merged:${ids.join(',')}` };
}

function takenModelWords({ model, unavailable }: z.infer<z.ZodObject<typeof takenModel>>): string {
  return (
    model + (unavailable === undefined ? ', as the captain asked.' : `: ${unavailable} was not available.`)
  );
}

function reasoningWaitWords(level: string, empty: boolean, pictures: boolean): string {
  const until = 'so no quota reset will start it; it waits until';
  const place = `is placed at ${level} in Settings → Intelligence → Models`;
  if (empty) return `no model is placed at ${level}, ${until} one ${place}`;
  if (pictures)
    return `none there reads the pictures it carries, ${until} a model that reads pictures ${place}`;
  return `none has quota right now; it waits on the ${level} quota reset`;
}

function queued({ id, title }: { readonly id: string; readonly title: string }): string {
  return `${OPERATIONAL} queued task ${id} "${title}"`;
}

function queuedByKey({ id, key, title }: WakeKeyedTask): string {
  return `${OPERATIONAL} queued task ${id} ${key} "${title}"`;
}
