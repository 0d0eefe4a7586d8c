/*
 * Carries a correction from a stored row through an offer on a card to a saved standing direction.
 * `handle` takes the steerwright's requests: an offer writes the row and raises the card, a press
 * or an explicit request marks the row as selected, and a save writes the direction and drops the
 * row. The row is the shared state that all of these read and change, so a case can go on after a
 * restart. `sweep` is to be called again and again: it drops or withdraws what no longer holds and
 * drives the repeated requests for a save that didn't come.
 */
import { randomUUID } from 'node:crypto';
import type { Card } from '../../../shared/cards/card.ts';
import { CORRECTION_CARD } from '../../../shared/cards/ids.ts';
import { cardGone } from '../../../shared/i18n/messages.ts';
import { keptProjectDirection } from '../../../shared/words/correctionWords.ts';
import type { ClickOwner } from '../../cards/cardClick.ts';
import type { HostCard } from '../../cards/hostCard.ts';
import type { HostCards } from '../../cards/hostCards.ts';
import { CardChoiceUnavailableError } from '../../cards/press.ts';
import type { CardStore } from '../../storage/cards/cardStore.ts';
import { CORRECTION_CASES } from '../../storage/inbox/recipients.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { StandingDirection } from '../directionStore.ts';
import { KnowledgeUnavailableError } from '../knowledgeStore.ts';
import { requireOrdinary } from '../requireOrdinary.ts';
import type { StandingDirections } from '../standingDirections.ts';
import type { CorrectionConsumer } from './correctionConsumer.ts';
import type { CorrectionOffer } from './correctionInput.ts';
import type { CorrectionRow, CorrectionRows } from './correctionRows.ts';
import { OFFER_ACTION_IDS, offerActions, offerCard } from './offerCard.ts';

/** How long after each review that ended without a save the steerwright is asked again; then the captain is told. */
export const ASK_AGAIN_MS = [5, 30, 120].map((minutes) => minutes * 60_000);

/**
 * Used both as the closing text of the card's task and as the reason why the card is withdrawn.
 */
const AWAITS_SAVING = 'an explicit keep request awaits verified saving';

export interface CorrectionProject {
  readonly id: string;
  readonly name: string;
}

export interface CorrectionCasesOptions {
  readonly consumer: Pick<CorrectionConsumer, 'purge' | 'stands'>;
  readonly rows: CorrectionRows;
  readonly cards: {
    has(cardId: string): boolean;
    readonly hostCards: Pick<HostCards, 'raiseHostCard' | 'withdrawHostCard'>;
  };
  readonly cardStore: Pick<CardStore, 'captainInput'>;
  readonly tasks: Pick<TaskService, 'close'> & {
    readonly capture: Pick<TaskService['capture'], 'openCardTaskFor'>;
  };
  /** The project, unless it is gone. */
  readonly project: (id: string) => CorrectionProject | undefined;
  readonly directions: Pick<StandingDirections, 'applying' | 'change' | 'read'>;
  readonly tell: (line: string) => void;
  readonly now: () => number;
}

/** What the steerwright does with a correction. */
export type CorrectionRequest = { readonly inputId: number } & (
  | {
      readonly op: 'offer';
      readonly projectId: string;
      readonly text: string;
      /** The direction whose words these take the place of. */
      readonly directionId?: string | undefined;
    }
  | {
      /** The captain asked for it in words instead of pressing the button. */
      readonly op: 'keep';
      /** Their line under the offer's card. */
      readonly explicitSourceId: number;
    }
  | { readonly op: 'save' | 'recover' }
);

/**
 * `known` means that the project has these words already, `selected` that the choice is made but
 * not yet saved, `not-kept` that the project went away after the choice, and `open` is the plain
 * answer to `recover`.
 */
export interface CorrectionAnswer {
  readonly status: 'known' | 'offered' | 'selected' | 'saved' | 'not-kept' | 'open';
  readonly offer?: CorrectionOffer | undefined;
  readonly project?: string | undefined;
}

/**
 * Corrections from the moment that they are recognised until they are kept or not. Only what the captain was shown and
 * chose is ever saved, in the words that they were shown.
 */
export class CorrectionCases {
  readonly #options: CorrectionCasesOptions;

  constructor(options: CorrectionCasesOptions) {
    this.#options = options;
  }

