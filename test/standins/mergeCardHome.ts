/*
 * Drives the merge card of one dispatched task from its drawing to its landing. The constructor
 * files and dispatches the task, builds a host out of small functions, and makes the card parts
 * over that host. Those functions read the public fields at each call, so a test sets a field and
 * then shows, pushes, presses or ends a turn. What the settling code does outwards is gathered as
 * text in three lists, which the test compares.
 */
import type { TestContext } from 'node:test';
import { CrewmateCards } from '../../src/core/cards/crewmateCards.ts';
import { Listeners } from '../../src/core/common/listeners.ts';
import { appPathsFor } from '../../src/core/common/paths.ts';
import { createMergeCards, type MergeCardParts } from '../../src/core/settling/cards/createMergeCards.ts';
import { followMergeCards } from '../../src/core/settling/cards/followMergeCards.ts';
import { mergeClick } from '../../src/core/settling/cards/mergeClick.ts';
import { KeptApproval } from '../../src/core/settling/merging/keptApproval.ts';
import type { SettleServiceHost } from '../../src/core/settling/settleServiceHost.ts';
import type { MergeCardWalk, SettleAsk, SettleOutcome } from '../../src/core/settling/settlingCore.ts';
import { renderWake } from '../../src/core/wakes/renderWake.ts';
import type { CheckReading } from '../../src/shared/records/changeChecks.ts';
import { checksOverall } from '../../src/shared/records/changeChecks.ts';
import type { WorkShape } from '../../src/shared/records/workShape.ts';
import { TestCards } from './testCards.ts';

/**
 * Merge cards over a real record and card stack, with task "t1" whose change is pull request 7 at "v1". The story's
 * publication, the code host and the crewmate are the test's.
 */
export class MergeCardHome {
  readonly world: TestCards;
  readonly parts: MergeCardParts;
  readonly crewmateCards: CrewmateCards;
  /**
   * The rendered words of each wake, in order, whether it came by notify or was steered into the
   * crewmate's conversation.
   */
  readonly told: string[] = [];
  /**
   * The ids of the tasks that a merge authorization was run for.
   */
  readonly ran: string[] = [];
  /**
   * One line for each settle, with its mode and head. Lines that begin with "keeps" come from an
   * ask that was kept; the others were carried out and got the landing as their answer.
   */
  readonly settled: string[] = [];
  /** What comes of a landing. */
  landing: SettleOutcome = { ok: true, text: 'Merged.' };
  /**
   * Whether the crewmate's conversation counts as busy. Use begins() and ends() to change it along
   * with the task's activity, as setting it alone leaves the task record behind.
   */
  isBusy = true;
  /** What happens while a card is drawn. */
  drawing: () => void = () => {};
  walk: MergeCardWalk = readyAt('v1', 1);
  /** The checks that the code host has at the change's version. */
  checks: CheckReading['items'] = [{ name: 'test', state: 'success' }];
  /**
   * The version that counts as committed and pushed. Setting it alone records no checks for it;
   * push() does both.
   */
  head = 'v1';
  readonly #host: SettleServiceHost;

