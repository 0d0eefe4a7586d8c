/*
 * Turns each integration that has something to tell into an event source. The list is built anew
 * at each call, and a look is passed on to the integrations service with its answer reshaped.
 */
import type { IntegrationsService } from '../integrations/integrationsService.ts';
import type { EventSource } from './eventSource.ts';

/** What the integrations tell that are connected now: each is a source for as long as it is. */
export function integrationEvents(
  integrations: Pick<IntegrationsService, 'look' | 'telling'>,
): readonly EventSource[] {
  return integrations.telling().map(({ id, name, words, events }) => ({
    integration: id,
    name,
    words,
    kinds: events.map(({ name: event, label, every, filters = [] }) => ({
      ...{ event, label, everyMinutes: every },
      filters: filters
        .map(({ name: filter, label: named, required = false, defaultValue }) => ({
          ...{ id: filter, label: named, required },
          ...(defaultValue !== undefined && { defaultValue }),
        }))
        .toSorted((one, other) => Number(other.required) - Number(one.required)),
    })),
    // True for as long as this list is current; a caller learns of a lost connection by asking for
    // the list again.
    isConnected: () => true,
    refuses: () => undefined,
    async look(event, { place, filter }) {
      const { cursor, items, lost } = await integrations.look(id, event, place, filter);
      const told = items.map((item) => ({ id: item.id, title: item.summary }));
      return { events: told, place: cursor, ...(lost && { lost }) };
    },
    // Nothing here links a task to an integration's items, so a filter for a task's own events is
    // refused and any other is empty.
    filterOf(task, itsOwn) {
      if (!itsOwn) return {};
      throw new Error(`${name} can't tell what belongs to ${task.key} "${task.title}". Leave the task out.`);
    },
  }));
}
