import type { TaskBrowserHandle } from '../../shared/browser/taskBrowser.ts';
import type { Card } from '../../shared/cards/card.ts';
import type { TaskBrowserOutcome } from '../../shared/channels/browser.ts';
import { corePartMissing, taskBrowserSignInNotUsed } from '../../shared/i18n/messages.ts';
import {
  type CardClick,
  type CardStays,
  type ChoiceTaker,
  type ClickOutcome,
  type ClickOwner,
  carriesWords,
} from './cardClick.ts';
import { CardChoiceUnavailableError } from './press.ts';

/** What the captain's clicks on a crewmate's request ask of its task's browser. */
export interface BrowsersOfClicks {
  readonly session: string;
  isOpen(taskId: string, handle: TaskBrowserHandle): boolean;
  takeControl(taskId: string, handle: TaskBrowserHandle): Promise<TaskBrowserOutcome>;
  grantSavedSignIn(taskId: string, handle: TaskBrowserHandle): Promise<TaskBrowserOutcome>;
  /** The crewmate waits for no help any more. */
  withdrawHelp(taskId: string): void;
}

export interface CardBrowserClicksHost {
  /** Absent where tasks have no browsers. */
  readonly browsers: BrowsersOfClicks | undefined;
  /** Brings the choice to the card's crewmate. */
  readonly steer: ChoiceTaker;
  readonly taskTitle: (taskId: string) => string;
  /** Tells the captain a line about a task. */
  readonly tell: (text: string, taskId: string) => void;
}

type BrowserAttachment = Extract<Card['attachment'], { kind: 'browser' }>;

/**
 * What the captain chooses on a card that hands them a task's browser. Taking it leaves the card up; a sign-in that is kept
 * answers it once it was given.
 */
export class CardBrowserClicks {
  readonly #host: CardBrowserClicksHost;

  constructor(host: CardBrowserClicksHost) {
    this.#host = host;
  }

  /** Takes the choices that reach for the browser. */
  readonly click: ClickOwner = (click) => {
    const browser = browserOf(click.card);
    if (!browser || !this.#host.browsers) throw new CardChoiceUnavailableError(corePartMissing());
    if (this.#gone(browser)) return this.steer(click);
    const { effect } = click.action;
    const isSaved = effect?.kind === 'open' && effect.savedSignIn === true;
    return { first: () => (isSaved ? this.#grant(click, browser) : this.#take(click, browser)) };
  };

  /** Brings every other choice to the crewmate, with what became of the browser that it was about. */
  readonly steer: ChoiceTaker = (click) => {
    const browser = browserOf(click.card);
    if (!browser?.handoff) return this.#host.steer(click);
    const gone = this.#gone(browser);
    const outcome = this.#host.steer(gone ? { ...click, gone } : click);
    return {
      ...outcome,
      afterwards: () => {
        if (!gone) this.#host.browsers?.withdrawHelp(browser.taskId);
        return outcome.afterwards?.();
      },
    };
  };

  /** Nobody will answer the request on this card any more. */
  readonly closed = ({ attachment }: Pick<Card, 'attachment'>): void => {
    if (attachment?.kind !== 'browser' || !attachment.handoff || this.#gone(attachment)) return;
    this.#host.browsers?.withdrawHelp(attachment.taskId);
  };

  async #take(click: CardClick, browser: BrowserAttachment): Promise<ClickOutcome | CardStays> {
    const { taskId, session, generation } = browser;
    const taken = await this.#host.browsers?.takeControl(taskId, browser);
    if (taken?.ok) {
      const shown = { taskId, session, generation, cardId: click.card.id };
      return { stays: true, effect: { kind: 'open', target: 'browser', browser: shown } };
    }
    if (this.#gone(browser)) return this.steer(click);
    throw new CardChoiceUnavailableError(taken?.text ?? corePartMissing());
  }

  async #grant(click: CardClick, browser: BrowserAttachment): Promise<ClickOutcome | CardStays> {
    const { browsers, steer, taskTitle, tell } = this.#host;
    const { taskId } = browser;
    const granted = await browsers?.grantSavedSignIn(taskId, browser);
    // Its browser tells the crewmate, and what the captain wrote with the choice still has to reach it.
    if (granted?.ok) return carriesWords(click.sent) ? steer(click) : {};
    if (this.#gone(browser)) return this.steer(click);
    const reason = granted?.text ?? corePartMissing();
    tell(taskBrowserSignInNotUsed({ title: taskTitle(taskId), reason }), taskId);
    return { stays: true };
  }

  #gone(browser: BrowserAttachment): CardClick['gone'] {
    const { browsers } = this.#host;
    if (browsers?.isOpen(browser.taskId, browser)) return undefined;
    return browser.session === browsers?.session ? 'stopped' : 'quit';
  }
}

function browserOf({ attachment }: Card): BrowserAttachment | undefined {
  return attachment?.kind === 'browser' ? attachment : undefined;
}
