import { mergeEffectOf } from '../../../shared/cards/actions.ts';
import type { Card } from '../../../shared/cards/card.ts';
import { isClosedTask, type TaskRecord } from '../../../shared/records/task.ts';
import { RIGORS } from '../../../shared/records/workShape.ts';
import { heldMergeOf, withMergeBack, withMergeHeld } from '../../cards/heldMerge.ts';
import { SUPERVISOR_STEER } from '../../crew/crewCore.ts';
import { mergeCardBehindWake } from '../../wakes/settling.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import { endsItsTask, type MergeCardWalks } from './mergeCardWalks.ts';

type Host = Pick<SettleServiceHost, 'cards' | 'crew' | 'notify' | 'publishing' | 'tasks'>;

const BEHIND = 'a newer version was pushed after this card went up.';

/**
 * Keeps merge cards from offering a version that their change has left behind. Such a card offers no merge until its story
 * is published at the new version: where its words still hold the app does so itself, and else its crewmate hears of it.
 */
export class HeldMergeCards {
  readonly #host: Host;
  readonly #walks: MergeCardWalks;
  /** For each task the version, with its story's publication, that its card was last brought up to, or couldn't be. */
  readonly #tried = new Map<string, string>();
  /** How carefully each task worked when it was last looked at. */
  readonly #care = new Map<string, number>();
  readonly #following = new Map<string, Promise<void>>();

  constructor(host: Host, walks: MergeCardWalks) {
    this.#host = host;
    this.#walks = walks;
  }

  /**
   * Compares the task's merge card with its change. Settles once the card shows the change's version again, or its crewmate
   * has been told that it must see to that; while the crewmate is in its turn, it may be about to.
   */
  async look(taskId: string): Promise<void> {
    const { cards, crew, tasks } = this.#host;
    this.#holdSteerwrights(taskId);
    const behind = this.#behind(taskId);
    if (behind === undefined) return;
    const { card, version } = behind;
    const task = tasks.get(taskId);
    if (!heldMergeOf(card)) cards.redraw(withMergeHeld(card, 'cardMergeBehind'));
    if (crew.sessions.conversationBusy(taskId) || this.#walks.isWalking(taskId)) return;
    // One that was sent back returns with its new version once that is checked.
    if (card.awaiting === 'close-out' && card.sentBackAt !== undefined && task && checksRun(task)) return;
    const { story, step } = this.#storyAt(taskId, version);
    if (!this.#following.has(taskId) && this.#tried.get(taskId) !== step) {
      this.#tried.set(taskId, step);
      const following = this.#follow(taskId, card, { version, story });
      this.#following.set(taskId, following);
      // Whoever looks hears why it failed.
      const forget = () => void this.#following.delete(taskId);
      following.then(forget, forget);
    }
    await this.#following.get(taskId);
  }

  /**
   * Takes the task's merge card down once the task works with more care than when the card was last looked at: it was made
   * under less.
   */
  async careChanged(taskId: string): Promise<void> {
    const { cards, tasks } = this.#host;
    const task = tasks.get(taskId);
    if (task === undefined) return;
    const care = RIGORS.indexOf(tasks.policiesOf(task).rigor.value);
    const before = this.#care.get(taskId) ?? care;
    this.#care.set(taskId, care);
    const card = care > before ? this.#walks.cardOf(taskId) : undefined;
    if (card === undefined) return;
    cards.close(card.id, { actor: 'crewmate', taskId }, 'Its task works with more care now.');
    await this.#steer(taskId, card, 'its task works with more care now, so the card was taken down.');
  }

  /** Shows the captain at once that the card, which they just clicked, is behind its change. */
  showHeld(cardId: string): void {
    const { cards, tasks } = this.#host;
    const card = cards.get(cardId);
    const task = tasks.get(card?.taskId ?? '');
    if (!card || !task) return;
    if (card.author === 'steerwright') {
      this.#holdSteerwrights(task.id);
      return;
    }
    const isBehind = versionPast(task, card) !== undefined && !heldMergeOf(card);
    cards.showNow(isBehind ? withMergeHeld(card, 'cardMergeBehind') : card);
  }

  /** The steerwright shows its own cards again itself, once it has heard that their change went on. */
  #holdSteerwrights(taskId: string): void {
    const { cards, notify, tasks } = this.#host;
    const task = tasks.get(taskId);
    if (task === undefined || isClosedTask(task) || task.delivery?.ci === 'merged') return;
    for (const card of cards.about(taskId)) {
      const offers = card.author === 'steerwright' && !card.ended && card.actions.some(mergeEffectOf);
      if (!offers || versionPast(task, card) === undefined) continue;
      cards.showNow(withMergeHeld(card, 'cardMergeBehind'));
      notify(mergeCardBehindWake(card, BEHIND, task), taskId);
    }
  }

