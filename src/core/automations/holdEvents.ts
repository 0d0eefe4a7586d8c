import type { TaskRecord } from '../../shared/records/task.ts';
import { taskHandle } from '../../shared/records/task.ts';
import type { HoldEvents } from '../crew/holds/holds.ts';
import type { EventSources } from './eventSources.ts';
import type { Scheduler } from './scheduler.ts';

/** Has a rule of its own listen for each hold that an outside event ends sooner. */
export function holdEvents(scheduler: Scheduler, sources: EventSources): HoldEvents {
  const rulesOf = (taskId: string) =>
    scheduler.rules().filter(({ heldTask, state }) => heldTask === taskId && state !== 'completed');
  return {
    listen(held: TaskRecord, { integration, event }, on) {
      const { source } = sources.told({ integration, event });
      const filter = source.filterOf(on ?? held, on !== undefined);
      const spec = { kind: 'event', integration, event, filter } as const;
      const prompt = `Ends the hold on ${taskHandle(held)} "${held.title}".`;
      return scheduler.create(spec, prompt, true, undefined, undefined, { heldTask: held.id }).id;
    },
    async armed(ruleId) {
      // A newer hold may have taken its place, and the clock the rule away.
      if (scheduler.rule(ruleId) === undefined) return undefined;
      const armed = await scheduler.armed({ id: ruleId }).catch(() => undefined);
      return armed?.failing?.reason;
    },
    isListening(ruleId) {
      const state = scheduler.rule(ruleId)?.state;
      return state === 'enabled' || state === 'paused';
    },
    stop(taskId) {
      for (const { id } of rulesOf(taskId)) scheduler.complete(id);
    },
  };
}
