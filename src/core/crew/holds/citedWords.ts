import { z } from 'zod';
import { mergeEffectOf } from '../../../shared/cards/actions.ts';
import type { PastCard } from '../../../shared/cards/thread.ts';
import { standingOverride } from '../../../shared/records/holdOverride.ts';
import { type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import { CREWMATE_TAB_VIA, type TaskEvent } from '../../../shared/records/taskEvent.ts';
import { choiceWords } from '../../../shared/words/allowances.ts';
import { OVERRIDE_REFUSED } from '../../../shared/words/holds.ts';
import type { CardService } from '../../cards/cardService.ts';
import type { CardStore } from '../../storage/cards/cardStore.ts';
import type { TaskService } from '../../tasks/taskService.ts';

/** Cites the words on which the task's override rests already. */
export const STANDING_WORDS_FROM = 'standing';

/** Words of the captain's that are on the record. */
export type Citation =
  | {
      readonly ok: true;
      readonly words: string;
      /** They are a click to merge, which approves that one merge and nothing else. */
      readonly mergeClick?: true;
    }
  | { readonly ok: false; readonly text: string };

/** Where a line's own words stand in what the crewmate was served. */
const ownWordsSchema = z.object({ from: z.number(), to: z.number() });

export interface CitedWordsHost {
  readonly tasks: Pick<TaskService, 'get' | 'timeline'>;
  readonly cards: Pick<CardService, 'past' | 'stored'>;
  readonly cardStore: Pick<CardStore, 'captainInput' | 'messages'>;
}

/**
 * The captain's own words from where they stand: one of the task's cards, by its id, its Crewmate tab, or the override that
 * stands. A part of the task `partOf` may name that one's cards too.
 */
export function citedCaptainWords(
  host: CitedWordsHost,
  task: TaskRecord,
  source: string,
  partOf?: string,
): Citation {
  const from = source.trim();
  const key = taskHandle(task);
  if (from === STANDING_WORDS_FROM) {
    const standing = standingOverride(task.delivery, task.delivery?.headSha);
    const none = `No override stands on ${key} at this version, so there are no recorded words of the captain's to name more holds with.`;
    return standing ? { ok: true, words: standing.words } : refused(none);
  }
  if (from === CREWMATE_TAB_VIA) {
    const words = host.tasks.timeline(task.id).flatMap(typedInTab).at(-1);
    const none = `The record holds no words the captain typed in ${key}'s Crewmate tab.`;
    return words === undefined ? refused(none) : { ok: true, words };
  }
  const card = host.cards.stored(from);
  if (card === undefined) return refused(`There is no card "${from}".`);
  const isParents = partOf !== undefined && partOf === task.parentId && card.taskId === partOf;
  if (card.taskId !== task.id && !isParents)
    return refused(`Card "${card.title}" (${from}) is not ${key}'s.`);
  return (
    latestOn(host, from) ?? refused(`The captain said and chose nothing on card "${card.title}" (${from}).`)
  );
}

/** The captain's reply on a card or their choice there, whichever came last. */
function latestOn({ cards, cardStore }: CitedWordsHost, cardId: string): Citation | undefined {
  const reply = cardStore
    .messages(cardId)
    .flatMap(({ id, who, at }) => {
      const words = who === 'captain' ? (cardStore.captainInput(id)?.text.trim() ?? '') : '';
      return words === '' ? [] : { words, at };
    })
    .at(-1);
  const past = cards.past(cardId);
  const chosen = past && chosenOn(past);
  if (past && chosen && past.ending.at >= (reply?.at ?? 0)) {
    const isMerge = mergeEffectOf(chosen) !== undefined;
    return { ok: true, words: choiceWords(chosen.label, past.title), ...(isMerge && { mergeClick: true }) };
  }
  return reply && { ok: true, words: reply.words };
}

function chosenOn({ ending, actions }: PastCard) {
  if (ending.how !== 'chose' || ending.by !== 'captain') return undefined;
  return actions.find(({ id }) => id === ending.actionId);
}

function typedInTab({ kind, text, data }: TaskEvent): readonly string[] {
  if (kind !== 'steered' || data?.via !== CREWMATE_TAB_VIA) return [];
  const own = ownWordsSchema.safeParse(data.words).data;
  const words = text.slice(own?.from, own?.to).trim();
  return words === '' ? [] : [words];
}

function refused(why: string): Citation {
  return { ok: false, text: `${OVERRIDE_REFUSED} ${why}` };
}