  /** Throws why it can't be done, in words for the steerwright. */
  handle(request: CorrectionRequest): CorrectionAnswer {
    const { inputId } = request;
    // Read anew for each request, since a press, a sweep or a purge may have changed or dropped
    // the row in the meantime.
    const row = this.#options.rows.get(inputId, CORRECTION_CASES);
    if (row === undefined) throw new Error(`There is no correction ${inputId} to keep any more.`);
    if (request.op === 'offer') return this.#offer(row, request);
    const { offer, selected } = row.input;
    if (offer === undefined) throw new Error(`Correction ${inputId} was not offered yet.`);
    if (request.op === 'keep') return this.#keepAsAsked(row, offer, request.explicitSourceId);
    const project = this.#options.project(offer.projectId);
    // A chosen correction without its project can't be saved any more, so the case ends here, for
    // `recover` as well as for `save`.
    if (selected && project === undefined) {
      this.#options.rows.drop(row);
      return { status: 'not-kept', offer };
    }
    // Apart from the case above, `recover` changes nothing: it only hands the offer back, whether
    // or not it was chosen.
    if (request.op === 'recover') return { status: 'open', offer, project: project?.name };
    if (!selected) throw new Error('The user has not chosen to keep this.');
    this.#save(row, offer);
    return { status: 'saved', offer, project: project?.name };
  }

