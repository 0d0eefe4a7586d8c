/*
 * Turns the entries of a task's conversations into the lines that a crewmate's tab shows, and
 * joins them with what only the task's events tell. `ConversationReadings` feeds the entries to a
 * `Replay` that it can go on with at the next look, so that just the new ones are added. Steers
 * found in prompts are marked off in a `SentLines`, which the answer then asks for the rest. Those
 * and the aborted turns are merged in by time at each answer. A single call in full is looked up
 * in the conversations, without the replay.
 */
import type { CrewCallWhole, CrewLine, CrewTranscript } from '../../../shared/records/crewTranscript.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import type { TaskEvent } from '../../../shared/records/taskEvent.ts';
import { timelineEventIdentity } from '../../../shared/records/timeline.ts';
import { redactObserveText } from '../../common/redactObserveText.ts';
import type { ToolCall, ToolResult } from '../../session/records/completedCalls.ts';
import { inTimeOrder } from '../timelineOrder.ts';
import { ConversationReadings } from './conversationReadings.ts';
import { blockOf, cutOffResult, shownCall, shownResult, wholeCall } from './crewCalls.ts';
import { callRef, type KeptSessions } from './keptSessions.ts';
import { ownWords, SentLines, senderOf } from './sentLines.ts';
import type { StoryLine } from './sessionStory.ts';

/**
 * `sent` is the same object that `replay` takes prompts apart with. Its marks move on while lines
 * are added, and `unread` tells the truth only because both share it.
 */
interface ReplaySoFar {
  readonly steers: readonly TaskEvent[];
  readonly sent: SentLines;
  readonly replay: Replay;
}

/** Reads a crewmate's conversations as its tab shows them: while it works, and as a replay once its task is closed. */
export class CrewTranscripts {
  readonly #sessions: Pick<KeptSessions, 'call' | 'read'>;
  readonly #readings: ConversationReadings<ReplaySoFar>;

  constructor(sessions: Pick<KeptSessions, 'call' | 'read'>) {
    this.#sessions = sessions;
    this.#readings = new ConversationReadings(sessions, ({ replay }, line, conversation) =>
      replay.add(conversation, line),
    );
  }

  of(task: TaskRecord, events: readonly TaskEvent[], closed: boolean): Promise<CrewTranscript> {
    const steers = events.filter(({ kind }) => kind === 'steered');
    return this.#readings.read(task, {
      begin: () => {
        const sent = new SentLines(steers);
        return { steers, sent, replay: new Replay(sent) };
      },
      // A prompt that was read before its steer was recorded has to be read again.
      goesOn: (soFar) => isSameList(soFar.steers, steers),
      // Queued steers and stops are worked out at each look and never enter the replay. At equal
      // times the replay's lines come first, since the sort is stable and theirs is the first
      // list. Once the task is closed, an unread steer is still shown, but no longer as queued.
      answer: ({ sent, replay }) => {
        const unread = sent.unread().map((steer) => sentLine(steer, timelineEventIdentity(steer), !closed));
        return { lines: inTimeOrder(replay.linesNow(closed), inTimeOrder(unread, events.flatMap(stopOf))) };
      },
    });
  }

  /** The whole of a call whose result names this reference; nothing once its conversation is gone. */
  async call(task: TaskRecord, ref: string): Promise<CrewCallWhole | undefined> {
    const called = await this.#sessions.call(task, ref);
    return called && wholeCall(called);
  }
}

/** Events are only ever added. */
function isSameList(before: readonly TaskEvent[], now: readonly TaskEvent[]): boolean {
  // Enough for a list that only grows: going from one steer to two changes the length, and the
  // replay begins anew. Two empty lists are the same, as both ids are undefined.
  return before.length === now.length && before.at(-1)?.id === now.at(-1)?.id;
}

interface OpenCall {
  readonly call: ToolCall;
  /** Where its line stands. */
  readonly place: number;
}

/** Puts the lines of a crewmate's conversations together. */
class Replay {
  /**
   * Lines are added at the end or replaced where they stand, never removed or moved, because
   * `#calls` holds indexes into this list.
   */
  #lines: CrewLine[] = [];
  readonly #sent: SentLines;
  readonly #begun = new Set<string>();
  /**
   * The words of each conversation's first prompt. The same text in a later prompt, of whichever
   * conversation, is shown as a brief again.
   */
  readonly #briefs = new Set<string>();
  readonly #calls = new Map<string, OpenCall>();

  constructor(sent: SentLines) {
    this.#sent = sent;
  }

