/*
 * Guards the way of a change's story from a staged draft to a numbered revision, to its
 * publication, to the merge card. Saving, publishing and refreshing take turns in one queue per
 * task, because each reads the ledger, awaits the working copy or the host, and then writes. A
 * ledger object is made for each use over the task records, so no story state is held here between
 * calls. Which ledger applies depends on the task and the branch together.
 */
import {
  type ChangePresentation,
  type ChangePresentationRecord,
  hostedPresentation,
  storyRevision,
} from '../../../shared/records/changeStory.ts';
import { presentationCommitMessage } from '../../../shared/story/commitMessage.ts';
import { contributorDisclosure } from '../../../shared/story/disclosure.ts';
import { presentationCardBody } from '../../../shared/story/storyCardBody.ts';
import { LIVE_VALIDATION_WORDS } from '../../../shared/words/liveValidation.ts';
import { QueuesOfOne } from '../../common/queueOfOne.ts';
import type { Forge, ForgeChange } from '../../forge/forge.ts';
import { acceptedValidation } from '../../tasks/validation/readValidation.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { CompletionPresentation, Stories } from '../settlingCore.ts';
import { type PublishAsk, publishStory } from './publishStory.ts';
import { discardStaged, type StagedStory, sha256Of } from './stagedStory.ts';
import { presentationContentHash, StoryLedger } from './storyLedger.ts';
import { drawnMap } from './storyMaps.ts';

type Host = Pick<SettleServiceHost, 'tasks' | 'repoOf' | 'changes' | 'mediaDir' | 'namingRule'>;

/** The saved stories of changes: told at one version, published with it, and read back before anybody relies on it. */
export class ChangePresentations implements Stories {
  readonly #host: Host;
  /**
   * Keyed by task alone, so the stories of two branches of one task wait for each other too.
   */
  readonly #queues = new QueuesOfOne<string>();

  constructor(host: Host) {
    this.#host = host;
  }

  ledger(taskId: string, branch?: string): ChangePresentationRecord | undefined {
    return this.#host.tasks.delivery.changePresentation(taskId, branch);
  }

  /**
   * Throws unless the published story is at the change's head and is also the newest revision.
   * With revision 2 published at the right head and revision 3 saved since, it still throws,
   * because what readers see is no longer the latest story.
   */
  assertPublished(taskId: string, change: ForgeChange, forge: Forge): void {
    const ledger = this.ledger(taskId, change.branch);
    const label = forge.label(change);
    if (ledger?.published === undefined) {
      throw new Error(`The story of ${label} has not been published: its crewmate does so with open_change.`);
    }
    const { published, revisions } = ledger;
    if (published.head === change.headSha && revisions.at(-1)?.revision === published.revision) return;
    throw new Error(
      `The story must be published and read back at ${change.headSha}, the version of ${label}: what stands there tells of revision ${published.revision} at ${published.head}.`,
    );
  }

