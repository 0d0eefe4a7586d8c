import type { AutomationEvent, AutomationSpec } from '../../shared/records/automation.ts';
import type { EventSource, OutsideEventKind } from './eventSource.ts';

export type EventSpec = Extract<AutomationSpec, { kind: 'event' }>;

interface ToldEvent {
  readonly source: EventSource;
  readonly kind: OutsideEventKind;
}

/** Every service that tells what happens in it. Rules and holds read this one list. */
export class EventSources {
  readonly #own: readonly EventSource[];
  readonly #connectable: () => readonly EventSource[];

  /** `connectable` come and go. Where one has the id of the app's own, that stays. */
  constructor(own: readonly EventSource[], connectable: () => readonly EventSource[] = () => []) {
    this.#own = own;
    this.#connectable = connectable;
  }

  /** What a rule can listen to now. */
  listenable(): readonly AutomationEvent[] {
    return this.#connected().flatMap(({ integration, name, kinds }) =>
      kinds.map(({ event, label, everyMinutes: every, filters }) => ({
        ...{ integration, integrationName: name, event, label, every },
        filters: filters.map((filter) => ({ ...filter })),
      })),
    );
  }

  /** The source of an event, connected or not: a rule outlives a sign-in. */
  find({ integration, event }: Pick<EventSpec, 'integration' | 'event'>): ToldEvent | undefined {
    const source = this.#sources.find((one) => one.integration === integration);
    const kind = source?.kinds.find((one) => one.event === event);
    return source && kind && { source, kind };
  }

  /** The same for a new rule, which something connected has to tell. */
  told(spec: Pick<EventSpec, 'integration' | 'event'>): ToldEvent {
    const found = this.find(spec);
    if (found?.source.isConnected()) return found;
    throw new Error(`Nothing connected tells "${spec.event}" from "${spec.integration}".`);
  }

  get #sources(): readonly EventSource[] {
    const isOwn = (source: EventSource) =>
      this.#own.some(({ integration }) => integration === source.integration);
    return [...this.#own, ...this.#connectable().filter((source) => !isOwn(source))];
  }

  #connected(): readonly EventSource[] {
    return this.#sources.filter((source) => source.isConnected());
  }
}

/** What an event rule waits for, as lists say it. */
export function eventWords({ source, kind }: ToldEvent, { filter = {} }: EventSpec): string {
  const narrowed = Object.values(filter).join(', ');
  return `${kind.label} on ${source.name}${narrowed === '' ? '' : `: ${narrowed}`}`;
}
