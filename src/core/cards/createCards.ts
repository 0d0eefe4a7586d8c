/*
 * Builds the card services over what already exists and wires them to each other and to parts that
 * are built after them. The card service and the card actions call one another, and both reach the
 * later parts through `later`, which is called here from within callbacks and not while the wiring
 * is set up. Clicks for a task's browser pass through `CardBrowserClicks`, which hands steering on
 * to the crew's readers. The captain's choices, closes and typed words go out through two listener
 * lists that are returned with the services.
 */
import type { Card } from '../../shared/cards/card.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { Attachments } from '../attachments/attachments.ts';
import type { OverflowFiles } from '../attachments/overflow.ts';
import type { CaptainHands } from '../browser/captain/captainHands.ts';
import type { TaskBrowsers } from '../browser/taskBrowsers.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { Listeners } from '../common/listeners.ts';
import type { AppPaths } from '../common/paths.ts';
import type { CoreEventBus } from '../events.ts';
import type { HostCapabilities } from '../host.ts';
import type { CardStore } from '../storage/cards/cardStore.ts';
import type { AppDatabase } from '../storage/database.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { closeAnsweredTask } from './answerTasks.ts';
import type { CaptainWords } from './captainWords.ts';
import { CardActions, type CrewCardReader } from './cardActions.ts';
import type { BrowsersOfCards } from './cardBrowserActions.ts';
import { type BrowsersOfClicks, CardBrowserClicks } from './cardBrowserClicks.ts';
import { CardDrafts } from './cardDrafts.ts';
import type { ChangeOnCards } from './cardHost.ts';
import type { ReplyReader } from './cardReplies.ts';
import { CardService } from './cardService.ts';
import { type CompletionCards, CrewmateCards } from './crewmateCards.ts';
import { KeptCardFiles } from './keptFiles.ts';
import { PutOffs } from './putOffs.ts';

/**
 * Everything here has to exist before `createCards` runs, in contrast to `CardsAwaits`, which is
 * asked for on use.
 */
export interface CardsGround {
  readonly host: Pick<HostCapabilities, 'mediaProbe'>;
  readonly db: AppDatabase;
  readonly paths: AppPaths;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly tasks: TaskService;
  readonly cardStore: CardStore;
  readonly inbox: Pick<InboxStore, 'enqueue'>;
  readonly overflow: OverflowFiles;
  readonly attachments: Attachments;
  /**
   * Undefined where tasks have no browsers; the browser action is then not registered.
   */
  readonly taskBrowsers: TaskBrowsersOfCards | undefined;
  readonly events: Pick<CoreEventBus, 'emit'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
  readonly closing: AsyncDisposableStack;
}

/** What cards do with the browsers of tasks. */
interface TaskBrowsersOfCards {
  readonly browsers: Pick<TaskBrowsers, 'fact' | 'named' | 'session'>;
  readonly hands: Pick<
    CaptainHands,
    'grantSavedSignIn' | 'requestHelp' | 'savedSignInFor' | 'takeControl' | 'withdrawHelp'
  >;
}

/** What cards need of those who are built over them. */
export interface CardsAwaits {
  /**
   * `shown` decides how the card service presents and holds cards, and `walks` gives the crewmate
   * cards their completions.
   */
  readonly mergeCardParts: { readonly shown: ChangeOnCards; readonly walks: CompletionCards };
  /** Adds what the card's buttons would send. */
  readonly writeAskSends: { readonly withCalls: (card: Card) => Card };
  /** Brings the captain's word on cards to their authors. */
  readonly steerwright: { converseAboutCard: ReplyReader };
  readonly crewCardReaders: CrewCardReader;
}

