/*
 * Takes a task's change to its merge card by two ways in: a call that walks the story to
 * publication and draws the card, and the admission of a card that the crewmate composed itself.
 * Both first rule out a task that can't deliver, then read the checks, then ask for the verdict on
 * one version, so the verdict sees the fresh reading. Putting a card up also records what it
 * offers and ends an approval of an earlier version. The set of walking tasks tells other code to
 * leave a card alone while a call is at work on it.
 */
import { type CardAction, mergeEffectOf } from '../../../shared/cards/actions.ts';
import { type Card, DECISION_CARD_PRIORITY } from '../../../shared/cards/card.ts';
import { crewmateCardId, crewmateCardPrefix, parseStableCardId } from '../../../shared/cards/ids.ts';
import { keptLabel } from '../../../shared/cards/words.ts';
import { said, saidMark } from '../../../shared/i18n/said.ts';
import { candidateHead, standingAuthorization } from '../../../shared/records/mergeApproval.ts';
import { isClosedTask, type TaskRecord } from '../../../shared/records/task.ts';
import type { CompletionCard, CompletionCards } from '../../cards/crewmateCards.ts';
import { heldMergeOf } from '../../cards/heldMerge.ts';
import { CardRefusedError } from '../../tools/cardRefusedError.ts';
import { decidedCardWidth } from '../../tools/cardWidth.ts';
import type { CrewmateToolDelegate, EmittedCardInput } from '../../tools/crewmateToolDelegate.ts';
import { mergeRefusal, plainReason } from '../closing/mergeRefusal.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { CompletionPresentation, MergeCardWalk } from '../settlingCore.ts';
import { type SeenChange, type VerdictHost, verdictOn } from '../verdict/gatherMergeFacts.ts';
import { type MergeReason, ROAD_OF } from '../verdict/mergeVerdict.ts';
import { isFinishingMerge } from './changeOnCard.ts';
import { type ChecksRefusal, checksRefusal } from './checksOnCard.ts';
import { keepStoryFiles } from './storyFiles.ts';

type Host = VerdictHost &
  Pick<
    SettleServiceHost,
    | 'approvals'
    | 'cards'
    | 'changes'
    | 'checks'
    | 'crew'
    | 'mediaDir'
    | 'now'
    | 'publishing'
    | 'repoOf'
    | 'reviewing'
    | 'tasks'
  >;
type Shown = Parameters<NonNullable<CrewmateToolDelegate['onShowMergeCard']>>[0];

/** Who supplies what a walk to the merge card stopped at. */
const SUPPLIERS = {
  crewmate: 'you.',
  reviewer: 'the independent reviewer, through the steerwright',
  app: 'the app: call show_merge_card again once it can be done',
} as const;

/** The merge of the task's own change, as the app offers it. */
export const FINISHING_MERGE: CardAction = {
  id: 'merge',
  ...keptLabel(said('cardMergePull')),
  default: true,
  effect: { kind: 'merge', after: 'close' },
};

/** Takes crewmates' changes to their merge cards, and decides when a card may offer a merge. */
export class MergeCardWalks implements CompletionCards {
  readonly #host: Host;
  /**
   * Tasks whose call is under way; the code that follows changes stays quiet about these cards, as
   * the call's own answer tells the crewmate more.
   */
  readonly #walking = new Set<string>();

  constructor(host: Host) {
    this.#host = host;
  }

  /** Whether a crewmate's call is taking the task's card further now. */
  isWalking(taskId: string): boolean {
    return this.#walking.has(taskId);
  }

  /** The task's open card for its own merge, also while that is held back. */
  cardOf(taskId: string): Card | undefined {
    return this.#host.cards
      .about(taskId)
      .find((card) => !card.ended && card.author === 'crewmate' && mergesOf(card).some(isOwnMerge));
  }

