/*
 * Gathers a task's events, other tasks' events that concern it, card observations, card messages
 * and tool calls into one time-ordered list. `entries`, `expand` and `sources` gather anew at each
 * call, while `read` gathers once and pages through that list by cursor. The lists behind recent
 * cursors are shared state: `expand` falls back on them for entries that a fresh gathering no
 * longer has. `sources` turns the same list into plain data and passes words that may quote the
 * crewmate through the marking for agents.
 */
import { randomUUID } from 'node:crypto';
import type { Card } from '../../shared/cards/card.ts';
import { type TaskRecord, taskHandle } from '../../shared/records/task.ts';
import type { ConcernedEvent, TaskEvent } from '../../shared/records/taskEvent.ts';
import {
  type TimelineContent,
  type TimelineEntry,
  type TimelineExpansion,
  type TimelineReading,
  type TimelineSource,
  timelineEventIdentity,
} from '../../shared/records/timeline.ts';
import type { CardStore } from '../storage/cards/cardStore.ts';
import { dataToldToAgents, toldToAgents } from './readerWords.ts';
import type { TaskService } from './taskService.ts';
import { inTimeOrder } from './timelineOrder.ts';
import { actionWords, wholeCall } from './transcript/crewCalls.ts';
import { callRef, type KeptSessions } from './transcript/keptSessions.ts';

export interface TaskTimelineHost {
  readonly tasks: Pick<TaskService, 'get' | 'graph' | 'timeline'>;
  readonly cards: Pick<CardStore, 'forTask' | 'messages' | 'observations'>;
  readonly sessions: Pick<KeptSessions, 'call' | 'read'>;
}

export interface TimelinePage {
  readonly limit?: number;
  /** The one that the page before came with. */
  readonly cursor?: string;
}

/** An entry with what its source keeps beside the words. */
interface Gathered {
  readonly entry: TimelineEntry;
  readonly at?: number;
  /**
   * Undefined for messages and calls; `expand` reads a call's details from its session instead.
   */
  readonly data: unknown;
}

interface Place {
  readonly taskId: string;
  /** Everything that there was when the first page was read. */
  readonly reading: readonly Gathered[];
  /**
   * Index in `reading` of the first entry not yet given out.
   */
  readonly next: number;
}

const PAGE_ENTRIES = 50;
/** How many places to read on from are remembered, the newest. */
const MOST_PLACES = 64;

/**
 * Everything that is recorded of one task, whoever keeps it, as one list. It is put together at each read; a reading in
 * pages keeps its list to the end, since the record grows and folds meanwhile.
 */
export class TaskTimeline {
  readonly #host: TaskTimelineHost;
  /**
   * Kept in memory in the order the cursors were made. Reading from a cursor does not use it up,
   * so the same page can be asked for again until the place is pushed out.
   */
  readonly #places = new Map<string, Place>();

  constructor(host: TaskTimelineHost) {
    this.#host = host;
  }

