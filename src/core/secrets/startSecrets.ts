/*
 * Connects the secrets to the running app: their commands, the buttons of their cards, the closing
 * of tasks and what the last run left behind. Use, bring and enroll cards of that run are
 * withdrawn at once, while ask cards are judged after `resumeAsks` has been called, since those it
 * takes up stay. Where a history exists, a background loop then waits for the system's store to be
 * unlocked.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Card } from '../../shared/cards/card.ts';
import type { CommandPart } from '../axi/createAxi.ts';
import type { CardActions } from '../cards/cardActions.ts';
import { closedTasks } from '../tasks/closedTasks.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { ENROLL_CARD } from './approvers.ts';
import type { SecretsArea } from './createSecrets.ts';
import { SECRET_ASK_CARD } from './secretAsks.ts';
import { SECRET_BRING_CARD } from './secretBrings.ts';
import { secretOps } from './secretOps.ts';
import { SECRET_USE_CARD } from './useCard.ts';

export interface StartedSecrets extends Pick<SecretsArea, 'secrets' | 'secretsFor' | 'secretsCatalog'> {
  readonly commandsServe: (part: CommandPart) => void;
  readonly cardActions: Pick<CardActions, 'serves'>;
  readonly cards: { readonly snapshot: () => readonly Pick<Card, 'id' | 'taskId' | 'lifecycleId'>[] } & {
    readonly hostCards: { readonly withdrawHostCard: (id: string, reason: string) => void };
  };
  readonly tasks: TaskService;
  readonly closing: AsyncDisposableStack;
}

/** Serves the buttons of these cards, takes down those of the last run, and asks again for what is still missing. */
export function startSecrets(services: StartedSecrets): void {
  const { secrets, cardActions, cards, tasks, closing } = services;
  const { owner, uses, asks, brings, approvers } = secrets;
  // Without custody the crew gets no commands, but the card buttons below are served all the same.
  if (owner.isOffered) {
    services.commandsServe((taskId) => ({
      secrets: secretOps(services.secretsFor(taskId), services.secretsCatalog),
    }));
  }
  cardActions.serves(SECRET_USE_CARD, (card) => uses.cardOf(card));
  cardActions.serves(SECRET_ASK_CARD, ({ id }) => asks.cardOf(id));
  cardActions.serves(SECRET_BRING_CARD, ({ id }) => brings.cardOf(id));
  // What follows the prefix in the card's id is the key the approvers know it by.
  cardActions.serves(ENROLL_CARD, ({ id }) => approvers.cardOf(id.slice(ENROLL_CARD.length)));
  for (const card of cards.snapshot()) {
    if (!ENDED_WITH_THE_RUN.some((start) => card.id.startsWith(start))) continue;
    if (card.id.startsWith(SECRET_BRING_CARD)) brings.endedWithRun(card);
    cards.hostCards.withdrawHostCard(card.id, 'the app started again');
  }
  // `onChange` returns the function that ends the listening, and the stack calls it at closing.
  closing.defer(
    tasks.onChange((change) => {
      for (const taskId of closedTasks(change)) {
        uses.taskClosed(taskId);
        asks.taskClosed(taskId);
        brings.taskClosed(taskId);
      }
    }),
  );
  // Not awaited, and a failure is just logged, so it can't hold up the start.
  asks.resumeAsks().catch((error: unknown) => {
    console.error('[secrets] What was asked of the captain could not be taken up:', error);
  });
  for (const card of cards.snapshot()) {
    if (!card.id.startsWith(SECRET_ASK_CARD) || asks.cardOf(card.id)) continue;
    asks.endedWithRun(card);
    cards.hostCards.withdrawHostCard(card.id, 'the app started again');
  }
  if (!owner.hasHistory) return;
  // Crewmates may wait to hear what became of the last run's uses.
  const stopped = new AbortController();
  closing.defer(() => stopped.abort());
  void openOnceUnlocked(owner, stopped.signal);
}

/** After an automatic login the system's store is often locked until somebody needs it. */
export async function openOnceUnlocked(
  owner: Pick<SecretsArea['secrets']['owner'], 'ready'>,
  signal: AbortSignal,
  [first, later] = [LOOK_AFTER_MS, LOOK_AGAIN_MS],
): Promise<void> {
  // With the default waits it looks after 5 seconds, then about 60 seconds after each look. Any
  // answer but `locked` ends the loop, whether the secrets opened or not.
  for (let wait = first; ; wait = later) {
    try {
      // An abort rejects the sleep, and the `catch` ends the loop quietly; an error from `ready()`
      // ends it too.
      await sleep(wait, undefined, { signal });
      if ((await owner.ready()) !== 'locked') return;
    } catch {
      return;
    }
  }
}

/** The window and the crew come first. */
const LOOK_AFTER_MS = 5_000;
const LOOK_AGAIN_MS = 60_000;
const ENDED_WITH_THE_RUN = [SECRET_USE_CARD, SECRET_BRING_CARD, ENROLL_CARD];