  /** The answer of `show_merge_card`: what was done, what is missing and who supplies it. */
  async show(taskId: string, asked: Shown, alongside: (answer: string) => void = () => {}): Promise<string> {
    this.#walking.add(taskId);
    try {
      return (await this.#show(taskId, asked, alongside)).join('\n');
    } finally {
      // Runs on failure too; a task left in the set would count as walking from then on, and its
      // crewmate would not be told that its card is behind.
      this.#walking.delete(taskId);
    }
  }

  /**
   * Turns a card that the crewmate wrote into the one that may go up, or throws the refusal. The
   * version it was judged at is returned with it, so that the offer is recorded for that same
   * version.
   */
  async admit(taskId: string, card: EmittedCardInput): Promise<CompletionCard> {
    const { approvals, publishing, reviewing } = this.#host;
    // A card that merges a review's change answers to the review's gate alone and skips the checks
    // and story of the task's own change.
    const review = card.actions.map(reviewOf).find((id) => id !== undefined);
    if (review !== undefined) {
      const problem = reviewing.reviewGate(taskId, review);
      if (problem !== undefined) throw new Error(`Card refused: ${problem}`);
      return { card };
    }
    const barred = this.#barred(taskId);
    if (barred !== undefined) throw new Error(`Card refused: ${barred}`);
    // The revision on the card merely says that it wants a story. The number that is used comes
    // from the walk: a card that names 3 goes up with 4 if 4 is what stands published.
    const story = card.presentationRevision === undefined ? undefined : await this.#publishedStory(taskId);
    // Has to come before the verdict, which takes the checks from the task's record.
    const held = await this.#readChecks(taskId);
    // The story's version wins over the change's current one, because the card will show that
    // story.
    const headSha = story?.head ?? (await this.version(taskId));
    const covered = headSha === undefined ? undefined : approvals.coveredRefusal(taskId, headSha);
    if (covered !== undefined) throw new Error(covered);
    // Without a version there is nothing to judge, and after a failed reading the verdict would
    // rest on old checks.
    const reason = held || headSha === undefined ? undefined : this.#reasonAt(taskId, headSha);
    const refusal = held ?? (headSha !== undefined && checksIn(headSha, reason));
    if (refusal) {
      const { text, running } = refusal;
      throw new CardRefusedError(text, { reason: 'checks', why: text, running });
    }
    // Refusals about the checks were thrown above in their own form; what arrives here is a reason
    // of another kind.
    if (reason) throw new Error(`Card refused: ${plainReason(reason)}.`);
    // A card without a story keeps the crewmate's own title and body.
    if (story === undefined) return { card, headSha };
    const { revision: presentationRevision } = story;
    const { title, body } = await publishing.completionPresentation(taskId, presentationRevision);
    await keepStoryFiles(this.#host, taskId, body);
    // The note on what changed since the captain last looked goes ahead of the story, so it is
    // part of the body without being part of the published text.
    const news = card.sinceSeen ? saidMark(said('cardSinceSeen', { changes: card.sinceSeen }), 'p') : '';
    return { card: { ...card, presentationRevision, title, body: news + body }, headSha };
  }

  /**
   * Together with the method after it, this does for an admitted card what drawing does by itself:
   * record the offer, then end an older approval. Cards for a review leave both alone.
   */
  offers(taskId: string, cardId: string, { card, headSha }: CompletionCard): void {
    if (!offersReview(card)) this.#offers(taskId, cardId, headSha, card.presentationRevision);
  }

  shown(taskId: string, { card, headSha }: CompletionCard): void {
    if (!offersReview(card)) this.#endOlderYes(taskId, headSha);
  }

  /** The version of the task's change: as its code host was last read, or as it is committed where it has none. */
  async version(taskId: string): Promise<string | undefined> {
    const { changes, tasks } = this.#host;
    const known = tasks.get(taskId)?.delivery?.headSha;
    // A string in place of a location means that the project has no code host, so the version is
    // read from the commits instead of the record.
    if (typeof changes.locate(taskId) !== 'string') return known;
    const headSha = await changes.committedHead(taskId);
    // Writes only on a difference, so that asking for the version again leaves the record as it
    // is.
    if (known !== headSha) tasks.delivery.recordCheckFacts(taskId, { headSha });
    return headSha;
  }

  /** Draws the task's merge card from a published story, as a new card or in place of the one that is up. */
  async draw(
    taskId: string,
    cardId: string,
    { revision, head }: ReadyStory,
    alongside: () => void = () => {},
  ): Promise<string | undefined> {
    const { approvals, cards, crew, publishing, tasks } = this.#host;
    // Remembered before the waits below, to tell afterwards whether a newer version was read
    // meanwhile. With A known and B drawn, B is recorded if the record still says A; if it has
    // moved on to C, C stays and the card counts as behind.
    const known = tasks.get(taskId)?.delivery?.headSha;
    const presentation = await publishing.completionPresentation(taskId, revision);
    await keepStoryFiles(this.#host, taskId, presentation.body);
    // Read again after the waits, since the task may have been closed during them.
    const task = tasks.get(taskId);
    if (task === undefined || isClosedTask(task)) return 'Card refused: your task is closed.';
    // The captain may have clicked meanwhile.
    const covered = approvals.coveredRefusal(taskId, head);
    if (covered !== undefined) return covered;
    const open = cards.get(cardId);
    // A redrawn card keeps its label; a new one takes that of the live crewmate, or none.
    const meta = open?.meta ?? crew.live.get(taskId)?.label ?? '';
    const card = this.#cardFrom(task, presentation, { id: cardId, meta, revision, head });
    // A version that was read meanwhile is a newer one, which holds the card.
    if (known !== head && task.delivery?.headSha === known) {
      tasks.delivery.recordCheckFacts(taskId, { headSha: head });
    }
    // Handed to the card's write, so the record of the offer goes along with the card whichever of
    // the two writes is made.
    const offers = () => {
      this.#offers(taskId, cardId, head, revision);
      alongside();
    };
    // An open card is redrawn in place unless the crewmate is in its turn, and fields that the new
    // drawing doesn't set stay as they were. Otherwise the card is put up the usual way.
    if (open && !crew.sessions.conversationBusy(taskId)) cards.redraw({ ...open, ...card }, offers);
    else cards.put(card, offers);
    this.#endOlderYes(taskId, head);
    return undefined;
  }

  async #show(
    taskId: string,
    { id, story, reply, answersMessage }: Shown,
    alongside: (answer: string) => void,
  ): Promise<readonly string[]> {
    const { approvals, cards, publishing } = this.#host;
    const prefix = crewmateCardPrefix(taskId);
    // The prefix is removed before parsing, so an id names the same card with or without it. An id
    // that doesn't parse is used as given.
    const named = crewmateCardId(taskId, parseStableCardId(id.replace(prefix, '')) ?? id);
    const barred = this.#barred(taskId);
    if (barred !== undefined) return [`Card refused: ${barred}`];
    const { did, stop, ready } = await publishing.walk(taskId, story);
    // What the walk did is reported even when a later step refuses, so each answer from here on
    // starts with these lines.
    const lines = did.length > 0 ? [`Did: ${did.join(' ')}`] : [];
    if (stop) return [...lines, ...missing(stop.step, stop.missing, SUPPLIERS[stop.by])];
    if (ready === undefined) throw new Error('The walk to the merge card came to no end.');
    const covered = approvals.coveredRefusal(taskId, ready.head);
    if (covered !== undefined) return [...lines, covered];
    const unread = await this.#readChecks(taskId);
    // Skipped after a failed reading, whose own words then become the refusal.
    const reason = unread ? undefined : this.#reasonAt(taskId, ready.head);
    const held = unread ?? checksIn(ready.head, reason);
    // Checks come apart from other reasons because their refusal may be kept on the record and may
    // name the checks themselves as the supplier.
    if (held) return [...lines, ...this.#missingChecks(taskId, ready, held)];
    if (reason) return [...lines, ...missing(reason.gate, `${plainReason(reason)}.`, 'the steerwright')];
    // The task's open merge card wins over the id that was asked for, which keeps the task to one
    // such card: with "merge" up and "final" asked for, "merge" is revised and the answer says so.
    const cardId = this.cardOf(taskId)?.id ?? named;
    if (cardId !== named) {
      const [up, given] = [cardId, named].map((one) => one.replace(prefix, ''));
      lines.push(`Your open merge card is ${up}, so this revises it instead of putting up ${given}.`);
    }
    const shown = `Showed the merge card from story revision ${ready.revision}. The captain sees it once your turn ends.`;
    const refused = await this.draw(taskId, cardId, ready, () => {
      // A line under the card is a write of its own.
      if (reply === undefined) alongside([...lines, shown].join('\n'));
    });
    // A refusal from drawing means that no card was written, so the turn isn't credited with one
    // and no reply is added.
    if (refused !== undefined) return [...lines, refused];
    this.#host.crew.live.get(taskId)?.turn?.cards.add(cardId);
    lines.push(shown);
    if (reply !== undefined) {
      const line = { cardId, text: reply, answersMessage };
      const written = cards.threads.replyAs({ actor: 'crewmate', taskId }, line);
      // The card is up by now, so a refused reply adds its reason to the answer without undoing
      // anything.
      if (written.effect === 'refused') lines.push(written.refusal);
    }
    return lines;
  }

  /** The story that a card names by its revision, as it stands published at the change's own version. */
  async #publishedStory(taskId: string): Promise<ReadyStory> {
    // Walks without a new story, so what is missing comes back as a stop, and its words become the
    // refusal.
    const { ready, stop } = await this.#host.publishing.walk(taskId);
    if (ready === undefined)
      throw new Error(`Card refused: ${stop?.missing ?? 'its story is not published.'}`);
    return ready;
  }

  #cardFrom(
    task: TaskRecord,
    { title, body }: CompletionPresentation,
    { id, meta, revision, head }: ReadyStory & Pick<Card, 'id' | 'meta'>,
  ) {
    return {
      ...({ id, taskId: task.id, author: 'crewmate', meta, title, body } as const),
      actions: [FINISHING_MERGE],
      priority: DECISION_CARD_PRIORITY,
      width: decidedCardWidth(body),
      presentationRevision: revision,
      headSha: head,
    };
  }

  #offers(taskId: string, cardId: string, head: string | undefined, revision: number | undefined): void {
    // Unknown values are left out of the offer rather than written as undefined.
    const offer = {
      cardId,
      ...(head !== undefined && { headSha: head }),
      ...(revision !== undefined && { presentationRevision: revision }),
    };
    this.#host.tasks.delivery.recordCompletionOffer(taskId, offer);
  }