  add(conversation: string, line: StoryLine): void {
    const { id: entry, at } = line;
    const place = { id: `${conversation}:${entry}`, ...(at !== undefined && { at }) };
    switch (line.kind) {
      case 'prompt':
        this.#addPrompt(conversation, line.text, place);
        return;
      case 'said':
        this.#lines.push({ ...place, kind: 'said', text: redactObserveText(line.text) });
        return;
      case 'call':
        // The length before the push is the index that the line is about to get, so this has to
        // come first.
        this.#calls.set(callRef(conversation, line.call), { call: line.call, place: this.#lines.length });
        this.#lines.push({ ...place, kind: 'tool', ...shownCall(line.call), result: null });
        return;
      case 'result':
        this.#answer(callRef(conversation, line.result), line.result);
        return;
      case 'failed':
        this.#fail({ ...place, kind: 'failed', text: redactObserveText(line.text) });
        return;
      case 'shortened':
        this.#lines.push({ ...place, kind: 'shortened' });
    }
  }

  /** A conversation begins with the task's brief, which is served again where a turn failed before it was read. */
  #addPrompt(conversation: string, prompt: string, place: Pick<CrewLine, 'id' | 'at'>): void {
    // The calls have to be ended before the map is emptied, since their places are read from it. A
    // result that comes after this prompt finds no open call and is passed over.
    this.#lines = this.#withEndedCalls();
    this.#calls.clear();
    const isFirst = !this.#begun.has(conversation);
    this.#begun.add(conversation);
    for (const [index, part] of this.#sent.partsOf(prompt).entries()) {
      // One prompt can become several lines, each with an id of its own: three parts of entry `e5`
      // in conversation `c1` get `c1:e5`, `c1:e5/1` and `c1:e5/2`.
      const id = index === 0 ? place.id : `${place.id}/${index}`;
      if (part.kind === 'steer') {
        // The prompt's time replaces the steer's, which stays only where the prompt names none.
        // `id` is repeated last because `place` carries the id of the first part.
        this.#lines.push({ ...sentLine(part.steer, id, false), ...place, id });
        continue;
      }
      const { kind, text } = part;
      if (kind === 'words' && isFirst) this.#briefs.add(text);
      this.#lines.push(
        this.#briefs.has(text)
          ? { ...place, id, kind: 'brief', text }
          : { ...place, id, kind: 'sent', from: 'app', text, queued: false },
      );
    }
  }

  /** The lines as they stand. In a closed task nothing runs any more. */
  linesNow(closed: boolean): readonly CrewLine[] {
    return closed ? this.#withEndedCalls() : this.#lines;
  }

  /** Whatever still runs when the next prompt is read has ended without a result. */
  #withEndedCalls(): CrewLine[] {
    if (this.#calls.size === 0) return this.#lines;
    // A copy, since showing a closed task must not end the calls in the replay itself: they stay
    // open there, and a result read later can still fill them in.
    const lines = [...this.#lines];
    for (const [ref, { place }] of this.#calls) {
      const line = lines[place];
      if (line?.kind === 'tool') lines[place] = { ...line, result: cutOffResult(ref) };
    }
    return lines;
  }

  #answer(ref: string, result: ToolResult): void {
    const open = this.#calls.get(ref);
    if (open === undefined) return;
    this.#calls.delete(ref);
    const line = this.#lines[open.place];
    if (line?.kind !== 'tool') return;
    const { id, at } = line;
    const block = blockOf(open.call, result);
    // Either way the outcome stands where the call was made, not where its result came. A block
    // keeps only the id and time of the tool line.
    this.#lines[open.place] = block
      ? { id, ...(at !== undefined && { at }), kind: 'block', ...block }
      : { ...line, result: shownResult(ref, result) };
  }

  /** A runtime that tries again by itself writes each failure down. */
  #fail(line: CrewLine & { readonly kind: 'failed' }): void {
    const last = this.#lines.at(-1);
    const isRepeat = last?.kind === 'failed' && last.text === line.text;
    // Only a neighbour is replaced: failures `A`, `A`, `B`, `A` leave `A`, `B`, `A`, the first
    // with the id and time of the second entry. At the list's length `splice` removes nothing and
    // appends.
    this.#lines.splice(isRepeat ? -1 : this.#lines.length, 1, line);
  }
}

function sentLine(steer: TaskEvent, id: string, queued: boolean): CrewLine {
  const { at, actor } = steer;
  return {
    id,
    at,
    kind: 'sent',
    from: senderOf(actor),
    text: redactObserveText(ownWords(steer)),
    queued,
  };
}

function stopOf(event: TaskEvent): readonly CrewLine[] {
  const { kind, at, actor, data } = event;
  if (kind !== 'interrupted' || data?.effect !== 'aborted-turn') return [];
  return [{ id: timelineEventIdentity(event), at, kind: 'stopped', by: senderOf(actor) }];
}
