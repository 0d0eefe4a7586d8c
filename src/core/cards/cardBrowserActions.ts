/*
 * Turns what a crewmate's card asks of its task's browser into an attachment on the card.
 * `withBrowser` tries three cases in order: a page to show, a button that shows the browser, and a
 * hand-off. Only the hand-off calls `requestHelp`, and `handoffActions` then rebuilds the card's
 * buttons so that one of them takes the browser over.
 */
import { SIGN_IN_ACTION, USE_SAVED_SIGN_IN_ACTION } from '../../shared/browser/signInActions.ts';
import type { OfferedSignIn, TaskBrowserFact, TaskBrowserHandle } from '../../shared/browser/taskBrowser.ts';
import type { CardAction } from '../../shared/cards/actions.ts';
import { keptLabel } from '../../shared/cards/words.ts';
import { taskBrowserOpenIt } from '../../shared/i18n/messages.ts';
import { type Said, said } from '../../shared/i18n/said.ts';
import { cardRefused } from '../tools/cardFields.ts';
import type { CardBrowserAsk, EmittedCardInput } from '../tools/crewmateToolDelegate.ts';

/** What a crewmate's card asks of its task's browser. */
export interface BrowsersOfCards {
  fact(taskId: string): TaskBrowserFact | undefined;
  requestHelp(taskId: string, request: NonNullable<CardBrowserAsk['handoff']>): TaskBrowserHandle | undefined;
  savedSignInFor(taskId: string, site: string): OfferedSignIn | undefined;
}

/**
 * The card with its way to the task's browser, which a hand-off pauses for the captain. Throws why that can't be, in words
 * for the crewmate, with nothing paused.
 */
export function withBrowser(
  taskId: string,
  card: EmittedCardInput,
  browsers: BrowsersOfCards | undefined,
): EmittedCardInput {
  const { browser: asked, ...rest } = card;
  if (!asked) return card;
  if (asked.page !== undefined) return { ...rest, attachment: { kind: 'page', taskId, path: asked.page } };
  const fact = browsers?.fact(taskId);
  // Has to come before `requestHelp`, so that this refusal leaves nothing paused. A plain button
  // passes by this check: it needs just the session and generation of the fact, even of a stopped
  // browser.
  if (asked.handoff && fact?.state === 'stopped') {
    throw cardRefused("this task's browser has stopped, so there is nothing to hand over.");
  }
  if (!asked.handoff) {
    if (!fact) throw cardRefused('this task has had no browser that a button could show.');
    const { session, generation } = fact;
    const label = asked.button ?? taskBrowserOpenIt();
    return { ...rest, attachment: { kind: 'browser', label, taskId, session, generation } };
  }
  const handle = browsers?.requestHelp(taskId, asked.handoff);
  if (!browsers || !handle) throw cardRefused('this task has no browser to hand over.');
  // The site that the crewmate named wins over the one in the fact, which was read before help was
  // requested.
  const site = asked.handoff.site ?? (fact?.site || '');
  const offer = asked.handoff.signIn ? browsers.savedSignInFor(taskId, site) : undefined;
  return {
    ...rest,
    actions: handoffActions(card.actions, asked.handoff.signIn === true, offer),
    attachment: { kind: 'browser', label: taskBrowserOpenIt(), taskId, ...handle, handoff: true },
  };
}

/**
 * The crewmate's own choices, one of which takes the browser over, and the sign-in that is kept for the site. The crewmate
 * never learns that one is.
 */
export function handoffActions(
  declared: readonly CardAction[],
  isSignIn: boolean,
  offer: OfferedSignIn | undefined,
): readonly CardAction[] {
  const own = declared.length > 0 ? declared : [appAction(SIGN_IN_ACTION, takesWords(isSignIn))];
  // The first match wins: with A as the default and B already opening the browser, B takes over.
  // As `own` holds at least one choice, the last one is there to fall back on.
  const taking =
    own.find(takesOver) ??
    own.find(({ id }) => id === SIGN_IN_ACTION) ??
    own.find((action) => action.default) ??
    own.at(-1);
  // The others lose their `default`, because the taking choice gets it below and the card must not
  // end up with two.
  const others = own.filter((action) => action !== taking).map(({ default: _, ...action }) => action);
  const takes = taking && { ...taking, default: true as const, effect: TAKES_OVER };
  if (!takes) return own;
  if (!offer) return [...others, takes];
  // Kind and target stay those of a takeover; `savedSignIn` alone tells the click to grant the
  // kept sign-in instead.
  const effect = { ...TAKES_OVER, savedSignIn: true as const };
  if (offer.failedAt === undefined) {
    const use = said('taskBrowserSavedSignIn', { site: offer.site });
    return [...others, takes, { ...appAction(USE_SAVED_SIGN_IN_ACTION, use), effect }];
  }
  // After a failure the order turns round: A, take, saved becomes A, saved, take. The taking
  // choice gets new words but keeps its id and its default.
  const again = { ...appAction(USE_SAVED_SIGN_IN_ACTION, said('taskBrowserSavedSignInFailed')), effect };
  return [...others, again, { ...takes, ...keptLabel(said('taskBrowserSignInMyself')) }];
}

const TAKES_OVER = { kind: 'open', target: 'browser' } as const;

function takesOver({ effect }: CardAction): boolean {
  return effect?.kind === 'open' && effect.target === 'browser';
}

function takesWords(isSignIn: boolean): Said {
  return isSignIn ? said('taskBrowserSignInStep') : said('taskBrowserTake');
}

function appAction(id: string, words: Said): CardAction {
  return { id, ...keptLabel(words) };
}
