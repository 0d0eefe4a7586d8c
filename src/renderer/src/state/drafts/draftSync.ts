import type { CardDraft, CardDraftChange, CardDraftResult } from '../../../../shared/cards/draft.ts';
import type { DraftBases } from './draftBase.ts';
import {
  changeOf,
  type DraftPart,
  type DraftParts,
  isAnswerPart,
  isAsMarked,
  marksOf,
  type PartMarks,
} from './draftParts.ts';

/** How long the captain must have changed nothing on a card before the window sends what they changed. */
export const DRAFT_QUIET_MS = 400;

/** What the sync asks of its window. */
export interface DraftSyncHost {
  /** Runs something after a while; answers what calls it off. */
  readonly later: (run: () => void, ms: number) => () => void;
  readonly send: (cardId: string, change: CardDraftChange) => Promise<CardDraftResult>;
  /** What the window holds of a card now. */
  readonly held: (cardId: string) => DraftParts;
  /** Puts what another window changed in place. */
  readonly apply: (cardId: string, parts: Partial<DraftParts>) => void;
  readonly bases: Pick<DraftBases, 'read' | 'keep' | 'drop'>;
  readonly isTypingReply: (cardId: string) => boolean;
  /** The opening of a card that is on the stack. */
  readonly opening: (cardId: string) => { readonly lifecycle: string | undefined } | undefined;
}

/** A change that is on its way to the home. */
interface Flight {
  readonly carried: PartMarks;
  /** The newest draft that was heard meanwhile. */
  heard?: CardDraft;
  ended: Promise<void>;
}

interface SyncedCard {
  readonly lifecycle: string | undefined;
  revision: number;
  /** The mark of each part that was last agreed on with the home; one that differs has changed since. */
  readonly agreed: Map<DraftPart, number>;
  /** Ends the pause after the newest change. */
  callOff?: (() => void) | undefined;
  flight?: Flight | undefined;
  /** What was too large, so that it isn't sent again as it is. */
  readonly refused: Map<DraftPart, number>;
  /** Words from another window for a field in which the captain types, with what it showed when they came. */
  waiting?: { readonly words: string; readonly shown: string } | undefined;
  /** The home takes nothing for this opening any more. */
  isClosed: boolean;
  /** The last request failed: until all drafts are read again, what others changed goes before what changed here. */
  isBehind: boolean;
}

/** Keeps the half-written answers of one window in step with those of all others, through the home. */
export class DraftSync {
  readonly #host: DraftSyncHost;
  readonly #cards = new Map<string, SyncedCard>();
  /** Nothing is sent before all drafts were read once. */
  #isWelcome = false;

  constructor(host: DraftSyncHost) {
    this.#host = host;
  }

  /** Takes a reading of every draft, after the window's start or the return of its link, and sends what changed here. */
  welcome(drafts: readonly CardDraft[], cardIds: readonly string[]): void {
    this.#isWelcome = true;
    const read = new Map(drafts.map((draft) => [draft.cardId, draft]));
    for (const cardId of new Set([...read.keys(), ...cardIds])) {
      const card = this.#card(cardId);
      if (!card) continue;
      const draft = read.get(cardId);
      const isOfOpening = draft === undefined || draft.lifecycle === card.lifecycle;
      if (draft && isOfOpening && draft.revision >= card.revision) this.#take(cardId, card, draft, true);
      card.isClosed = false;
      card.isBehind = false;
      this.#sendIfQuiet(cardId, card);
    }
  }

  /** Takes a draft that the home told after a change of any window's. */
  heardLive(draft: CardDraft): void {
    const card = this.#card(draft.cardId);
    if (!card || draft.lifecycle !== card.lifecycle || draft.revision <= card.revision) return;
    if (card.flight) card.flight.heard = draft;
    this.#take(draft.cardId, card, draft, card.isBehind || !this.#isWelcome);
  }