  /** The task's merge card while it shows another version than the change's; one that caught up offers its merge again. */
  #behind(taskId: string): { readonly card: Card; readonly version: string } | undefined {
    const task = this.#host.tasks.get(taskId);
    const card = this.#walks.cardOf(taskId);
    if (task === undefined || card === undefined || isClosedTask(task)) return undefined;
    const held = heldMergeOf(card)?.reason;
    if (held === 'cardMergeNext') return undefined;
    const version = versionPast(task, card);
    if (version === undefined && held) this.#host.cards.redraw(withMergeBack(card));
    return version === undefined ? undefined : { card, version };
  }

  /** The story that is published at the version, and how far its publication has come. */
  #storyAt(taskId: string, version: string): { readonly story: number | undefined; readonly step: string } {
    const { published, publication } = this.#host.tasks.delivery.changePresentation(taskId) ?? {};
    const story = published?.head === version ? published.revision : undefined;
    const isUncertain = publication?.head === version && publication.state === 'uncertain';
    return { story, step: `${version} ${isUncertain ? 'uncertain' : (story ?? '')}` };
  }

  async #follow(
    taskId: string,
    card: Card,
    { version, story }: { readonly version: string; readonly story: number | undefined },
  ): Promise<void> {
    const { id: cardId, presentationRevision } = card;
    // The merge that the app draws ends the task.
    const isDrawn = endsItsTask(card);
    try {
      if (isDrawn && story !== undefined) {
        if (!(await this.#walks.draw(taskId, cardId, { revision: story, head: version }))) return;
      } else if (isDrawn && presentationRevision !== undefined) {
        const { ready } = await this.#host.publishing.walk(taskId);
        const isStill = this.#behind(taskId)?.version === version;
        if (ready?.head === version && isStill && !(await this.#walks.draw(taskId, cardId, ready))) return;
      }
    } catch (error) {
      console.error(`[settle] The merge card of task ${taskId} could not follow its change:`, error);
    }
    this.#tried.set(taskId, this.#storyAt(taskId, version).step);
    await this.#tell(taskId, version);
  }

  async #tell(taskId: string, version: string): Promise<void> {
    const { tasks } = this.#host;
    const behind = this.#behind(taskId);
    // What was merged or closed meanwhile takes its card along, and a crewmate's own call tells it more.
    if (behind?.version !== version || tasks.get(taskId)?.delivery?.ci === 'merged') return;
    if (!this.#walks.isWalking(taskId)) await this.#steer(taskId, behind.card, BEHIND);
  }

  async #steer(taskId: string, card: Card, reason: string): Promise<void> {
    try {
      await this.#host.crew.steer.steerInternal(taskId, mergeCardBehindWake(card, reason), SUPERVISOR_STEER);
    } catch (error) {
      console.error(`[settle] Task ${taskId}'s crewmate didn't hear that its merge card is behind:`, error);
    }
  }
}

/** The version of the task's change, where it isn't the one that the card shows. */
export function versionPast({ delivery }: TaskRecord, { headSha: shown }: Card): string | undefined {
  const { headSha: now, checkTarget, prNumber } = delivery ?? {};
  // What was read last is another change's.
  if (checkTarget?.prNumber !== undefined && checkTarget.prNumber !== prNumber) return undefined;
  return now === shown || shown === undefined ? undefined : now;
}

/** Whether something that ends by itself still checks the change's newest version. */
export function checksRun({ delivery }: TaskRecord): boolean {
  const { headSha, ciWatch, runWatches = [] } = delivery ?? {};
  const isWatched = ciWatch !== undefined && ciWatch.head === headSha && delivery?.ci === 'pending';
  return isWatched || runWatches.some((watch) => watch.headSha === undefined || watch.headSha === headSha);
}
