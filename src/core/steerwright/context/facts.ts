import type { Card } from '../../../shared/cards/card.ts';
import { onStage } from '../../../shared/cards/stack.ts';
import type { CardMessage, PastCard } from '../../../shared/cards/thread.ts';
import { excerpt } from '../../../shared/common/cutText.ts';
import { childrenOf, type HtmlNode, isElement, parseHtml, textOf } from '../../../shared/common/html.ts';
import { currentLanguage, languageForModels } from '../../../shared/i18n/language.ts';
import type { AskRecord } from '../../../shared/records/ask.ts';
import type { QuotaSnapshotView } from '../../../shared/records/quota.ts';
import { type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import { CAPTAIN_COMMAND } from '../../../shared/records/through.ts';
import { isFeedbackRequest } from '../../../shared/words/feedbackRequest.ts';
import { isUnsafeDataReader } from '../../tasks/readerWords.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { RESTART_REPLAY_NOTE } from '../../wakes/renderWake.ts';
import { aboutPastCard, aboutTask, projectFilterLine, visibleCardHint } from './pointers.ts';

/** One entry of a fact that is told row by row, its own id among its fields. */
export type FactRow = Readonly<Record<string, string | number | boolean>>;

/** What the context reads of the cards. */
export interface ContextCards {
  snapshot(): readonly Card[];
  shown(cardId: string): Card | undefined;
  past(cardId: string): PastCard | undefined;
  captainResolutionsSince(
    since: number,
    limit: number,
  ): readonly {
    readonly card: Pick<Card, 'id' | 'taskId' | 'title'>;
    readonly action: { readonly label: string };
  }[];
  readonly threads: {
    threadActivitySince(
      since: number,
    ): readonly { readonly card: Pick<Card, 'id' | 'taskId'>; readonly messages: readonly CardMessage[] }[];
  };
}

export interface ContextSources {
  readonly now: () => number;
  readonly tasks: Pick<TaskService, 'get' | 'projects' | 'taskCardClicksSince' | 'graph'>;
  readonly cards: ContextCards;
  /** The registered projects, each with its `repo_id`. */
  readonly repos: () => ReadonlyMap<string, FactRow>;
  /** The crew's started tasks by their ids. */
  readonly crew: () => ReadonlyMap<string, FactRow>;
  /** The captain's open messages with their work, by the messages' ids. */
  readonly openThreads: () => ReadonlyMap<string, FactRow>;
  readonly quota: () => QuotaSnapshotView | undefined;
  /** The rules of work that stand, by how they are named. */
  readonly directions?: () => ReadonlyMap<string, FactRow>;
  /** What stands on the captain's rails. */
  readonly surfaces?: () => string;
}

/** What the captain had in view when they wrote the newest message of a turn. */
export interface MessagePlace {
  /** The project that the windows are filtered to, or "all". */
  readonly project?: string | undefined;
  readonly onPhone?: boolean | undefined;
  /** The task whose record the message was written on. */
  readonly taskId?: string | undefined;
  readonly visibleCardId?: string | undefined;
  readonly pastCardId?: string | undefined;
  /** The messages of the turn; some may stand in the thread of a card. */
  readonly messages?:
    | readonly (Pick<AskRecord, 'text' | 'typedUnder'> & Partial<Pick<AskRecord, 'through'>>)[]
    | undefined;
  /** A picture of the message could not be kept. */
  readonly picturesDropped?: boolean | undefined;
  /** A turn that the app's end cut off had begun with some of what this one serves. */
  readonly replayed?: boolean | undefined;
}

/** A fact that stands until it changes: told whole, or row by row. */
export type StandingFact = string | ReadonlyMap<string, FactRow>;

const THREAD_LINE_LIMIT = 120;
const REPLY_LIMIT = 40;
const CARD_DIGEST_LIMIT = 200;
const RESOLUTIONS_LIMIT = 20;
const MINUTES_IN_HOUR = 60;

/** What a turn is told beside a message that begins with the feedback command. */
const FEEDBACK_REQUEST_NOTE =
  'This message is feedback on Ambrovex itself. Have a crewmate write it up with the skill feedback-report, as work of no project, and give it the words and the key of the task that they are about, if any. ' +
  'Only the user submits it, on a card of the app: never say that it was filed.';
const PICTURES_DROPPED =
  'the message came with pictures that could not be kept, so you see none of them: say so';

/** What a conversation is told once, and again where it changes. */
export function standingFacts(sources: ContextSources): ReadonlyMap<string, StandingFact> {
  const { repos, crew, openThreads, quota, cards, surfaces, directions } = sources;
  return readEach<StandingFact>({
    repos,
    crew,
    quota: () => quotaLine(quota()),
    open_threads: openThreads,
    standing_directions: () => directions?.(),
    'your-surfaces': () => surfaces?.(),
    open_cards: () =>
      new Map(
        cards
          .snapshot()
          .filter(onStage)
          .map((card) => withoutStrangersWords(sources, card))
          .map(({ id, title, body }) => {
            return [id, { card_id: id, title, says: excerpt(plainText(body), CARD_DIGEST_LIMIT) }];
          }),
      ),
  });
}

/** What every turn is told of the captain, and what this turn's newest message points at. */
export function momentFacts(
  sources: ContextSources,
  place: MessagePlace,
  since: number,
): ReadonlyMap<string, string | readonly string[]> {
  const { cards, now } = sources;
  const { visibleCardId, replayed } = place;
  const visible = () => (visibleCardId === undefined ? undefined : cards.shown(visibleCardId));
  const facts = readEach<string | readonly string[]>({
    replay: () => (replayed ? RESTART_REPLAY_NOTE : undefined),
    captain_language: () => languageForModels(currentLanguage()),
    captain_time_zone: () => timeZoneLine(now()),
    project_filter: () => projectFilterOf(sources, place),
    visible_card_hint: () => {
      const card = visible();
      return card && visibleCardHint(withoutStrangersWords(sources, card));
    },
    about: () => aboutOf(sources, place, visible()),
    captain_resolutions: () => {
      const resolutions = captainResolutions(sources, since);
      return resolutions.length === 0 ? undefined : resolutions;
    },
    thread_activity: () => {
      const activity = cards.threads
        .threadActivitySince(since)
        .map((active) => threadLine(active, readerOf(sources, active.card) !== undefined));
      if (activity.length === 0) return undefined;
      return ['thread activity since your last turn', ...activity].join('\n');
    },
  });
  return new Map([...facts, ...messageFacts(sources, place)]);
}

/** What the words of messages leave out: the cards in whose threads they were written, and pictures that are lost. */
export function messageFacts(
  sources: Pick<ContextSources, 'cards' | 'tasks'>,
  { messages = [], picturesDropped }: MessagePlace,
): ReadonlyMap<string, string | readonly string[]> {
  const { cards } = sources;
  return readEach<string | readonly string[]>({
    replied_under: () => {
      const replies = messages.flatMap(({ text, typedUnder }) => {
        const card = typedUnder && (cards.shown(typedUnder.cardId) ?? cards.past(typedUnder.cardId));
        return card
          ? `"${excerpt(text, REPLY_LIMIT)}": card ${card.id} "${titleFor(sources, card)}", message ${typedUnder.line}`
          : [];
      });
      return replies.length === 0 ? undefined : replies;
    },
    sent_through: () => {
      const sent = messages.filter(({ through }) => through);
      if (sent.length === 0) return undefined;
      const quoted = sent.map(({ text }) => `"${excerpt(text, REPLY_LIMIT)}"`).join(', ');
      return `${quoted}: ${CAPTAIN_COMMAND}, the captain's own command, which they or a program of theirs ran`;
    },
    pictures: () => (picturesDropped ? PICTURES_DROPPED : undefined),
    feedback: () =>
      messages.some(({ text }) => isFeedbackRequest(text)) ? FEEDBACK_REQUEST_NOTE : undefined,
  });
}

/** Stands for the label of a choice that strangers may have worded. */
const SOME_CHOICE = 'one of its choices';

type Told = Pick<ContextSources, 'tasks'>;

/** The task of the card where it reads strangers' words: they may have worded whatever its crewmate shows. */
function readerOf({ tasks }: Told, { taskId }: Pick<Card, 'taskId'>): TaskRecord | undefined {
  const task = taskId === undefined ? undefined : tasks.get(taskId);
  return task && isUnsafeDataReader(task) ? task : undefined;
}

/** The card's title, or whose card it is where strangers may have worded that. */
function titleFor(sources: Told, card: Pick<Card, 'taskId' | 'title'>): string {
  const reader = readerOf(sources, card);
  return reader ? `A card of ${taskHandle(reader)}, which reads words strangers can write` : card.title;
}

function withoutStrangersWords<Shown extends Card | PastCard>(sources: Told, card: Shown): Shown {
  if (readerOf(sources, card) === undefined) return card;
  const actions = card.actions.map((action) => ({ ...action, label: SOME_CHOICE }));
  return { ...card, title: titleFor(sources, card), body: '', actions };
}

/** Reads each fact by itself: what can't be read keeps none of the others from being told. */
function readEach<Fact>(
  readers: Readonly<Record<string, () => Fact | undefined>>,
): ReadonlyMap<string, Fact> {
  const facts = new Map<string, Fact>();
  for (const [name, read] of Object.entries(readers)) {
    try {
      const fact = read();
      if (fact !== undefined) facts.set(name, fact);
    } catch (error) {
      console.error(`[steerwright] A turn is not told "${name}":`, error);
    }
  }
  return facts;
}

function projectFilterOf({ tasks }: ContextSources, { project, onPhone }: MessagePlace): string | undefined {
  if (project === undefined) return undefined;
  if (project === 'all') return projectFilterLine(project);
  const found = tasks.projects.get(project) ?? tasks.projects.byKey(project);
  return found && projectFilterLine({ key: found.key, name: found.name, ...(onPhone && { onPhone }) });
}

function aboutOf(
  sources: ContextSources,
  { taskId, pastCardId }: MessagePlace,
  visible: Card | undefined,
): string | undefined {
  const { tasks, cards } = sources;
  const named = taskId === undefined ? undefined : tasks.get(taskId);
  if (named) return aboutTask(named, 'record');
  const onScreen = visible?.taskId === undefined ? undefined : tasks.get(visible.taskId);
  if (onScreen) return aboutTask(onScreen, 'card');
  const past = pastCardId === undefined ? undefined : cards.past(pastCardId);
  return past && aboutPastCard(withoutStrangersWords(sources, past));
}

const CLICKED: Readonly<Record<string, string>> = {
  'stop-task': 'dropped it (Drop task)',
  'drop-task': 'dropped it (Drop task)',
  'close-done': 'closed it (Close as done)',
};

/** What the captain chose on cards and did with tasks since then, each in one line. */
function captainResolutions(sources: ContextSources, since: number): readonly string[] {
  const { cards, tasks } = sources;
  const choices = cards.captainResolutionsSince(since, RESOLUTIONS_LIMIT).map(({ card, action }) => {
    const chosen = readerOf(sources, card) ? SOME_CHOICE : `"${action.label}"`;
    return `card ${card.id} "${titleFor(sources, card)}": chose ${chosen}`;
  });
  const clicks = tasks.taskCardClicksSince(since).flatMap(({ taskId, operation }) => {
    const task = tasks.get(taskId);
    if (task === undefined) return [];
    const replacedBy = operation === 'start-again' ? tasks.graph.replacementOf(taskId) : undefined;
    const replacement = replacedBy === undefined ? undefined : tasks.get(replacedBy);
    const did = replacement
      ? `started it again as ${taskHandle(replacement)} (Start again)`
      : (CLICKED[operation] ?? `pressed ${operation}`);
    return `${taskHandle(task)} "${task.title}": ${did}`;
  });
  return [...choices, ...clicks].slice(-RESOLUTIONS_LIMIT);
}

/** Of a reader's thread only what the captain and the steerwright wrote is told: the rest stands with its task, as data. */
function threadLine(
  { card, messages }: ReturnType<ContextCards['threads']['threadActivitySince']>[number],
  isReaders: boolean,
): string {
  const lines = messages.map(({ who, text, notes = [] }) => {
    if (isReaders && who !== 'captain' && who !== 'steerwright') return `${who}: wrote a line`;
    const pointed = notes.map(({ line, excerpt: part }) =>
      isReaders ? 'pointed at a part' : `${line ?? 'pointed at'}: "${part}"`,
    );
    return `${who}: ${[excerpt(text, THREAD_LINE_LIMIT), ...pointed].filter((part) => part !== '').join(' ')}`;
  });
  return `- card ${card.id} ${lines.join('; ')}`;
}

/** What is left of each account's allowance: the window with the least of it bounds the account. */
function quotaLine(reading: QuotaSnapshotView | undefined): string | undefined {
  if (reading === undefined) return undefined;
  const accounts = reading.providers.flatMap(({ provider, accountLabel, windows }) => {
    const left = windows.flatMap(({ percentRemaining }) => percentRemaining ?? []);
    if (left.length === 0) return [];
    const name = accountLabel === undefined ? provider : `${provider}/${accountLabel.toLowerCase()}`;
    return `${name} ${Math.floor(Math.min(...left))}%`;
  });
  return accounts.length === 0 ? 'unknown' : accounts.join('; ');
}

/** The zone with its offset at that moment, as "Europe/Berlin (UTC+01:00)". */
function timeZoneLine(now: number): string {
  const ahead = -new Date(now).getTimezoneOffset();
  const digits = (amount: number) => String(Math.trunc(amount)).padStart(2, '0');
  const minutes = Math.abs(ahead);
  const offset = `${digits(minutes / MINUTES_IN_HOUR)}:${digits(minutes % MINUTES_IN_HOUR)}`;
  return `${Intl.DateTimeFormat().resolvedOptions().timeZone} (UTC${ahead < 0 ? '-' : '+'}${offset})`;
}

const UNREAD_ELEMENTS: ReadonlySet<string> = new Set(['script', 'style', 'template']);

/** The words of a card's body, without its markup. */
function plainText(body: string): string {
  const words = (node: HtmlNode): string => {
    if (isElement(node) && UNREAD_ELEMENTS.has(node.tagName)) return '';
    return textOf(node) ?? `${childrenOf(node).map(words).join('')} `;
  };
  return parseHtml(body).map(words).join('').replace(/\s+/g, ' ').trim();
}