  /**
   * The published revision supplies the words. With nothing published the lookup gets no number
   * and yields the newest revision, and without any story there is no message.
   */
  commitMessage(taskId: string): string | undefined {
    const ledger = this.ledger(taskId);
    const story = storyRevision(ledger, ledger?.published?.revision);
    return story && presentationCommitMessage(story, this.#host.namingRule()?.footers);
  }

  /**
   * Answers only for a story that is not hosted. The revision named by the ledger's `completion`
   * goes before the newest one: with 2 there and 3 saved since, the answer is revision 2.
   */
  readyPresentation(taskId: string): ChangePresentation | undefined {
    const ledger = this.ledger(taskId);
    const newest = storyRevision(ledger);
    if (newest === undefined || hostedPresentation(newest)) return undefined;
    return storyRevision(ledger, ledger?.completion?.revision) ?? newest;
  }

  /**
   * Saves a staged story as the newest revision of the change on the branch that the working copy is on; `alongside` gets its
   * number within the write.
   */
  prepare(
    taskId: string,
    staged: StagedStory,
    forge: Forge | undefined,
    alongside: (revision: number) => void = () => {},
  ): Promise<number> {
    return this.#inTurn(taskId, async () => {
      const { changes, mediaDir } = this.#host;
      try {
        // Compared within the turn, because commits may have landed while the story was staged or
        // waited in the queue.
        if ((await changes.committedHead(taskId)) !== staged.head) {
          throw new Error(
            'The code changed while the story was prepared. Prepare it again, at the committed version.',
          );
        }
        // Both awaits stand before the atomic write, whose callback runs synchronously.
        const destination = await forge?.storyDestination();
        const ledger = await this.#ledgerHere(taskId);
        // The revision and whatever `alongside` writes belong to one atomic step. If `alongside`
        // throws, the catch below discards the staged files as well.
        return this.#host.tasks.atomic(() => {
          const story = { ...staged, ...(destination && { destination: { ...destination } }) };
          const revision = ledger.append(story);
          alongside(revision);
          return revision;
        });
      } catch (error) {
        // The staged story belongs to this method from the call on, so each failure in the turn
        // has to remove its files before the error goes on.
        await discardStaged(staged, mediaDir(taskId));
        throw error;
      }
    });
  }

  /**
   * Takes the queue and leaves the work to `#publish`. `revisionAt` calls `#publish` directly,
   * since it already has the task's turn and would otherwise wait for itself.
   */
  publish(taskId: string, ask: PublishAsk): Promise<ForgeChange> {
    return this.#inTurn(taskId, () => this.#publish(taskId, ask));
  }

  /**
   * The revision that tells of the change's own version. Words that were published before and still hold are published
   * anew there, as a revision of their own.
   */
  revisionAt(taskId: string, change: ForgeChange, revision: number, forge: Forge): Promise<number> {
    return this.#inTurn(taskId, async () => {
      const ledger = this.#ledgerOf(taskId, change.branch);
      const { record } = ledger;
      const [newest, published] = [storyRevision(record), record?.published];
      // Without a publication, or for a story that is not hosted, there is nothing to carry to a
      // new version, so the number comes back as it was asked.
      if (!newest || !published || !hostedPresentation(newest)) return revision;
      // With revision 4 published as a refresh of 3, asking for either 3 or 4 means the published
      // words.
      const isAsked = published.revision === revision || published.refreshOf === revision;
      // One that couldn't be published at its version says the same as the one before it.
      const saysTheSame = presentationContentHash(newest) === published.contentHash;
      if (!saysTheSame || !(isAsked || newest.revision === revision)) return revision;
      if (published.head === change.headSha && published.revision === newest.revision)
        return published.revision;
      // Words may only be carried to code that is both committed and pushed. Otherwise the new
      // revision would name a head that the change does not have.
      const committed = await this.#host.changes.committedHead(taskId);
      if (committed !== change.headSha) {
        throw new Error(
          `${forge.label(change)} is at ${change.headSha}, and the committed version is ${committed}. Push it first (git push). Then show the merge card again with presentation ${revision}.`,
        );
      }
      // With 3 published at A and the change now at B, revision 4 is appended with the same words
      // at B. If publishing 4 then fails, the next call finds 4 already at B and tries it again,
      // and no revision 5 is added.
      const next =
        newest.head === committed && newest.revision !== published.revision
          ? newest.revision
          : ledger.append({ ...newest, head: committed });
      const { branch } = change;
      await this.#publish(taskId, { revision: next, forge, branch, refreshOf: published.revision });
      return next;
    });
  }

  /** What the merge card shows of a revision that stands published at the version. */
  completion(taskId: string, revision: number, head: string, branch?: string): CompletionPresentation {
    const ledger = this.#ledgerOf(taskId, branch);
    const story = storyRevision(ledger.record, revision);
    if (story === undefined) throw new Error(`This change has no story revision ${revision}.`);
    const published = ledger.record?.published;
    const isPublished = published?.revision === revision && published.head === head;
    // A hosted story has to stand published at this head. One that is not hosted only has to have
    // been told at it.
    if (hostedPresentation(story) ? !isPublished : story.head !== head) {
      throw new Error(
        `Story revision ${revision} must be published at ${head} before its merge card goes up: call open_change with presentation ${revision}.`,
      );
    }
    // `refreshOf` is taken only from the publication that matches this revision and head, so an
    // older publication cannot lend its origin to the card.
    const { refreshOf } = isPublished ? published : {};
    ledger.shown({
      revision,
      head,
      contentHash: presentationContentHash(story),
      ...(refreshOf !== undefined && { refreshOf }),
    });
    const mediaDir = this.#host.mediaDir(taskId);
    return { title: story.title, body: presentationCardBody(story, (view) => drawnMap(view, mediaDir)) };
  }

  /** By which the story of a branch is found in its change's description. */
  idOf(taskId: string, branch: string): string {
    // The same task and branch give the same eight characters each time, so the id needs no
    // storing. Changing the input or the length would lose the stories that are already in
    // descriptions.
    return sha256Of(`${taskId}\n${branch}`).slice(0, 8);
  }

  async #publish(taskId: string, ask: PublishAsk): Promise<ForgeChange> {
    const { changes, mediaDir } = this.#host;
    const { tasks } = this.#host;
    const place = {
      onBranch: tasks.policiesOf(tasks.graph.mustResolve(taskId)).delivery.value === 'queue-pr',
      ledger: this.#ledgerOf(taskId, ask.branch),
      mediaDir: mediaDir(taskId),
      storyId: this.idOf(taskId, ask.branch),
      // Handed over as a function, so that publishing can read the head at the moment it needs it.
      committedHead: () => changes.committedHead(taskId),
      namingRule: this.#host.namingRule,
    };
    // `ask` is spread last, so a disclosure or attestation that it carries replaces the one worked
    // out here.
    return publishStory(place, { ...this.#contributionWords(taskId, ask, place.ledger), ...ask });
  }

  /** What a change of somebody else's project says besides: that an AI helped, and how the change was proven. */
  #contributionWords(
    taskId: string,
    { forge, revision }: PublishAsk,
    ledger: StoryLedger,
  ): Pick<PublishAsk, 'attests' | 'disclosure'> {
    const { tasks, repoOf } = this.#host;
    // Only a forge location with a `source` counts as a contribution; elsewhere neither text is
    // added.
    if (forge.location.source === undefined) return {};
    const repo = repoOf(tasks.graph.mustResolve(taskId));
    const head = storyRevision(ledger.record, revision)?.head ?? '';
    return { disclosure: repo && contributorDisclosure(repo), attests: this.attestation(taskId, head) };
  }

  /** What a contribution may say of its proof, once an independent review and a live validation cover the version. */
  attestation(taskId: string, head: string): string | undefined {
    const { reviewVerdict, reviewSha, reviewCarrySha, liveValidation } =
      this.#host.tasks.get(taskId)?.delivery ?? {};
    // The passing review may cover this head directly or by having been carried to it. The
    // comparison takes the full hash, though the sentence shows only its first twelve characters.
    const isReviewed = reviewVerdict === 'pass' && [reviewSha, reviewCarrySha].includes(head);
    const { label } = acceptedValidation(liveValidation, head);
    if (!isReviewed || label !== LIVE_VALIDATION_WORDS.demonstrated) return undefined;
    return `Reviewed independently, and tried in the running product, at ${head.slice(0, 12)}.`;
  }

  /**
   * For a caller that knows no branch: it takes the one the working copy is on, so a switch of
   * branch leads to another ledger.
   */
  async #ledgerHere(taskId: string): Promise<StoryLedger> {
    return this.#ledgerOf(taskId, await this.#host.changes.committedBranch(taskId));
  }

  #ledgerOf(taskId: string, branch: string | undefined): StoryLedger {
    return new StoryLedger(this.#host.tasks, taskId, branch);
  }

  /** One operation on a task's stories at a time. */
  #inTurn<Answer>(taskId: string, work: () => Promise<Answer>): Promise<Answer> {
    return this.#queues.run(taskId, work);
  }
}