  /** Ends the yes to an earlier version that a merge card takes the place of. */
  #endOlderYes(taskId: string, head: string | undefined): void {
    const { approvals, tasks } = this.#host;
    const { delivery } = tasks.get(taskId) ?? {};
    const standing = standingAuthorization(delivery);
    // An approval stays if it belongs to a review, if the card's version is unknown, or if it
    // already covers this version.
    if (!standing || standing.review || head === undefined || candidateHead(standing) === head) return;
    // An approval given for another pull request is not superseded by this card.
    if (standing.target.prNumber !== delivery?.prNumber) return;
    approvals.endAuthorization(taskId, 'superseded', 'a merge card went up at a newer version');
  }

  /** Reads the checks as they are now, and has their end wake the crewmate; a project without a code host has none. */
  async #readChecks(taskId: string): Promise<ChecksRefusal | undefined> {
    const { changes, checks } = this.#host;
    if (typeof changes.locate(taskId) === 'string') return undefined;
    const { checked, text } = await checks.run(taskId);
    // Success returns nothing because the results are taken from the task's record afterwards; a
    // failed reading is itself the refusal.
    return checked ? undefined : { text: `Card refused: ${text}`, running: false, kept: false };
  }

  /** The weightiest reason against a merge of the version. Failures that the crewmate explained go to the captain. */
  #reasonAt(taskId: string, head: string): MergeReason | undefined {
    const { changes, tasks } = this.#host;
    const { delivery } = tasks.get(taskId) ?? {};
    const diagnoses = delivery?.ciRepair?.diagnoses ?? [];
    // Explanations count for this version alone, so one given before a push doesn't excuse the
    // same check after it.
    const known = diagnoses.flatMap(({ headSha, check }) => (headSha === head ? check : []));
    const isHosted = typeof changes.locate(taskId) !== 'string';
    // Without a code host this is false, and spreading false adds nothing: the verdict then gets
    // no facts about checks at all.
    const checks = isHosted && { checks: { reading: delivery?.checks, known } };
    // Relies on the verdict listing its reasons by weight; undefined means that nothing speaks
    // against the merge.
    return this.#against(taskId, { head, ...checks })[0];
  }

  /** Why the task has no change that a card could offer, whatever its crewmate has committed. */
  #barred(taskId: string): string | undefined {
    const { tasks } = this.#host;
    // Asked without a version, so the other reasons in the list say nothing yet and are passed
    // over.
    const barred = this.#against(taskId, {}).find(({ gate }) => gate === 'deliverable');
    return barred && mergeRefusal(tasks.graph.mustResolve(taskId), barred, 'merge-pr').text;
  }

  #against(taskId: string, seen: SeenChange): readonly MergeReason[] {
    const { tasks } = this.#host;
    // How the task's policy has it deliver picks the road on which the verdict judges it.
    const { delivery } = tasks.policiesOf(tasks.graph.mustResolve(taskId));
    return verdictOn(this.#host, taskId, { road: ROAD_OF[delivery.value], seen });
  }

  #missingChecks(
    taskId: string,
    { title }: Pick<NonNullable<MergeCardWalk['ready']>, 'title'>,
    { text, running, kept }: ChecksRefusal,
  ): readonly string[] {
    const { tasks, now } = this.#host;
    // Refusals that end by themselves or by another call are not recorded; failed checks and
    // checks that wait for a manual start are.
    if (kept) {
      const cardRefusal = { at: now(), title, reason: 'checks', why: text };
      tasks.delivery.recordPermissionRecords(taskId, { cardRefusal });
    }
    // Running checks tell the crewmate to end its turn and wait, while in other states it has to
    // act itself.
    const by = running
      ? 'the checks: end your turn, and the app wakes you when they finish.'
      : SUPPLIERS.crewmate;
    return missing('checks', text, by);
  }
}

