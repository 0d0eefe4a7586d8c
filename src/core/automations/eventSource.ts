import type { AutomationEventFilter } from '../../shared/records/automation.ts';
import type { TaskRecord } from '../../shared/records/task.ts';

/** Something that happened outside. Its words are strangers' words. */
export interface OutsideEvent {
  readonly id: string;
  readonly title: string;
}

/** A kind of event that a source tells. */
export interface OutsideEventKind {
  /** Such as "workflow_run_failed". */
  readonly event: string;
  /** What people call one of them. */
  readonly label: string;
  /** How often it is looked at. */
  readonly everyMinutes: number;
  /** What can narrow it, the required ones first. */
  readonly filters: readonly {
    readonly id: string;
    readonly label: string;
    readonly required: boolean;
    /** What counts where it is left out. */
    readonly defaultValue?: string;
  }[];
}

/** What came since a place. `lost` says that the source no longer knows it, and tells from now on. */
export interface OutsideEvents {
  /** The oldest first. */
  readonly events: readonly OutsideEvent[];
  readonly place: string;
  readonly lost?: true;
}

export interface LookFrom {
  readonly place?: string | undefined;
  readonly filter: AutomationEventFilter;
  /** The end of what goes on at the first look counts too: a hold mostly waits for just that. */
  readonly underWay: boolean;
}

/** Tells what happens in one outside service, for rules and for holds. */
export interface EventSource {
  /** Such as "github". */
  readonly integration: string;
  readonly name: string;
  readonly kinds: readonly OutsideEventKind[];
  /** The label of the fence around its words, and for how many days they may be kept where that has an end. */
  readonly words: { readonly label: string; readonly keptDays?: number };
  /** Whether the captain is signed in there. */
  isConnected(): boolean;
  /** Why these filters can't narrow an event; nothing when they can. */
  refuses(filter: AutomationEventFilter): string | undefined;
  /** Reads on from a place; without one it answers where to begin, and no events. Throws why it can't look. */
  look(event: string, from: LookFrom): Promise<OutsideEvents>;
  /** What narrows an event to a task's project, or to its branch; throws why nothing does. */
  filterOf(task: TaskRecord, itsOwn: boolean): AutomationEventFilter;
}