  /** The captain changed something on the card in this window. */
  changedHere(cardId: string): void {
    const card = this.#card(cardId);
    if (!card) return;
    card.callOff?.();
    card.callOff = this.#host.later(() => {
      card.callOff = undefined;
      this.#sendIfQuiet(cardId, card);
    }, DRAFT_QUIET_MS);
  }

  /** The card left the stack or opened anew: nothing of it is kept, an answer on its way included. */
  forget(cardId: string): void {
    this.#cards.get(cardId)?.callOff?.();
    this.#cards.delete(cardId);
    this.#host.bases.drop(cardId);
  }

  /** Sends at once what waits out its pause, and resolves when the home has answered everything. */
  async settle(): Promise<void> {
    for (const [cardId, card] of this.#cards) {
      if (!card.callOff) continue;
      card.callOff();
      card.callOff = undefined;
      this.#sendIfQuiet(cardId, card);
    }
    const flights = () => [...this.#cards.values()].flatMap(({ flight }) => flight?.ended ?? []);
    for (let open = flights(); open.length > 0; open = flights()) await Promise.all(open);
  }

  /** The captain types in another place now: words that waited for that come into their field, unless it was written in. */
  settleWords(): void {
    for (const [cardId, card] of this.#cards) {
      const { waiting } = card;
      if (!waiting || this.#host.isTypingReply(cardId)) continue;
      card.waiting = undefined;
      const held = this.#host.held(cardId);
      if (held.words !== waiting.shown) continue;
      const { words } = waiting;
      card.agreed.set('words', marksOf({ ...held, words }).get('words')?.mark ?? 0);
      this.#keep(cardId, card);
      this.#host.apply(cardId, { words });
    }
  }

  /** What is known of a card on the stack, from before a restart too. */
  #card(cardId: string): SyncedCard | undefined {
    const known = this.#cards.get(cardId);
    if (known) return known;
    const opening = this.#host.opening(cardId);
    if (!opening) return undefined;
    const { lifecycle } = opening;
    const saved = this.#host.bases.read(cardId);
    const base = saved?.lifecycle === lifecycle ? saved : undefined;
    const agreed: SyncedCard['agreed'] = new Map();
    for (const [part, mark] of Object.entries(base?.parts ?? {})) {
      // The picks outlive a restart; words and notes don't, and must not look as if the captain had emptied them.
      if (isAnswerPart(part)) agreed.set(part, mark);
    }
    const card: SyncedCard = {
      lifecycle,
      revision: base?.revision ?? 0,
      agreed,
      refused: new Map(),
      isClosed: false,
      isBehind: false,
    };
    this.#cards.set(cardId, card);
    this.#keep(cardId, card);
    return card;
  }

  /**
   * Takes of a draft what another window changed. What also changed here stays and is sent afterwards; where this window
   * was `behind`, the other's stands.
   */
  #take(cardId: string, card: SyncedCard, draft: CardDraft, behind: boolean): void {
    const theirs: DraftParts = { ...draft, words: draft.words ?? '' };
    const held = this.#host.held(cardId);
    const here = marksOf(held);
    const taken = new Set<DraftPart>();
    for (const [part, { mark }] of marksOf(theirs)) {
      const own = here.get(part);
      const agreed = card.agreed.get(part);
      if (mark === (agreed ?? 0) || card.flight?.carried.has(part)) continue;
      const isSame = own !== undefined && isAsMarked(own, mark);
      if (!isSame && !behind && own && !isAsMarked(own, agreed)) continue;
      if (part === 'words') {
        const mustWait = !isSame && this.#host.isTypingReply(cardId);
        card.waiting = mustWait ? { words: theirs.words, shown: held.words } : undefined;
        if (mustWait) continue;
      }
      card.agreed.set(part, mark);
      if (!isSame) taken.add(part);
    }
    card.revision = Math.max(card.revision, draft.revision);
    this.#keep(cardId, card);
    if (taken.size > 0) this.#host.apply(cardId, changeOf(theirs, taken));
  }

  #sendIfQuiet(cardId: string, card: SyncedCard): void {
    if (!this.#isWelcome || card.callOff || card.flight || card.isClosed) return;
    const held = this.#host.held(cardId);
    const changed = [...marksOf(held)].filter(
      ([part, own]) => !isAsMarked(own, card.agreed.get(part)) && card.refused.get(part) !== own.values,
    );
    if (changed.length === 0) return;
    const carried: PartMarks = new Map(changed);
    // The captain wrote on: nothing older may take the place of that.
    if (carried.has('words')) card.waiting = undefined;
    const change: CardDraftChange = {
      since: card.revision,
      ...(card.lifecycle !== undefined && { lifecycle: card.lifecycle }),
      ...changeOf(held, carried),
    };
    const flight: Flight = { carried, ended: Promise.resolve() };
    card.flight = flight;
    flight.ended = this.#send(cardId, card, flight, change);
  }

  async #send(cardId: string, card: SyncedCard, flight: Flight, change: CardDraftChange): Promise<void> {
    const result = await this.#host.send(cardId, change).catch(() => undefined);
    if (this.#cards.get(cardId) !== card) return;
    card.flight = undefined;
    const { carried, heard } = flight;
    if (result === undefined) {
      card.isBehind = true;
      if (heard) this.#take(cardId, card, heard, true);
      return;
    }
    if ('refused' in result) {
      if (result.refused === 'closed') {
        card.isClosed = true;
        this.#host.bases.drop(cardId);
        return;
      }
      for (const [part, { values }] of carried) card.refused.set(part, values);
      if (heard) this.#take(cardId, card, heard, false);
    } else {
      this.#answered(cardId, card, carried, heard && heard.revision > result.revision ? heard : result);
    }
    this.#sendIfQuiet(cardId, card);
  }

  /** Takes the home's draft after a change of this window's. */
  #answered(cardId: string, card: SyncedCard, carried: PartMarks, draft: CardDraft): void {
    const here = marksOf(this.#host.held(cardId));
    const there = marksOf({ ...draft, words: draft.words ?? '' });
    for (const [part, { mark, values }] of carried) {
      const isTaken = there.get(part)?.mark === mark;
      // What the captain has changed again meanwhile is compared with what was agreed on before, and sent next.
      if (isTaken || here.get(part)?.values === values) card.agreed.set(part, mark);
    }
    this.#take(cardId, card, draft, false);
  }

  #keep(cardId: string, { lifecycle, revision, agreed, isClosed }: SyncedCard): void {
    if (isClosed) return;
    const parts = Object.fromEntries(agreed);
    this.#host.bases.keep(cardId, { ...(lifecycle !== undefined && { lifecycle }), revision, parts });
  }
}