function checksIn(head: string, reason: MergeReason | undefined): ChecksRefusal | undefined {
  // Other gates give undefined, and the callers then word the reason themselves.
  return reason?.gate === 'checks' ? checksRefusal(head, reason) : undefined;
}

interface ReadyStory {
  readonly revision: number;
  readonly head: string;
}

function missing(step: string, what: string, by: string): readonly string[] {
  return [`Missing (${step}): ${what}`, `Supplied by: ${by}`];
}

/** Whether the card's merge ends its task, also while it is held back. */
export function endsItsTask(card: Card): boolean {
  return mergesOf(card).some(isFinishingMerge);
}

function mergesOf(card: Card): readonly CardAction[] {
  // Includes the actions that a held card has set aside, so a card is still found as the task's
  // merge card while it offers no merge.
  return [...card.actions, ...(heldMergeOf(card)?.actions ?? [])].filter(mergeEffectOf);
}

function isOwnMerge(action: CardAction): boolean {
  // A merge that names no review is taken as the merge of the task's own change.
  return reviewOf(action) === undefined;
}

function offersReview({ actions }: Pick<EmittedCardInput, 'actions'>): boolean {
  return actions.some((action) => reviewOf(action) !== undefined);
}

function reviewOf(action: CardAction): string | undefined {
  return mergeEffectOf(action)?.review;
}
