import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { initAttachmentsDir } from '../../src/core/attachments/attachments.ts';
import { initOverflowDir } from '../../src/core/attachments/overflow.ts';
import { CardActions } from '../../src/core/cards/cardActions.ts';
import { STEERWRIGHT_PICTURES_CARD_ID } from '../../src/core/cards/hostCards.ts';
import {
  SteerwrightAgent,
  type SteerwrightOptions,
  type SteerwrightTurnOutcome,
} from '../../src/core/steerwright/agent.ts';
import { ANSWER_NOTICE_PREFIX } from '../../src/core/steerwright/answers/answerDeliveryCheck.ts';
import { Flagship } from '../../src/core/steerwright/seat/flagship.ts';
import { isSeatCard } from '../../src/core/steerwright/seat/pauseCards.ts';
import type { SeatDecision } from '../../src/core/steerwright/seat/seat.ts';
import type { SteerwrightTool } from '../../src/core/steerwright/tools/steerwrightTool.ts';
import { DecisionStore } from '../../src/core/storage/decisionStore.ts';
import { InboxStore } from '../../src/core/storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../../src/core/storage/inbox/recipients.ts';
import { SettingsStore } from '../../src/core/storage/settings/settingsStore.ts';
import type { ZwEvent } from '../../src/shared/records/event.ts';
import { parseServedInput } from '../../src/shared/servedInput.ts';
import { SeatSessions, settled } from './seatSession.ts';
import { TestAccounts } from './testAccounts.ts';
import { TestCards } from './testCards.ts';
import { testFolder } from './testCore.ts';

/**
 * The steerwright on a Grok account, with real cards, on sessions that the test answers for and a clock that it moves.
 */
export class TestSteerwright {
  readonly sessions = new SeatSessions('pi');
  readonly claude = new SeatSessions('claude');
  readonly events: ZwEvent[] = [];
  readonly outcomes: SteerwrightTurnOutcome[] = [];
  readonly decisions: SeatDecision[] = [];
  readonly folder: string;
  readonly stack: TestCards;
  readonly tasks;
  readonly inbox: InboxStore;
  readonly settings: SettingsStore;
  readonly accounts: TestAccounts;
  readonly flagship: Flagship<string>;
  /** What the agent is given from its next start on. */
  tools: readonly SteerwrightTool[] = [];
  agent: SteerwrightAgent;
  readonly #t: TestContext;
  /**
   * Kept for the life of the object, so that each later start gets the same overrides as the
   * first.
   */
  readonly #seat: Partial<SteerwrightOptions['seat']>;

  constructor(t: TestContext, seat: Partial<SteerwrightOptions['seat']> = {}) {
    this.#t = t;
    this.#seat = seat;
    this.folder = testFolder(t);
    this.stack = new TestCards(t);
    this.tasks = this.stack.tasks;
    // Reads the clock at each call instead of copying it, so moving `tasks.now` is seen at once by
    // the inbox, the accounts, the flagship and the agent.
    const now = () => this.tasks.now;
    this.inbox = new InboxStore(this.tasks.db, now);
    this.settings = new SettingsStore(this.tasks.db);
    this.accounts = new TestAccounts(now);
    // The account and the chosen model are set before the first start, so the agent finds both
    // when it begins.
    this.accounts.set('grok-1', {});
    this.settings.setSteerwrightModel({ provider: 'xai', id: 'grok' });
    this.flagship = new Flagship({
      vault: this.accounts,
      settings: this.settings,
      quota: this.accounts,
      baseRuntime: async () => 'base',
      now,
    });
    // Must stay last: `start` reads the fields that are set above. `tools` is still empty here, so
    // a test that wants tools sets them and calls `start` again.
    this.agent = this.start();
  }

