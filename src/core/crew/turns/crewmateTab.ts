/*
 * Serves what a task's tab reads: pages of its transcript, the text being written now, and one
 * call in full. A page joins the recorded lines with the captain's lines still waiting in the
 * inbox, which come last and are marked as queued. The joined list is then cut by line id, either
 * backwards from a known line or forwards from the last one seen. The class keeps nothing between
 * calls, so each page is worked out anew.
 */
import type {
  CrewCallWhole,
  CrewLine,
  CrewLive,
  CrewPage,
  CrewPageAsk,
} from '../../../shared/records/crewTranscript.ts';
import { isClosedTask } from '../../../shared/records/task.ts';
import type { TaskEvent } from '../../../shared/records/taskEvent.ts';
import { redactObserveText } from '../../common/redactObserveText.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { CrewLiveText } from '../../tasks/transcript/crewLiveText.ts';
import type { CrewTranscripts } from '../../tasks/transcript/crewTranscripts.ts';
import { factsOf } from '../../wakes/wakeWords.ts';

/** How many lines are read at a time. */
const PAGE_LINES = 80;
/** Whoever is further behind reads the newest page anew. */
const BEHIND_MAX = 5 * PAGE_LINES;

export interface CrewmateTabHost {
  readonly tasks: Pick<TaskService, 'resolve' | 'timeline'>;
  readonly inbox: Pick<InboxStore, 'allFor' | 'inFlight'>;
  readonly transcripts: Pick<CrewTranscripts, 'call' | 'of'>;
  readonly liveText: Pick<CrewLiveText, 'read'>;
}

/** What a task's Crewmate tab shows. */
export class CrewmateTab {
  readonly #host: CrewmateTabHost;

  constructor(host: CrewmateTabHost) {
    this.#host = host;
  }

  async page(reference: string, asked: CrewPageAsk = {}): Promise<CrewPage> {
    const { tasks, transcripts } = this.#host;
    const task = tasks.resolve(reference);
    if (task === undefined) return { lines: [], after: null };
    const events = tasks.timeline(task.id);
    // Read in the same step as the timeline, before the wait for the transcript. If it were read
    // after, a line that a turn took meanwhile could be missing from both.
    const onItsWay = this.#onItsWay(task.id, events);
    const { lines } = await transcripts.of(task, events, isClosedTask(task));
    return pageOf([...lines, ...onItsWay], asked);
  }

  live(reference: string, since: number | null): CrewLive {
    // A reference that resolves to no task is looked up as it stands.
    return this.#host.liveText.read(this.#host.tasks.resolve(reference)?.id ?? reference, since);
  }

  async call(reference: string, ref: string): Promise<CrewCallWhole | null> {
    const task = this.#host.tasks.resolve(reference);
    return (task && (await this.#host.transcripts.call(task, ref))) ?? null;
  }

  /** The captain's lines that the running turn has yet to take: the task's timeline has them only then. */
  #onItsWay(taskId: string, events: readonly TaskEvent[]): readonly CrewLine[] {
    const { inbox } = this.#host;
    // Ids of the inbox rows that the timeline already names. Without this check such a line could
    // show twice, once as recorded and once as queued.
    const told = new Set(events.map(({ data }) => data?.row));
    return [...inbox.inFlight(taskId), ...inbox.allFor(taskId)].flatMap((row) => {
      // Rows that hold something other than a line from this tab give undefined and are left out.
      const said = factsOf(row, 'crewmate-tab-line');
      if (said === undefined || told.has(row.id)) return [];
      const text = redactObserveText(said.words);
      return {
        id: `lane:${row.id}`,
        at: row.createdAt,
        kind: 'sent',
        from: 'captain',
        text,
        queued: true,
      } as const;
    });
  }
}

/**
 * With 500 lines, a before at index 200 gives 120 to 199. A since at index 450 gives 451 to 499,
 * while one at index 50 is 450 behind, over the bound of 400, and gives the newest 80. A null
 * since means that nothing was seen yet and gives all lines if there are at most 399. An id that
 * is no longer found, or no since at all, also gives the newest 80.
 */
function pageOf(lines: readonly CrewLine[], { before, since }: CrewPageAsk): CrewPage {
  const placeOf = (id: string) => lines.findIndex((line) => line.id === id);
  const end = before === undefined ? -1 : placeOf(before);
  if (end !== -1) return stretch(lines, end - PAGE_LINES, end);
  const seen = typeof since === 'string' ? placeOf(since) : -1;
  const isKnown = since === null || seen !== -1;
  const isNear = isKnown && lines.length - seen <= BEHIND_MAX;
  return stretch(lines, isNear ? seen + 1 : lines.length - PAGE_LINES, lines.length);
}

function stretch(lines: readonly CrewLine[], from: number, to: number): CrewPage {
  // Near the beginning from is negative, and slice would count that from the end.
  const start = Math.max(0, from);
  // The id just before the stretch tells the reader where it joines on; null means that it starts
  // at the very first line.
  return { lines: lines.slice(start, to), after: lines[start - 1]?.id ?? null };
}
