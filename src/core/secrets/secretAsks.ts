import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { z } from 'zod';
import type { Card } from '../../shared/cards/card.ts';
import { escapeCardText } from '../../shared/cards/text.ts';
import { cardOnlyFromControls } from '../../shared/i18n/messages.ts';
import { englishOf, type Said, said, saidMark, wordSaid } from '../../shared/i18n/said.ts';
import {
  type SecretAskAnswer,
  type SecretAskEnded,
  type SecretKeep,
  type SecretKeepAnswer,
  validSecretAsk,
} from '../../shared/records/secretAsk.ts';
import type { SecretEntry } from '../../shared/records/secretsView.ts';
import { isClosedTask } from '../../shared/records/task.ts';
import type { HostCard } from '../cards/hostCard.ts';
import type { HostCards } from '../cards/hostCards.ts';
import { CardChoiceUnavailableError } from '../cards/press.ts';
import { RecordFile, UnreadableRecordFileError } from '../common/recordFile.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { newReference } from './newReference.ts';
import { NOT_REACHED, type SecretsOwner } from './secretsOwner.ts';

/** How the ids of these cards begin; the rest is the task's id, or the steerwright's name, and the ask's. */
export const SECRET_ASK_CARD = 'card-secrets-ask-';
const STEERWRIGHT = 'steerwright';

const savedAskSchema = z.object({
  /** The task; absent for the steerwright. */
  asker: z.string().optional(),
  id: z.string(),
  /** Names this one ask, so that its end is told once, also over a kill. */
  asked: z.string(),
  reason: z.string(),
  how: z.string().optional(),
  fields: z.array(
    z.object({
      id: z.string(),
      name: z.string(),
      place: z.string().optional(),
      replaces: z.int().positive().optional(),
    }),
  ),
});
type SavedAsk = z.infer<typeof savedAskSchema>;
type AskField = SavedAsk['fields'][number];

const savedAsksSchema = z.array(savedAskSchema);
export const SECRET_ASKS_FILE = 'secret-asks.json';

interface WaitingAsk extends SavedAsk {
  /** Spent by the first save, and new whenever the card is raised. It is never written down here. */
  pass: string;
  /** Names the other choice, which saves nothing. */
  declinePass: string;
  isSaving: boolean;
}

export interface SecretAsksHost {
  readonly owner: SecretsOwner;
  readonly tasks: Pick<TaskService, 'get'>;
  readonly hostCards: Pick<HostCards, 'raiseHostCard' | 'withdrawHostCard'>;
  readonly file: string;
  /** Has the system ask the person to open its store. */
  readonly unlock: () => Promise<boolean>;
  readonly tell: (asker: string | undefined, ended: SecretAskEnded, once: string) => void;
}

/** What agents ask the captain to save. They hear that it was saved, and never what. */
export class SecretAsks {
  readonly #host: SecretAsksHost;
  readonly #saved: RecordFile<readonly SavedAsk[]>;
  readonly #waiting = new Map<string, WaitingAsk>();

  constructor(host: SecretAsksHost) {
    this.#host = host;
    this.#saved = new RecordFile<readonly SavedAsk[]>(host.file, savedAsksSchema, []);
  }