/** The stack of cards, and what a choice on one sets off. */
export function createCards(ground: CardsGround, later: () => CardsAwaits) {
  const {
    host,
    db,
    paths,
    ticker,
    tasks,
    cardStore,
    inbox,
    overflow,
    attachments,
    events,
    broadcastEvent,
    closing,
  } = ground;
  /** Hear each choice and each close of the captain's, within its own write. */
  const cardResponses = new Listeners<[card: Card, how: 'choice' | 'close']>();
  /** Told of all that the captain types, wherever they do. */
  const captainWords = new Listeners<[said: CaptainWords]>();
  // Looked up anew on every call, because the merge parts may not exist yet while this function
  // runs.
  const changes = () => later().mergeCardParts.shown;
  const cards: CardService = new CardService({
    now: ticker.now,
    tasks,
    cardStore,
    // Gates are settled in both directions: the card service asks the placement to settle a task's
    // gate, and the placement reads the open gates back through `readCards` below.
    syncCaptainGate: (taskId) => tasks.placement.settleGate(taskId),
    closeAnsweredTask: (...choice) => closeAnsweredTask(tasks, ...choice),
    // The sends of the buttons are added first, so the change is applied to a card that already
    // carries them.
    withChange: (card) => changes().withChange(later().writeAskSends.withCalls(card)),
    holdsUntilMerge: (card) => changes().holdsUntilMerge(card),
    onceMerged: (card) => changes().onceMerged(card),
    reworkVerdict: (card) => changes().reworkVerdict(card),
    // `cardActions` is a constant declared further down. This callback and `isServed` may run only
    // after it is assigned; a call from within the `CardService` constructor would throw.
    crewmateCardClosed: (...closed) => cardActions.crewmateCardClosed(...closed),
    captainResponded: cardResponses.tell,
    isServed: (cardId) => cardActions.isServed(cardId),
    broadcastEvent,
    broadcastCards: (open) => events.emit('amx:cards', open),
    broadcastThread: (thread) => events.emit('amx:cards:thread', thread),
  });
  tasks.placement.readCards((taskId) => cards.gatesOf(taskId));
  // The disposal stack unwinds in reverse order, so the cards are disposed of before whatever was
  // deferred on it earlier.
  closing.defer(() => cards.dispose());
  const cardActions: CardActions = new CardActions({
    cards,
    tasks,
    broadcastEvent,
    overflow,
    attachments,
    captainWrote: captainWords.tell,
    // The order of arguments changes here: the callback gets the origin before the task, while
    // `enqueue` takes the task before the origin.
    wakeSteerwright: (wake, origin, taskId) => inbox.enqueue(STEERWRIGHT_RECIPIENT, wake, taskId, origin),
  });
  // `converseAboutCard` can be reassigned, so it is read from the steerwright at every reply and
  // not captured once.
  cardActions.steerwrightReads((reply) => later().steerwright.converseAboutCard(reply));
  const browsers = cardBrowsers(ground.taskBrowsers);
  // Built even without browsers, since the crew's steering and closing below go through it in
  // either case.
  const browserClicks = new CardBrowserClicks({
    browsers,
    steer: (click) => later().crewCardReaders.steer(click),
    // A task that is not found gets an empty title.
    taskTitle: (taskId) => tasks.get(taskId)?.title ?? '',
    tell: (text, taskId) => broadcastEvent({ type: 'steerwright_note', text, taskId }),
  });
  // The method is passed on its own, as are `closed` and `putOffs.choice` below, so these must
  // keep working without their object as `this`.
  if (browsers) cardActions.carriesOut('browser', browserClicks.click);
  cardActions.crewReads({
    // The click goes to the browser clicks first, which can pass it on through their own `steer`
    // to the crew's reader.
    steer: (click) => browserClicks.steer(click),
    reply: (reply) => later().crewCardReaders.reply(reply),
    // The browser clicks hear of a closed card before the crew's reader does, and get just the
    // first argument, while the reader gets them all.
    closed: (...closed) => {
      browserClicks.closed(closed[0]);
      later().crewCardReaders.closed(...closed);
    },
    chosen: (click) => later().crewCardReaders.chosen(click),
  });
  const putOffs = new PutOffs({ db, cards, tasks, now: ticker.now });
  cardActions.putsOff(putOffs.choice);
  const crewmateCards = new CrewmateCards({
    browsers,
    closed: browserClicks.closed,
    cards,
    tasks,
    isCarriedOut: (action) => cardActions.isCarriedOut(action),
    paths,
    mediaProbe: host.mediaProbe,
    // Deferred like the other uses of `later`, so crewmate cards can be built before the merge
    // parts.
    completions: () => later().mergeCardParts.walks,
    now: ticker.now,
  });
  const cardDrafts = new CardDrafts({ db, push: (draft) => events.emit('amx:cards:draft', draft) });
  return {
    ...{ cards, cardActions, cardDrafts, putOffs, cardResponses, captainWords, crewmateCards },
    cardFiles: new KeptCardFiles(paths),
  };
}

/**
 * Joins the tasks' browsers and the captain's hands into the one object that both card actions and
 * clicks expect. Without browsers the answer is undefined, which callers test before they offer
 * browser actions.
 */
function cardBrowsers(of: TaskBrowsersOfCards | undefined): (BrowsersOfCards & BrowsersOfClicks) | undefined {
  if (!of) return undefined;
  const { browsers, hands } = of;
  return {
    session: browsers.session,
    fact: (taskId) => browsers.fact(taskId),
    // A handle counts as open as long as the task has a browser by that name.
    isOpen: (taskId, handle) => browsers.named(taskId, handle) !== undefined,
    requestHelp: (...request) => hands.requestHelp(...request),
    // The result is dropped on purpose of the signature: a caller can neither wait for the
    // withdrawal nor learn what came of it.
    withdrawHelp: (taskId) => void hands.withdrawHelp(taskId),
    savedSignInFor: (...site) => hands.savedSignInFor(...site),
    takeControl: (...browser) => hands.takeControl(...browser),
    grantSavedSignIn: (...browser) => hands.grantSavedSignIn(...browser),
  };
}