  constructor(
    t: TestContext,
    { autonomy = false, delivery = 'direct-pr' as 'direct-pr' | 'local-only', shape = {} as WorkShape } = {},
  ) {
    // The card stack needs the merge parts, and they need the stack. These functions look up
    // this.parts only when they are called, so no card may be shown before the constructor has set
    // it.
    this.world = new TestCards(t, {
      withChange: (card) => this.parts.shown.withChange(card),
      holdsUntilMerge: (card) => this.parts.shown.holdsUntilMerge(card),
      onceMerged: (card) => this.parts.shown.onceMerged(card),
      reworkVerdict: (card) => this.parts.shown.reworkVerdict(card),
    });
    const { cards, tasks: home } = this.world;
    const { service: tasks } = home;
    // The order matters: the task names the repository, the dispatch follows the claim, and the
    // pull request is noted on a task that is already under way.
    home.addRepo('web', 'WEB', { autonomy, delivery });
    home.file('t1', { repoId: 'web', shape });
    tasks.starts.claimForDispatch('t1');
    const copy = { repoDir: '/project', worktreeDir: '/copies/t1', branch: 'zw/t1' };
    tasks.starts.dispatch('t1', { ...copy, accountId: null, assignee: 'crewmate 1' });
    tasks.delivery.recordChangeEvidence('t1', { prNumber: 7 });
    // Holds just the members that these tests reach. The cast below turns off type checking, so a
    // member that the settling code newly uses fails only when a test runs into it.
    const stood = {
      ...{ tasks, cards, now: () => home.now },
      repoOf: ({ repoId }: { repoId: string | null }) => home.repos.get(repoId ?? ''),
      tell: () => {},
      notify: (wake: object) => void this.told.push(renderWake(wake as never)),
      mediaDir: () => '/nowhere',
      crew: {
        live: new Map([['t1', { label: 'crewmate 1', turn: { cards: new Set() } }]]),
        sessions: { conversationBusy: () => this.isBusy },
        steer: {
          steerInternal: async (_: string, wake: object) => void this.told.push(renderWake(wake as never)),
        },
      },
      changes: {
        // A project that merges locally has no place on a code host, so it gets a sentence with
        // the reason instead of an object.
        locate: () => (delivery === 'local-only' ? 'It merges locally.' : {}),
        committedHead: async () => this.head,
      },
      checks: {
        checkOverall: async () => this.read(),
        // Records the checks before it answers, so that the task's record and the head in the
        // answer speak of the same version.
        run: async () => {
          this.read();
          return { recorded: true, checked: { headSha: this.head }, text: '' };
        },
      },
      publishing: {
        walk: async () => this.walk,
        // Drawing runs before the content is returned, which lets a test push a version or end a
        // turn in the middle of it. The body names the revision, so a test can tell which story a
        // card shows.
        completionPresentation: async (_: string, revision: number) => {
          this.drawing();
          return { title: 'A steadier meter', body: `<h3>Why</h3><p>Story ${revision}</p>` };
        },
      },
      merges: { removeQueuedApproval: async () => {} },
      kept: { runMergeAuthorization: async (taskId: string) => void this.ran.push(taskId) },
      settles: {
        keepAsked: (_: string, mode: string, { head }: SettleAsk) =>
          void this.settled.push(`keeps ${mode} ${head}`),
        // The line is noted first, so a landing that fails is in the list too.
        reportCardSettle: async (_: string, mode: string, { head }: SettleAsk) => {
          this.settled.push(`${mode} ${head}`);
          return this.landing;
        },
      },
      reviewing: { reviewGate: () => 'no such review' },
    };
    this.#host = stood as unknown as SettleServiceHost;
    // The approvals need the host, and the host has to hold the approvals. Object.assign adds them
    // to the very object behind #host, before the card parts are made from it.
    Object.assign(stood, { approvals: new KeptApproval(this.#host) });
    this.parts = createMergeCards(this.#host);
    this.crewmateCards = new CrewmateCards({
      ...{
        cards,
        tasks,
        paths: appPathsFor('/data'),
        mediaProbe: undefined,
        browsers: undefined,
        now: () => home.now,
      },
      isCarriedOut: () => true,
      // Read at each call, like the functions given to the card stack.
      completions: () => this.parts.walks,
    });
    // Gives the task its checks at "v1", so that a test begins with a version that has been read.
    this.read();
  }

  get cards() {
    return this.world.cards;
  }

  get delivery() {
    return this.world.tasks.task('t1').delivery;
  }

  get approvals() {
    return this.#host.approvals;
  }

  /** Has the cards follow their changes by themselves, as in the app. */
  follow(t: TestContext): void {
    // The followers are tied to this stack, which is disposed after the test, so that none of them
    // outlives it.
    const closing = new AsyncDisposableStack();
    t.after(() => closing.disposeAsync());
    const crewTurnEnds = new Listeners<[taskId: string]>();
    followMergeCards(this.#host, this.parts, { crewTurnEnds, closing });
  }

  /** The app reads the checks of the change as it is pushed now. */
  read(): void {
    const checks = { headSha: this.head, prNumber: 7, items: this.checks, complete: true };
    // The overall state is worked out from the same reading that is stored beside it, so the two
    // agree.
    const facts = { headSha: this.head, ci: checksOverall(checks), checks };
    this.world.tasks.service.delivery.recordCheckFacts('t1', facts);
  }

  /** The crewmate pushes another version, and the app reads its checks. */
  async push(head: string, checks = this.checks): Promise<void> {
    // The head and checks are set before the reading, since read() records whatever the fields
    // hold. Checks that are left out stay as they were, now counted for the new head. The look at
    // the held cards comes last and so finds the new facts.
    this.head = head;
    this.checks = checks;
    this.read();
    await this.parts.held.look('t1');
  }

  show(id = 'meter', more: { reply?: string; answersMessage?: number } = {}): Promise<string> {
    return this.parts.walks.show('t1', { id, ...more });
  }

  begins(): void {
    this.isBusy = true;
    this.world.tasks.service.turns.setActivity('t1', 'running');
  }

  /** The crewmate's turn ends. */
  async ends(): Promise<void> {
    // The conversation has to count as idle before turnEnded runs, because the host's
    // conversationBusy reads this flag. The task is marked idle and closed out first for the same
    // reason: the rework step then sees a finished turn.
    this.isBusy = false;
    this.world.tasks.service.turns.markIdle('t1');
    this.world.closeOut('t1');
    await this.parts.reworked.turnEnded('t1');
  }

  /** The captain presses a button of a card as their window shows it; `pressedLabel` where that lags behind. */
  async press(
    cardId: string,
    actionId = 'merge',
    pressedLabel?: string,
    pressedOffer?: string,
  ): Promise<void> {
    const { cards } = this;
    // The click is made from the card as it is shown, with the buttons it has at that time. The
    // stored card is what gets resolved, and the shown one only stands in where none is stored.
    const card = cards.shown(cardId);
    const action = card?.actions.find(({ id }) => id === actionId);
    if (!card || !action) throw new Error(`No ${actionId} on ${cardId}`);
    const sent = { answers: [], notes: [], images: [], files: [], fileWords: '' };
    const click = { card, action, by: 'captain', sent, pressedLabel, pressedOffer } as const;
    // The click comes back in two parts: one is handed over with the resolving of the card, the
    // other runs after it. Awaiting the second means that its work is done when press() returns.
    const { alongside, afterwards } = mergeClick(this.#host, this.parts.held)(click);
    cards.resolve(cards.get(cardId) ?? card, { actionId }, 'captain', alongside);
    await afterwards?.();
  }
}

/**
 * A walk that found the story ready. For readyAt('v2', 3), it says that revision 3 was prepared
 * and names "v2" as the head.
 */
export function readyAt(head: string, revision: number): MergeCardWalk {
  const did = [`Prepared story revision ${revision} at the committed version.`];
  return { did, ready: { revision, title: 'A steadier meter', head } };
}