  /** Raises a card for what isn't saved yet. Anything but names and words refuses the ask whole. */
  async askToKeep(asker: string | undefined, input: unknown): Promise<SecretAskAnswer> {
    const { id, reason, how, secrets } = validSecretAsk(input);
    const { owner } = this.#host;
    if (!owner.isOffered) {
      return {
        ask: id,
        state: 'unavailable',
        help: 'This computer keeps no secrets. Ask the user for another way.',
      };
    }
    const known = this.#waiting.get(keyOf(asker, id));
    if (known) return { ask: id, state: 'waiting' };
    const opened = await owner.ready(true);
    // Whatever the captain typed could not be kept.
    if (typeof opened === 'string' && opened !== 'locked') {
      return { ask: id, state: 'unavailable', help: NOT_REACHED };
    }
    // A locked store tells nothing of what it holds. The captain's Save opens it.
    const entries = typeof opened === 'string' ? [] : opened.secrets.list();
    const found = secrets.map(({ name, place }) => entryFor(entries, name, place));
    if (found.every((entry) => entry !== undefined)) {
      return { ask: id, state: 'kept', secrets: found.map(keptOf) };
    }
    const fields = secrets.map(({ name, place }, index): AskField => {
      const replaces = found[index]?.version;
      return {
        id: `s${index + 1}`,
        name,
        ...(place !== undefined && { place }),
        ...(replaces !== undefined && { replaces }),
      };
    });
    this.#wait({
      ...(asker !== undefined && { asker }),
      id,
      asked: randomUUID(),
      reason,
      ...(how && { how }),
      fields,
    });
    this.#save();
    return { ask: id, state: 'waiting' };
  }

  /** Save, with the values as they stood in the card's fields. A pass saves once. */
  async keep({ pass, values }: SecretKeep): Promise<SecretKeepAnswer> {
    const ask = [...this.#waiting.values()].find((one) => one.pass === pass);
    if (!ask || ask.isSaving) return refused('secretsAskGone');
    const { owner, tasks } = this.#host;
    const task = ask.asker === undefined ? undefined : tasks.get(ask.asker);
    if (ask.asker !== undefined && (!task || isClosedTask(task))) {
      this.#end(ask, { ask: ask.id, state: 'withdrawn', why: englishOf(said('secretsAskTaskClosed')) });
      return refused('secretsAskTaskClosed');
    }
    const typed = new Map(values.map(({ field, value }) => [field, value]));
    if (!ask.fields.every(({ id }) => typed.get(id))) return refused('secretsAskEmpty');
    ask.isSaving = true;
    try {
      let opened = await owner.ready(true);
      if (opened === 'locked' && (await this.#host.unlock())) opened = await owner.ready(true);
      if (typeof opened === 'string') return refused('secretsWordsUnavailable');
      // It was withdrawn, or refused, while the store was opened.
      if (this.#waiting.get(keyOf(ask.asker, ask.id)) !== ask) return refused('secretsAskGone');
      const { secrets } = opened;
      for (const { id, name, place } of ask.fields) {
        const value = Buffer.from(typed.get(id) ?? '');
        const ref = () =>
          entryFor(secrets.list(), name, place)?.ref ?? newReference(name, secrets.takenReferences());
        const facts = { label: name, environment: place, discoverable: true };
        const saved = await secrets.put(ref, facts, value).finally(() => value.fill(0));
        if (typeof saved === 'string') return refused('secretsWordsUnavailable');
      }
    } catch {
      // Its words may quote what was being saved.
      console.error('[secrets] A secret could not be saved.');
      return refused('secretsWordsUnavailable');
    } finally {
      ask.isSaving = false;
    }
    this.#end(ask, { ask: ask.id, state: 'kept' });
    return { kept: true };
  }

  /** A choice by its id. It carries no values, so it can end an ask and never save one. */
  decide(choice: string): void {
    const ask = [...this.#waiting.values()].find(({ declinePass }) => declinePass === choice);
    if (ask && !ask.isSaving) this.#end(ask, { ask: ask.id, state: 'not-kept' });
  }

  /** The asker's own second thought, of which nobody needs to hear. */
  cancelAsk(asker: string | undefined, id: string): boolean {
    const ask = this.#waiting.get(keyOf(asker, id));
    if (!ask || ask.isSaving) return false;
    this.#forget(ask);
    return true;
  }

  /** Raises the cards of the last run again, each under a new pass, and ends those that need nobody any more. */
  async resumeAsks(): Promise<void> {
    const { owner, tasks } = this.#host;
    const saved = this.#saved.read();
    if (saved.length === 0 || !owner.isOffered) return;
    // The passes of the last run's cards are gone, so nobody may meet one.
    const resumed = saved.map((ask) => this.#wait(ask));
    const opened = await owner.ready();
    const entries = typeof opened === 'string' ? [] : opened.secrets.list();
    for (const ask of resumed) {
      if (this.#waiting.get(keyOf(ask.asker, ask.id)) !== ask) continue;
      const task = ask.asker === undefined ? undefined : tasks.get(ask.asker);
      const isKept = ask.fields.every(({ name, place, replaces }) => {
        const entry = entryFor(entries, name, place);
        return entry !== undefined && entry.version > (replaces ?? 0);
      });
      if (ask.asker !== undefined && (!task || isClosedTask(task))) this.#forget(ask);
      else if (isKept) this.#end(ask, { ask: ask.id, state: 'kept' });
    }
    this.#save();
  }

  /** A card of the last run for which nothing was written down: a kill came in between, or the file was spoiled. */
  endedWithRun({ id, taskId, lifecycleId }: Pick<Card, 'id' | 'taskId' | 'lifecycleId'>): void {
    const task = taskId === undefined ? undefined : this.#host.tasks.get(taskId);
    if (taskId !== undefined && (!task || isClosedTask(task))) return;
    const ask = id.slice(SECRET_ASK_CARD.length + keyOf(taskId, '').length);
    const ended = { ask, state: 'withdrawn', why: 'the app started again. Ask once more' } as const;
    this.#host.tell(taskId, ended, lifecycleId ?? id);
  }

  /** The asks of a task that has closed go with it. */
  taskClosed(taskId: string): void {
    for (const ask of [...this.#waiting.values()]) if (ask.asker === taskId) this.#forget(ask);
  }

  cardOf(cardId: string): HostCard | undefined {
    const ask = [...this.#waiting.values()].find((one) => cardIdOf(one) === cardId);
    return ask && this.#card(ask);
  }

  #wait(saved: SavedAsk): WaitingAsk {
    const ask = { ...saved, pass: randomUUID(), declinePass: randomUUID(), isSaving: false };
    this.#waiting.set(keyOf(ask.asker, ask.id), ask);
    this.#host.hostCards.raiseHostCard(this.#card(ask));
    return ask;
  }

  #end(ask: WaitingAsk, ended: SecretAskEnded): void {
    // A kill in between has the next start look at the ask again, and tell nobody twice.
    this.#host.tell(ask.asker, ended, ask.asked);
    this.#forget(ask);
  }

  #forget(ask: WaitingAsk): void {
    this.#waiting.delete(keyOf(ask.asker, ask.id));
    this.#host.hostCards.withdrawHostCard(cardIdOf(ask), 'ended');
    this.#save();
  }

  #save(): void {
    const asks = [...this.#waiting.values()].map(
      ({ pass: _, declinePass: __, isSaving: ___, ...saved }) => saved,
    );
    try {
      this.#saved.write(asks);
    } catch (error) {
      if (!(error instanceof UnreadableRecordFileError)) throw error;
      // It held requests alone, and those that still stand are written now.
      rmSync(this.#host.file, { force: true });
      this.#saved.write(asks);
    }
  }

  #card(ask: WaitingAsk): HostCard {
    const { asker, reason, how, fields, pass, declinePass } = ask;
    const isOne = fields.length === 1;
    const task = asker === undefined ? undefined : this.#host.tasks.get(asker);
    return {
      id: cardIdOf(ask),
      title: secretAskTitle(fields),
      meta: task?.title ?? englishOf(said('secretsCardMeta')),
      ...(asker !== undefined && ({ taskId: asker, answeredBy: 'crewmate' } as const)),
      body: [
        `<p>${escapeCardText(reason)}</p>`,
        how ? saidMark(said(isOne ? 'secretsAskHowOne' : 'secretsAskHowMany'), 'h3') : '',
        how ? `<p>${escapeCardText(how)}</p>` : '',
      ].join(''),
      secretForm: { kind: 'fields', fields },
      actions: [
        {
          id: pass,
          label: said(isOne ? 'secretsAskSaveOne' : 'secretsAskSaveMany'),
          default: true,
          // The window sends the values by a request of their own. A choice has none, and must leave the card up.
          press: () => {
            throw new CardChoiceUnavailableError(cardOnlyFromControls());
          },
        },
        {
          id: declinePass,
          label: said('secretsAskDecline'),
          declines: true,
          press: () => ({ afterwards: () => this.decide(declinePass) }),
        },
      ],
    };
  }
}

export function secretAskTitle(fields: readonly Pick<AskField, 'name' | 'replaces'>[]): Said {
  const [{ name = '' } = {}, ...others] = fields;
  const replaces = fields.every((field) => field.replaces !== undefined);
  if (others.length === 0) return said(replaces ? 'secretsAskTitleReplace' : 'secretsAskTitleOne', { name });
  return said(replaces ? 'secretsAskTitleReplaceMany' : 'secretsAskTitleMany', { count: fields.length });
}

/** Hidden entries are the app's own, and as unknown to an asker as none at all. */
function entryFor(
  entries: readonly SecretEntry[],
  name: string,
  place: string | undefined,
): SecretEntry | undefined {
  return entries.find(
    ({ label, environment }) => label === name && (environment || undefined) === (place || undefined),
  );
}

function keptOf({ ref, label, environment, version }: SecretEntry) {
  return { ref, name: label, version, ...(environment !== undefined && { place: environment }) };
}

function refused(
  message: 'secretsAskGone' | 'secretsAskTaskClosed' | 'secretsAskEmpty' | 'secretsWordsUnavailable',
) {
  return { kept: false, words: wordSaid(said(message)) ?? '' };
}

function keyOf(asker: string | undefined, id: string): string {
  return `${asker ?? STEERWRIGHT}-${id}`;
}

function cardIdOf({ asker, id }: Pick<SavedAsk, 'asker' | 'id'>): string {
  return SECRET_ASK_CARD + keyOf(asker, id);
}
