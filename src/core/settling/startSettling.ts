/*
 * Sets settling going when the app starts, and wires the buttons on cards to it. Settles left
 * pending are resumed before the followers, the checks and the comment pass are started, and the
 * card handlers come last. What has to end with the app is deferred to `services.closing`. All
 * ways to merge from a card share one click function.
 */
import type { TaskRecord } from '../../shared/records/task.ts';
import { isAnswerTask } from '../cards/answerTasks.ts';
import type { CardActions } from '../cards/cardActions.ts';
import { TICK_PERIOD_MS } from '../clock/ticker.ts';
import type { Runbooks } from '../runbooks/runbooks.ts';
import type { MergeCardParts } from './cards/createMergeCards.ts';
import { followMergeCards, type MergeCardsFollow } from './cards/followMergeCards.ts';
import { mergeClick } from './cards/mergeClick.ts';
import { returnRefused } from './cards/returnedCards.ts';
import { type ChecksStart, startChecks } from './checks/startChecks.ts';
import { resumePendingSettles } from './closing/resume.ts';
import { CHANGE_COMMENTS, ChangeComments } from './comments/changeComments.ts';
import { followMerges, type MergesFollow } from './merging/followMerges.ts';
import { followAssessments } from './reviews/followAssessments.ts';
import type { SettleServiceHost } from './settleServiceHost.ts';

export interface StartedSettling extends MergesFollow, MergeCardsFollow, ChecksStart {
  readonly settling: SettleServiceHost;
  readonly mergeCardParts: MergeCardParts;
  readonly cardActions: Pick<CardActions, 'carriesOut'>;
  readonly runbooks: Pick<Runbooks, 'wakes'>;
}

/** Takes up what the last run left, and has the captain's choices on cards settle work. */
export function startSettling(services: StartedSettling): void {
  const { settling, mergeCardParts, cardActions } = services;
  resumePendingSettles(settling);
  followMerges(settling, services);
  services.closing.defer(followAssessments(settling));
  startChecks(settling, services);
  // The wakes are handed over as a function, so the comment pass can ask for the present set and
  // is not bound to the one at start.
  const comments = new ChangeComments(settling, () => services.runbooks.wakes().has(CHANGE_COMMENTS));
  services.closing.defer(
    services.ticker.register(CHANGE_COMMENTS, TICK_PERIOD_MS, (now) => comments.pass(now)),
  );
  followMergeCards(settling, mergeCardParts, services);
  const merges = mergeClick(settling, mergeCardParts.held);
  cardActions.carriesOut('merge', merges);
  cardActions.carriesOut('request_merge', merges);
  cardActions.carriesOut('settle', (click) => {
    const { taskId = '' } = click.card;
    const { effect, label } = click.action;
    const task = settling.tasks.get(taskId);
    // An empty answer leaves nothing to run alongside or afterwards: the action settles nothing,
    // or its task is not known.
    if (effect?.kind !== 'settle' || task === undefined) return {};
    const { mode, proceedWithOpen = false } = effect;
    if (mode === 'merge') return merges(click);
    const ask = { actor: 'captain', confirm: true, proceedWithOpen } as const;
    // Only a land has an `alongside` part. It keeps the same `ask` that `afterwards` settles with,
    // so both agree on `proceedWithOpen`.
    return {
      ...(mode === 'land' && { alongside: () => settling.settles.keepAsked(taskId, mode, ask) }),
      afterwards: async () => {
        if (mode === 'done') await closeAsDone(settling, task, `The captain chose "${label}".`);
        else {
          const outcome = await settling.settles.reportCardSettle(taskId, mode, ask);
          // A refused land may have to give its card back, but not while the sessions are closing
          // down.
          if (mode === 'land' && !settling.crew.sessions.isClosing)
            returnRefused(settling, click.card.id, outcome);
        }
      },
    };
  });
}

/**
 * The close is started here and its promise handed on unawaited, so that `wakeOnceSettled` can
 * follow it to its end. The reason differs for an answer task, which counts as answered and not as
 * finished.
 */
async function closeAsDone(settling: SettleServiceHost, { id }: TaskRecord, evidence: string): Promise<void> {
  const { tasks, doneCloses, settles } = settling;
  const why = isAnswerTask(tasks, id) ? 'answered' : 'finished';
  await settles.wakeOnceSettled(id, 'done', doneCloses.close(id, { actor: 'captain', why, evidence }));
}
