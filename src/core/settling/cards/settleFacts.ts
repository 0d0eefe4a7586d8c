import { escapeCardText } from '../../../shared/cards/text.ts';
import { hookClass } from '../../../shared/codeNames.ts';
import { statusDot } from '../../../shared/taskWords/factDot.ts';
import type { FactDotState } from '../../../shared/taskWords/taskFacts.ts';

export const SETTLE_FACTS_OPEN = `<div class="${hookClass('facts')}" data-facts>`;
export const SETTLE_FACT_VALUE_CLASS = hookClass('foot-v');

/** How much a fact's state asks for the captain's eye. */
export const LEVEL_OF_DOT = {
  ok: 'fine',
  idle: 'fine',
  running: 'open',
  warn: 'look',
  failed: 'look',
} as const satisfies Readonly<Record<FactDotState, string>>;

export interface SettleFact {
  readonly name: string;
  readonly dot: FactDotState;
  /** What it is about; a fact that says so itself has none. */
  readonly label?: string;
  readonly value: string;
  /** More of it, for whoever rests on it. */
  readonly rest?: string | undefined;
}

/** The strip of facts at the foot of a card that offers a merge. Nothing in it may end its block. */
export class SettleFacts {
  readonly #states: string[] = [];

  push({ name, dot, label, value, rest }: SettleFact): void {
    const classes = [hookClass('foot-state'), ...(label === undefined ? [hookClass('foot-alone')] : [])];
    const told = rest === undefined ? '' : ` title="${escapeCardText(rest)}" tabindex="0"`;
    const about =
      label === undefined ? '' : `<span class="${hookClass('foot-k')}">${escapeCardText(label)}</span> `;
    const words = `<span class="${SETTLE_FACT_VALUE_CLASS}">${escapeCardText(value)}</span>`;
    const state = `<span class="${classes.join(' ')}" data-fact="${name}" data-level="${LEVEL_OF_DOT[dot]}"${told}>${statusDot(dot)}${about}${words}</span>`;
    const hidden =
      rest === undefined
        ? ''
        : `<span class="${hookClass('foot-rest')}" data-rest="${name}" aria-hidden="true">${escapeCardText(rest)}</span>`;
    this.#states.push(state + hidden);
  }

  /** The block as the card's body carries it; empty without any fact. */
  markup(): string {
    return this.#states.length === 0 ? '' : `${SETTLE_FACTS_OPEN}${this.#states.join('')}</div>`;
  }
}