  /** As the app's next start does, over the same record. */
  start(): SteerwrightAgent {
    const { tasks, inbox, settings, accounts, flagship, folder } = this;
    const agent = new SteerwrightAgent({
      tasks: tasks.service,
      inbox,
      attachments: initAttachmentsDir(join(folder, 'attachments')),
      cards: this.stack.cards,
      seat: {
        factories: { pi: this.sessions, claude: this.claude },
        flagship,
        accounts,
        settings,
        models: () => ({
          models: accounts.availableModels(),
          levelsOf: () => [],
          percentRemaining: () => undefined,
        }),
        build: '',
        guidance: () => ({ text: '', sha: 'none' }),
        sessionsDir: join(folder, 'sessions'),
        readSignIn: async () => {},
        readAllowance: async () => {},
        recordDecision: (decision) => void this.decisions.push(decision),
        ...this.#seat,
      },
      context: {
        repos: () => new Map(),
        crew: () => new Map(),
        quota: () => undefined,
      },
      emit: (event) => void this.events.push(event),
      recordUsage: () => {},
      heldStarts: { turnEnded: () => ({ finished: [], afterwards() {} }) },
      // A store is made for each turn, but over the one database, so the recorded turns outlast
      // the agent that made them.
      recordTurn: (decision) => new DecisionStore(tasks.db).recordTurn(decision),
      tools: this.tools,
      now: () => tasks.now,
      turnEnded: (outcome) => void this.outcomes.push(outcome),
    });
    agent.start();
    // Replaces the listener of an earlier start, so what the captain does with a card is heard by
    // the newest agent alone.
    this.stack.hears = (card, how) => agent.captainResponded(card, how);
    const stopFollowing = this.accounts.onChange(() => agent.onCutOffChanged());
    // The listener goes before the agent is disposed, so a change of accounts can't call into an
    // agent that is shutting down. The promise is returned for the test runner to wait on.
    this.#t.after(() => {
      stopFollowing();
      return agent.dispose();
    });
    this.agent = agent;
    return agent;
  }

  /** The captain presses a button of a card. */
  async press(cardId: string, actionId: string): Promise<void> {
    await this.#cardActions().act(cardId, actionId);
    // Waits for the sessions to settle after the action, so that a test can look at the results as
    // soon as the press returns.
    await settled();
  }

  /** The captain writes under a card. */
  async reply(cardId: string, text: string): Promise<void> {
    await this.#cardActions().replyToCard(cardId, { text });
    await settled();
  }

  /** What each prompt told beside its context, by the session that it went to. */
  served(sessions = this.sessions): readonly (readonly string[])[] {
    // Gives one list for each prompt, in the order of sessions and then of prompts. The first
    // part, the context, is cut off: parts with the bodies `ctx`, `a`, `b` give `['a', 'b']`. A
    // prompt that can't be parsed gives an empty list, so the positions still match the prompts.
    return sessions.opened.flatMap(({ prompts }) =>
      prompts.map(({ text }) => (parseServedInput(text) ?? []).slice(1).map(({ body }) => body)),
    );
  }

  lane() {
    return this.inbox.allFor(STEERWRIGHT_RECIPIENT);
  }

  /** The cards on the stack, each with its body's words. */
  get cards(): Readonly<Record<string, string>> {
    // Drops the tags and leaves the text between them as it is: `<p>Four <b>boats</b></p>` becomes
    // `Four boats`.
    const words = ({ body }: { readonly body: string }) => body.replace(/<[^>]*>/g, '');
    return Object.fromEntries(this.stack.cards.snapshot().map((card) => [card.id, words(card)]));
  }

  get notes(): readonly string[] {
    // An event of another type gives an empty array, which `flatMap` drops, so just the notes'
    // texts remain, in the order they were emitted.
    return this.events.flatMap((event) => (event.type === 'steerwright_note' ? event.text : []));
  }

  #cardActions(): CardActions {
    // Built anew for each press or reply. The handlers below look up `this.agent` when they run,
    // so they reach the agent of the latest start.
    const actions = new CardActions({
      cards: this.stack.cards,
      tasks: this.tasks.service,
      broadcastEvent: () => {},
      overflow: initOverflowDir(join(this.folder, 'overflow')),
      attachments: initAttachmentsDir(join(this.folder, 'attachments')),
      wakeSteerwright: () => {},
    });
    // The notice's own id is what follows the prefix in the card's id, so the prefix is cut off
    // before the agent is asked for it.
    actions.serves(ANSWER_NOTICE_PREFIX, ({ id }) =>
      this.agent.answerNotice(id.slice(ANSWER_NOTICE_PREFIX.length)),
    );
    actions.serves(STEERWRIGHT_PICTURES_CARD_ID, () => this.agent.unreadPicturesCard());
    actions.takesChoicesOn(isSeatCard, (click) => this.agent.seatCardPressed(click));
    actions.steerwrightReads((reply) => this.agent.converseAboutCard(reply));
    return actions;
  }
}