  async entries(taskId: string): Promise<readonly TimelineEntry[]> {
    return (await this.#gather(taskId)).map(({ entry }) => entry);
  }

  async read(taskId: string, { limit = PAGE_ENTRIES, cursor }: TimelinePage = {}): Promise<TimelineReading> {
    const place =
      cursor === undefined
        ? { taskId, reading: await this.#gather(taskId), next: 0 }
        : this.#places.get(cursor);
    // An unknown cursor gives no place, so its task id is undefined and differs too; one check
    // covers both that and another task's cursor.
    if (place?.taskId !== taskId) throw new Error('That timeline cursor is not one this reader gave.');
    const { reading, next } = place;
    // At least one entry per page, so that a limit of 0 or less can't hand out cursors that never
    // advance. With 10 entries and a limit of 4 the pages are 0–3, 4–7 and 8–9; the last `end` is
    // 12, which is past the list, so no cursor follows.
    const end = next + Math.max(1, limit);
    return {
      entries: reading.slice(next, end).map(({ entry }) => entry),
      ...(end < reading.length && { cursor: this.#remember({ ...place, next: end }) }),
    };
  }

  /** Everything that is kept of an entry, also of one that was folded since it was read. */
  async expand(taskId: string, entryId: string): Promise<TimelineExpansion> {
    // Aliases count as well, so the identity of a task event that was merged into a card's
    // observation still leads to that entry.
    const isAsked = ({ entry }: Gathered) => entry.id === entryId || entry.aliases.includes(entryId);
    const held = [...this.#places.values()].flatMap((place) =>
      place.taskId === taskId ? place.reading : [],
    );
    // The fresh list wins. A held one helps only while one of its cursors is still remembered;
    // after that a folded entry is gone.
    const found = (await this.#gather(taskId)).find(isAsked) ?? held.find(isAsked);
    if (found === undefined) return { status: 'gone' };
    const { content } = found.entry;
    if (content.kind !== 'call') return { status: 'available', content, data: found.data };
    // A held entry may outlive its task, and a session may no longer have the call. Either way the
    // answer is `gone`, even though the entry itself was found.
    const task = this.#host.tasks.get(taskId);
    const called = task && (await this.#host.sessions.call(task, content.ref.id));
    return called ? { status: 'available', content, data: wholeCall(called) } : { status: 'gone' };
  }

  /** The same history as plain data, for an agent that reads the task. */
  async sources(taskId: string): Promise<readonly Readonly<Record<string, unknown>>[]> {
    return (await this.#gather(taskId)).map(({ entry, data }) => {
      const { at, content, links } = entry;
      const { what, by, text, ref } = content;
      const card = links.find((link) => link.rel === 'card');
      // The task that the record belongs to, which for a concerned event is not the one being
      // read.
      const owner = this.#host.tasks.get(ref.taskId);
      // Left undefined for words that can't come from the crewmate, so the captain's own messages
      // are told without an author to mark them for.
      const author = mayQuoteCrewmate(content) ? owner : undefined;
      // A call may have no time; the owner's last update stands in for the marking, but `at`
      // itself stays out of the result.
      const readAt = at ?? owner?.updatedAt ?? 0;
      return {
        ...(at !== undefined && { at: new Date(at).toISOString() }),
        ...(content.kind === 'call' ? { kind: 'call', tool: what } : { kind: what }),
        by,
        text: toldToAgents(author, text, readAt),
        ...(owner && owner.id !== taskId && { from: taskHandle(owner) }),
        ...(card && { card: card.cardId }),
        ...(isFilled(data) && { data: dataToldToAgents(author, data, readAt) }),
      };
    });
  }

  #remember(place: Place): string {
    const cursor = randomUUID();
    this.#places.set(cursor, place);
    // A Map yields its keys in the order they were added, so the oldest place goes first. The new
    // one is last: with 65 places one is dropped, and it is never the cursor about to be returned.
    for (const oldest of this.#places.keys()) {
      if (this.#places.size <= MOST_PLACES) break;
      this.#places.delete(oldest);
    }
    return cursor;
  }

  async #gather(taskId: string): Promise<readonly Gathered[]> {
    const { tasks, cards } = this.#host;
    const task = tasks.get(taskId);
    if (task === undefined) return [];
    // Sessions are read first because that is the only step that waits. Waiting between the reads
    // below could let a choice show up in the cards and be missing from the events, or the
    // reverse.
    const calls = await this.#calls(task);
    // Without a pause from here on, so that all of it stood at one moment.
    const events = tasks.timeline(taskId);
    // Events without an observation all share the key `undefined`, which is harmless because
    // lookups use the id of an observation.
    const choices = new Map(events.map((event) => [event.data?.observation, event]));
    const shown = cards.forTask(taskId);
    const observed = shown.map((card) => this.#observed(task, card, choices));
    // Identities of the events already told by an observation; the next line leaves those out so
    // that a choice isn't listed twice.
    const entryOf = new Set(observed.flat().flatMap(({ entry }) => entry.aliases));
    const own = events.filter((event) => !entryOf.has(timelineEventIdentity(event))).map(ownEvent);
    const concerned = tasks.graph.concerning(taskId).map(concernedEvent);
    const said = shown.map((card) => this.#said(task, card));
    return inTimeOrder(own, ...observed, ...said, concerned, calls);
  }

  /** A choice is recorded by its card and by the task; where the task's line names the card's, the two are one. */
  #observed(task: TaskRecord, card: Card, choices: ReadonlyMap<unknown, TaskEvent>): readonly Gathered[] {
    // The task's line is preferred for the text since it says what was chosen, as in "Pick one:
    // One"; without it the card's title has to do.
    return this.#host.cards.observations(card.id).map(({ id, kind, actor, recordedAt, payload, offerId }) => {
      const event = choices.get(id);
      return gathered(
        'card-observation',
        { id: `card-observation:${id}`, aliases: event ? [timelineEventIdentity(event)] : [], card: card.id },
        { kind: 'observation', what: kind, by: actor, text: event?.text ?? card.title },
        {
          ...{ taskId: task.id, id, at: recordedAt },
          // What a revision of the card has to name.
          data: kind === 'offer' ? { ...payload, revision: offerId } : payload,
        },
      );
    });
  }

  /**
   * The entry id carries a prefix to keep it apart from other sources, while the reference keeps
   * the message's bare id.
   */
  #said(task: TaskRecord, card: Card): readonly Gathered[] {
    return this.#host.cards
      .messages(card.id)
      .map(({ id, who, text, at }) =>
        gathered(
          'card-message',
          { id: `card-message:${id}`, card: card.id },
          { kind: 'message', what: 'message', by: who, text },
          { taskId: task.id, id: String(id), at },
        ),
      );
  }

  async #calls(task: TaskRecord): Promise<readonly Gathered[]> {
    const calls: Gathered[] = [];
    for await (const { conversation, lines } of this.#host.sessions.read(task)) {
      for (const line of lines) {
        if (line.kind !== 'call') continue;
        // This goes into the entry's reference, and `expand` hands it back to the sessions to find
        // the call again.
        const id = callRef(conversation, line.call);
        const { at } = line;
        calls.push(
          gathered(
            'crew-call',
            { id: `crew-call:${id}` },
            { kind: 'call', what: line.call.tool, by: 'crewmate', text: actionWords(line.call) },
            { taskId: task.id, id, ...(at !== undefined && { at }) },
          ),
        );
      }
    }
    return calls;
  }
}

/**
 * The id is built by the same function that fills the aliases of observations. `#gather` compares
 * the two, so they must stay alike.
 */
function ownEvent(event: TaskEvent): Gathered {
  const { id, taskId, at, kind, actor, text, data } = event;
  return gathered(
    'task-event',
    { id: timelineEventIdentity(event) },
    { kind: 'event', what: kind, by: actor, text },
    { taskId, id: String(id), at, data },
  );
}

/**
 * Only the links change, and an own event has none to lose. The reference still names the task
 * where the event was written.
 */
function concernedEvent(event: ConcernedEvent): Gathered {
  const { entry, ...own } = ownEvent(event);
  const { taskId, relation } = event;
  return { ...own, entry: { ...entry, links: [{ rel: 'concern', taskId, relation }] } };
}

function gathered(
  source: TimelineSource,
  {
    id,
    aliases = [],
    card,
  }: { readonly id: string; readonly aliases?: readonly string[]; readonly card?: string },
  content: Omit<TimelineContent, 'ref'>,
  kept: { readonly taskId: string; readonly id: string; readonly at?: number; readonly data?: unknown },
): Gathered {
  // The time is left out altogether when unknown, both beside the entry and within it, and isn't
  // set to undefined or 0.
  const time = kept.at === undefined ? {} : { at: kept.at };
  const ref = { source, taskId: kept.taskId, id: kept.id };
  const links = card === undefined ? [] : [{ rel: 'card', cardId: card } as const];
  return { ...time, data: kept.data, entry: { id, aliases, links, ...time, content: { ...content, ref } } };
}

/** The lines of the app and of the captain's choices that quote what the crewmate said or showed. */
const QUOTING: ReadonlySet<string> = new Set(['card_raised', 'card_resolved', 'turn_failed']);

/**
 * Observations count whoever acted: even when the captain chose, the text may be the card's title,
 * which the crewmate may have written.
 */
function mayQuoteCrewmate({ kind, what, by }: TimelineContent): boolean {
  return by === 'crewmate' || kind === 'observation' || QUOTING.has(what);
}

/**
 * Null, undefined, plain values and empty objects or lists are not filled, so `sources` gives no
 * `data` for them.
 */
function isFilled(data: unknown): boolean {
  return typeof data === 'object' && data !== null && Object.keys(data).length > 0;
}