  /** Where the captain agreed to a direction in just these words; nothing when they didn't. */
  heard({ id, scope, text }: { readonly id?: string | undefined } & Record<'scope' | 'text', string>) {
    // Scope and text must match exactly, and the offer must be selected. `id` comes without the
    // `d:` that offers carry. The answer exists only as long as the row does, and `#kept` drops
    // the row once the direction is saved.
    const chosen = this.#options.rows.list(CORRECTION_CASES).find(({ input: { offer, selected } }) => {
      const isOffered = offer?.directionId === `d:${id}` && offer.projectId === scope && offer.text === text;
      return selected && isOffered;
    });
    return chosen?.input.source.key;
  }

  /** Brings every case in line with the projects, cards and directions as they are now. */
  sweep(): void {
    // The order of the tests matters. `#keepAsAsked` withdraws the card when it selects, so a test
    // for the card before the one for `selected` would drop a case that still waits for its save.
    const { rows, cards, project, consumer } = this.#options;
    for (const row of rows.list(CORRECTION_CASES)) {
      const { offer, selected } = row.input;
      const stands = consumer.stands(row.input);
      if (offer === undefined) {
        // The steerwright has read the words and found nothing in them to keep.
        if (!stands || !rows.isBeforeSteerwright(row)) rows.drop(row);
      } else if (selected) this.#followSave(row, offer);
      else if (!cards.has(offer.cardId)) rows.drop(row);
      else if (!stands || project(offer.projectId) === undefined || this.#isKnown(offer)) {
        this.#withdraw(row, offer);
      }
    }
  }

  /** Forgets everything that the captain wrote, with the offers that came of it. */
  purge(): void {
    // The consumer's data and the rows go in one transaction. Chosen corrections that are not
    // saved yet are forgotten too, and their cards are withdrawn.
    const { consumer, rows } = this.#options;
    rows.atomic(() => {
      consumer.purge();
      for (const row of rows.list(CORRECTION_CASES)) this.#forget(row);
    });
  }

  /** The card as an earlier run raised it. */
  cardAgain({ id, title, body }: Card): HostCard {
    // The functions behind the buttons can't be stored, so they are built again from the card's id
    // alone.
    return { id, title, meta: '', body, actions: offerActions(this.#presses(id)) };
  }

  #offer(
    row: CorrectionRow,
    { projectId, text, directionId }: Extract<CorrectionRequest, { readonly op: 'offer' }>,
  ): CorrectionAnswer {
    const { directions } = this.#options;
    const project = this.#options.project(projectId);
    if (project === undefined) throw new Error(`There is no project "${projectId}".`);
    // After the choice the offer is fixed; other words here would replace what the captain agreed
    // to.
    if (row.input.selected) throw new Error('The user chose to keep this already: save it.');
    requireOrdinary(text);
    const known = directionId === undefined ? undefined : directions.read(directionId);
    // A direction that is found can be replaced only while it is not retired and only within its
    // own project.
    if (known && (!('text' in known) || known.retired || known.scope !== projectId)) {
      throw new Error(`There is no direction ${directionId} of the project ${project.name}.`);
    }
    // Nothing is left to ask when the project already has these exact words, so the row goes, with
    // the card of an earlier offer if there was one.
    if (this.#isKnown({ projectId, text })) {
      this.#forget(row);
      return { status: 'known' };
    }
    // `savedRevision` is the revision that the direction will have once this offer is saved: 1 for
    // a new one, 4 when it replaces revision 3. `#save` and `#standing` both rely on it. The
    // card's id is made from the row's id, so a second offer for the same row uses the same card,
    // and `#presses` can find the row again.
    const offer: CorrectionOffer = {
      ...OFFER_ACTION_IDS,
      cardId: CORRECTION_CARD + row.id,
      directionId: `d:${known?.id ?? randomUUID().slice(0, 8)}`,
      projectId,
      text,
      savedRevision: (known?.revision ?? 0) + 1,
    };
    this.#raise({ id: row.id, input: { ...row.input, offer } }, offer);
    return { status: 'offered', offer, project: project.name };
  }

  #raise(row: CorrectionRow, offer: CorrectionOffer, isUnsaved = false): void {
    const { rows, cards, project } = this.#options;
    const { cardId, text, projectId, directionId } = offer;
    // For a new direction there is nothing to read, so the card names no words that would be
    // replaced.
    const known = this.#known(directionId);
    const offered = {
      ...{ text, isUnsaved, project: project(projectId)?.name ?? '' },
      replaces: known?.text,
    };
    // Row and card change together: a card without its offer in the row could not be kept, and
    // `sweep` drops a row whose card is missing.
    rows.atomic(() => {
      rows.save(row);
      cards.hostCards.raiseHostCard(offerCard(cardId, offered, this.#presses(cardId)));
    });
  }

  #presses(cardId: string): Readonly<Record<'keep' | 'decline', ClickOwner>> {
    const { rows } = this.#options;
    // Cuts the prefix off the card's id to get the row's number. The row is looked up at the press
    // and not when the card is raised, so the press works on the offer as it is then.
    const pressed = () => rows.get(Number(cardId.slice(CORRECTION_CARD.length)), CORRECTION_CASES);
    return {
      // Keeping needs the row and fails when it is gone, while declining a case that is already
      // gone simply does nothing.
      keep: () => {
        const row = pressed();
        if (row === undefined) throw new CardChoiceUnavailableError(cardGone());
        return { alongside: () => this.#select(row) };
      },
      decline: () => {
        const row = pressed();
        return { alongside: () => row && rows.drop(row) };
      },
    };
  }

  /**
   * Saves before it asks, so that the steerwright is asked about a row that is already marked. It
   * opens no transaction of its own; `#keepAsAsked` wraps it in one.
   */
  #select({ id, input }: CorrectionRow): void {
    const { rows } = this.#options;
    const selected = { id, input: { ...input, selected: true as const } };
    rows.save(selected);
    rows.askSteerwright(selected);
  }

  #keepAsAsked(row: CorrectionRow, offer: CorrectionOffer, explicitSourceId: number): CorrectionAnswer {
    const { rows, cards, cardStore, tasks } = this.#options;
    // The line must be the captain's own, written under this very card and not blank. Without this
    // test the steerwright could select an offer on its own word.
    const written = cardStore.captainInput(explicitSourceId);
    if (written?.cardId !== offer.cardId || written.text.trim() === '') {
      throw new Error('Name the actual captain-written request on this offer.');
    }
    // A repeated request changes nothing and gets the same answer. The first one selects the row,
    // closes the card's open task and withdraws the card in one transaction, so that no button
    // stays for a choice already made.
    if (!row.input.selected) {
      rows.atomic(() => {
        this.#select({ id: row.id, input: { ...row.input, explicitSourceId } });
        const own = tasks.capture.openCardTaskFor(offer.cardId);
        if (own) {
          tasks.close(own.id, { status: 'done', reason: 'answered', actor: 'captain', text: AWAITS_SAVING });
        }
        cards.hostCards.withdrawHostCard(offer.cardId, AWAITS_SAVING);
      });
    }
    return { status: 'selected', offer };
  }

  #save(row: CorrectionRow, offer: CorrectionOffer): void {
    const { directions } = this.#options;
    const { directionId: id, projectId: scope, text, savedRevision } = offer;
    // A direction that already stands as chosen is not written again, so a save repeated after a
    // failure between the write and the drop of the row just finishes the case.
    if (this.#standing(offer) === 'unsaved') {
      const actor = { kind: 'steerwright', heardCaptain: true } as const;
      // Revision 1 means a new direction. Otherwise the expected current revision is passed on:
      // with `savedRevision` 4 this revises revision 3.
      if (savedRevision === 1) directions.change(actor, { op: 'add', id, scope, text });
      else directions.change(actor, { op: 'revise', id, revision: savedRevision - 1, text });
    }
    // Checked by reading again, not by trusting the write. When it throws, the row stays and
    // `sweep` settles the case later.
    if (this.#standing(offer) !== 'saved') {
      throw new Error('The direction changed after saving; read its current wording before guiding work.');
    }
    this.#kept(row, offer);
  }

  #kept(row: CorrectionRow, { projectId, text }: CorrectionOffer): void {
    const { rows, project, tell } = this.#options;
    // Dropped before it is told, so that the next sweep doesn't find the row and announce it a
    // second time.
    rows.drop(row);
    tell(keptProjectDirection(project(projectId)?.name ?? '', text));
  }

  /** How the direction stands: as the captain chose it, not saved yet, or changed by somebody since. */
  #standing({
    directionId,
    projectId,
    text,
    savedRevision,
  }: CorrectionOffer): 'saved' | 'unsaved' | 'changed' {
    // With `savedRevision` 4, a live revision 3 is `unsaved`, revision 4 with the same text and
    // scope is `saved`, and revision 5 is `changed`. A retired direction is `changed` at whatever
    // revision.
    const direction = this.#known(directionId);
    if (direction === undefined) return 'unsaved';
    if (direction.revision < savedRevision && !direction.retired) return 'unsaved';
    const isAsChosen =
      direction.revision === savedRevision &&
      !direction.retired &&
      direction.text === text &&
      direction.scope === projectId;
    return isAsChosen ? 'saved' : 'changed';
  }

  /** The direction; nothing where there is none, or while none can be read. */
  #known(directionId: string): StandingDirection | undefined {
    // A store that can't be read looks like a missing direction, so `#standing` says `unsaved` and
    // the case isn't dropped as `changed` by mistake.
    const direction = whileReadable(() => this.#options.directions.read(directionId));
    return direction && 'text' in direction ? direction : undefined;
  }

  /** The project has a direction in these words: the captain may have asked for it elsewhere. */
  #isKnown({ projectId, text }: Pick<CorrectionOffer, 'projectId' | 'text'>): boolean {
    // While the directions can't be read, the words count as not known, so `sweep` doesn't
    // withdraw an open offer for that reason.
    const directions = whileReadable(() => this.#options.directions.applying(projectId)) ?? [];
    return directions.some((direction) => direction.text === text);
  }

  /** A save that doesn't come is asked for again, later each time, and in the end the captain decides anew. */
  #followSave(row: CorrectionRow, offer: CorrectionOffer): void {
    const { rows, project, now } = this.#options;
    const standing = this.#standing(offer);
    if (standing === 'saved') {
      this.#kept(row, offer);
      return;
    }
    // Still waiting for the steerwright, so the time to ask again doesn't start yet.
    if (rows.isBeforeSteerwright(row)) return;
    // Other words need another offer.
    if (standing === 'changed' || project(offer.projectId) === undefined) {
      rows.drop(row);
      return;
    }
    // `unsaved` counts the repeated requests so far. From 0, the first sweep after the review sets
    // a time 5 minutes ahead; a sweep at or after that time raises the count to 1 and asks. The
    // next waits are 30 and 120 minutes, and at 3 there is no wait left.
    const { unsaved = 0, askAgainAt, ...input } = row.input;
    const wait = ASK_AGAIN_MS[unsaved];
    if (wait === undefined) {
      // Without the selection, the count and the time, the row is an open offer again, and a new
      // choice starts from 0. The card is raised marked as unsaved.
      const { selected: _, explicitSourceId: __, ...unchosen } = input;
      this.#raise({ id: row.id, input: unchosen }, offer, true);
    } else if (askAgainAt === undefined) {
      rows.save({ id: row.id, input: { ...input, unsaved, askAgainAt: now() + wait } });
    } else if (askAgainAt <= now()) {
      // `askAgainAt` was taken out of `input` above, so the next sweep after the review sets a new
      // time with the longer wait.
      const again = { id: row.id, input: { ...input, unsaved: unsaved + 1 } };
      rows.atomic(() => {
        rows.save(again);
        rows.askSteerwright(again);
      });
    }
  }

  /**
   * Only a row with an offer can have a card to withdraw.
   */
  #forget(row: CorrectionRow): void {
    if (row.input.offer) this.#withdraw(row, row.input.offer);
    else this.#options.rows.drop(row);
  }

  #withdraw(row: CorrectionRow, { cardId }: CorrectionOffer): void {
    const { rows, cards } = this.#options;
    // Row and card go together, so no card stays whose press would find nothing.
    rows.atomic(() => {
      rows.drop(row);
      cards.hostCards.withdrawHostCard(cardId, 'nothing is left to keep');
    });
  }
}

function whileReadable<Read>(read: () => Read): Read | undefined {
  try {
    return read();
  } catch (error) {
    // Only an unavailable store is read as nothing; any other error is thrown on, so that a real
    // failure isn't taken for a missing direction.
    if (KnowledgeUnavailableError.of(error)) return undefined;
    throw error;
  }
}
