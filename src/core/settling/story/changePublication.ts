/*
 * Brings committed work to the point where a merge card can be shown: it saves the story, finds or
 * opens the pull request, publishes the story there and tells which step still lacks something.
 * Each entry point first locates the change; a string in its place means that there is no forge to
 * publish on, though a story can still be prepared. Story writes go through `ChangePresentations`,
 * while the facts of the pull request are recorded here. Failures in preparing and publishing
 * become words for the crewmate, with secrets redacted.
 */
import { z } from 'zod';
import { errorWords } from '../../../shared/common/errorWords.ts';
import {
  type ChangePresentation,
  hostedPresentation,
  type StoryPublication,
  storyRevision,
} from '../../../shared/records/changeStory.ts';
import { overridePasses } from '../../../shared/records/holdOverride.ts';
import { holdsRegion } from '../../../shared/story/storyRegion.ts';
import { redactSecretWords } from '../../common/secretWords.ts';
import { branchAtHost } from '../../forge/branchAtHost.ts';
import { certainlyFailed, ForgeError } from '../../forge/failures.ts';
import type { Forge, ForgeChange } from '../../forge/forge.ts';
import { requireNamed } from '../../git/naming.ts';
import type { MediaProbe } from '../../media/mediaProbe.ts';
import { BATCH_OPEN_WORDS, MERGE_CARD_WORDS } from '../batchRoadWords.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { CompletionPresentation, LocatedChange, MergeCardWalk, Publishing } from '../settlingCore.ts';
import { signInWords } from '../signInWords.ts';
import type { ChangePresentations } from './changePresentations.ts';
import { type PublishAsk, pushedChange, unknownOpening } from './publishStory.ts';
import { discardStaged, stageChangePresentation } from './stagedStory.ts';
import { StoryLedger } from './storyLedger.ts';
import { changeAround, replaceDescription } from './writtenDescription.ts';

type Host = Pick<
  SettleServiceHost,
  'changes' | 'forgeOf' | 'mediaDir' | 'namingRule' | 'repoOf' | 'taskCopies' | 'tasks' | 'tell'
>;
type Steps = Pick<MergeCardWalk, 'ready' | 'stop'>;

/**
 * A `presentation` number leads to publishing a saved story; without one, `body` is the plain
 * description. Parsing drops keys that are not listed here.
 */
const openingSchema = z.object({
  title: z.string(),
  body: z.string().optional(),
  presentation: z.number().optional(),
  branch: z.string().optional(),
  around: z.object({ from: z.string(), to: z.string() }).optional(),
  retryOpening: z.boolean().optional(),
  retryUploads: z.array(z.string()).optional(),
});
type Opening = z.infer<typeof openingSchema>;

/** Brings a crewmate's change before those who approve it. What goes wrong is answered in words for the crewmate. */
export class ChangePublication implements Publishing {
  readonly #host: Host;
  readonly #stories: ChangePresentations;
  readonly #probe: MediaProbe | undefined;
  /** The branch that each task's working copy was on when its change was last brought on. */
  readonly #branches = new Map<string, string>();
  /** What merge cards show, by task, branch and revision; a revision never changes. */
  readonly #completions = new Map<string, CompletionPresentation>();

  constructor(host: Host, stories: ChangePresentations, probe: MediaProbe | undefined) {
    this.#host = host;
    this.#stories = stories;
    this.#probe = probe;
  }

  /**
   * `alongside` is called only when a plain pull request is newly opened, in the same write that
   * records it. The other answers are only returned.
   */
  async open(
    taskId: string,
    change: Readonly<Record<string, unknown>>,
    alongside: (answer: string) => void = () => {},
  ): Promise<string> {
    const located = this.#host.changes.locate(taskId);
    const ask = openingSchema.parse(change);
    if (typeof located === 'string') return `${located}${this.#bodyLeftOut(taskId, ask)}`;
    try {
      // The `await` matters in both returns: without it a rejected promise would leave the method
      // past the catch, and the crewmate would get no words.
      if (located.delivery === 'queue-pr') return await this.#confirm(located, ask);
      return await this.#open(located, ask, alongside);
    } catch (error) {
      return this.#refusalWords(located, error);
    }
  }

  async preparePresentation(
    taskId: string,
    story: Readonly<Record<string, unknown>>,
    alongside: (answer: string) => void = () => {},
  ): Promise<string> {
    const located = this.#host.changes.locate(taskId);
    // Used twice, so that what `alongside` gets within the write is word for word the answer
    // returned after it.
    const savedWords = (revision: number) => {
      const next =
        typeof located === 'string'
          ? 'Its merge card shows it.'
          : `Push your branch, then publish it with open_change, presentation ${revision}.`;
      return `Saved the story as revision ${revision}, at the committed version. ${next}`;
    };
    try {
      return savedWords(
        await this.#prepare(taskId, located, story, (revision) => alongside(savedWords(revision))),
      );
    } catch (error) {
      return this.#refusalWords(located, error);
    }
  }

  async walk(taskId: string, story?: Readonly<Record<string, unknown>>): Promise<MergeCardWalk> {
    const located = this.#host.changes.locate(taskId);
    const did: string[] = [];
    if (story) {
      try {
        const revision = await this.#prepare(taskId, located, story);
        did.push(`Prepared story revision ${revision} at the committed version.`);
      } catch (error) {
        // A story that could not be saved ends the walk here, so an older revision is not
        // published in its place.
        return { did, ...stopAt('story', this.#refusalWords(located, error)) };
      }
    }
    // `#steps` pushes onto this same array, so what it did is in the answer even when it ends in a
    // stop.
    return { did, ...(await this.#steps(taskId, located, did)) };
  }

  /**
   * Acts only for a story that was published before; a first publication is left to the other ways
   * in. An empty list means that there was nothing to renew or that the story already stood at
   * this version.
   */
  async renewStory(taskId: string): Promise<readonly string[]> {
    const located = this.#host.changes.locate(taskId);
    const ledger = this.#stories.ledger(taskId);
    const newest = storyRevision(ledger);
    if (typeof located === 'string' || newest === undefined || !ledger?.published) return [];
    const did: string[] = [];
    try {
      const head = await this.#host.changes.committedHead(taskId);
      const { stop } = await this.#published(located, newest, head, did);
      return stop ? [stop.missing] : did;
    } catch (error) {
      const why = this.#refusalWords(located, error);
      return [`The story does not stand at this version yet: ${why} Call show_merge_card to publish it.`];
    }
  }

  async completionPresentation(taskId: string, revision: number): Promise<CompletionPresentation> {
    // The remembered branch goes first, so the card stays with the branch last brought on, even if
    // the working copy has been switched since.
    const branch = this.#branches.get(taskId) ?? (await this.#branchOf(taskId));
    const key = `${taskId} ${branch} ${revision}`;
    const kept = this.#completions.get(key);
    if (kept) return kept;
    const ledger = this.#stories.ledger(taskId, branch);
    const story = storyRevision(ledger, revision);
    // `completion` insists on a head. For a hosted story that is where it was published, for
    // another one where it was told.
    const head = story && hostedPresentation(story) ? ledger?.published?.head : story?.head;
    const shown = this.#stories.completion(taskId, revision, head ?? '', branch);
    // Reached only when `completion` did not throw, so a refusal is not kept and the next call
    // asks anew.
    this.#completions.set(key, shown);
    return shown;
  }

  /**
   * Asks the working copy each time and renews the remembered branch, which
   * `completionPresentation` relies on.
   */
  async #branchOf(taskId: string): Promise<string> {
    const branch = await this.#host.changes.committedBranch(taskId);
    this.#branches.set(taskId, branch);
    return branch;
  }

  /** A change of a batched project opens no pull request: its story is confirmed on its pushed branch. */
  async #confirm(here: LocatedChange, { title, around, presentation: revision, retryUploads }: Opening) {
    if (around) return BATCH_OPEN_WORDS.around;
    if (revision === undefined) return BATCH_OPEN_WORDS.noStory;
    // A badly named title throws here, before anything is published.
    requireNamed(title, 'title', this.#host.namingRule());
    const branch = await this.#branchOf(here.task.id);
    await this.#publish({ ...here, branch }, { revision, retryUploads });
    return BATCH_OPEN_WORDS.confirmed(branch);
  }

  async #open(here: LocatedChange, ask: Opening, alongside: (answer: string) => void): Promise<string> {
    const { namingRule, tasks } = this.#host;
    const { forge, task } = here;
    requireNamed(ask.title, 'title', namingRule());
    const hasStory = ask.presentation !== undefined;
    // A story belongs to the branch that the working copy is on, so that branch replaces the
    // located one. A plain opening keeps the located branch.
    const located = hasStory ? { ...here, branch: await this.#branchOf(task.id) } : here;
    const change = await forge.changeFor(located.branch);
    // Asked only when the branch has no change. Otherwise a recorded pull request that was merged
    // elsewhere would be followed by a second one for the same work.
    const gone = change === null ? await this.#mergedOutside(located) : undefined;
    if (gone) return gone;
    if (ask.presentation !== undefined) {
      const { retryOpening, retryUploads, branch: base, presentation: revision } = ask;
      // The story is published before the words around it are changed, so that `changeAround`
      // works on a description that already holds it.
      const published = await this.#publish(located, { revision, base, retryOpening, retryUploads });
      const told = `Published story revision ${revision} on ${named(forge, published)} and read it back.`;
      if (ask.around === undefined) return `${told} Read its checks with check_change.`;
      return `${told} ${await changeAround(forge, published, this.#stories.idOf(task.id, located.branch), ask.around)}`;
    }
    if (change === null) return this.#openPlain(located, ask, alongside);
    // A pull request that was found and not opened here is recorded too, so that it becomes the
    // task's own.
    this.#recordOpened(located, change);
    const opened = `${named(forge, change)} is open already.`;
    if (ask.around) {
      return `${opened} ${await changeAround(forge, change, this.#stories.idOf(task.id, located.branch), ask.around)}`;
    }
    if (ask.body === undefined) return `${opened} Its description is unchanged; pass body to replace it.`;
    const { delivery } = tasks.get(task.id) ?? {};
    const published = this.#stories.ledger(task.id, located.branch)?.published;
    // A plain body would overwrite the published story, so it is turned down unless an override
    // for the story passes at this head.
    if (published && !overridePasses(delivery, 'story', change.headSha)) {
      return `${opened} Its description is story revision ${published.revision}, so body was not written. Save other words with prepare_change and publish them, or change words around the story with around.`;
    }
    // Only the description is replaced, so a differing title in the ask is answered with the one
    // that stays.
    const kept = ask.title === change.title ? '' : ` Its title stays "${change.title}".`;
    return `${opened} ${await replaceDescription(forge, change, ask.body)}${kept}`;
  }

  /** Opens a pull request without a saved story. Until its answer came, nobody opens another unasked. */
  async #openPlain(
    located: LocatedChange,
    { title, body = '', branch: base, retryOpening }: Opening,
    alongside: (answer: string) => void,
  ) {
    const { forge, task, branch } = located;
    const ledger = new StoryLedger(this.#host.tasks, task.id, branch);
    if (ledger.isOpeningUnknown && !retryOpening) return unknownOpening(forge, branch);
    // Noted before the request goes out. If the app stops or the answer is lost, the mark remains,
    // and the next call reports an unknown opening until `retryOpening` is passed.
    ledger.openingPlain(true);
    try {
      const change = await forge.openChange({ branch, title, body, ...(base && { base }) });
      const opened = `Opened ${named(forge, change)}. Read its checks with check_change.`;
      this.#host.tasks.atomic(() => {
        this.#recordOpened(located, change);
        alongside(opened);
      });
      return opened;
    } catch (error) {
      // The mark is taken back only when the opening surely failed. After a timeout, say, the pull
      // request may exist, and a second request could open another. On success `#recordOpened`
      // clears it.
      if (certainlyFailed(error)) ledger.openingPlain(false);
      throw error;
    }
  }

  async #publish(located: LocatedChange, ask: Omit<PublishAsk, 'branch' | 'forge'>): Promise<ForgeChange> {
    const { forge, branch, task } = located;
    const change = await this.#stories.publish(task.id, { ...ask, forge, branch });
    // A batched change has no pull request of its own, so there is none to record.
    if (located.delivery !== 'queue-pr') this.#recordOpened(located, change);
    return change;
  }

  async #prepare(
    taskId: string,
    located: LocatedChange | string,
    story: Readonly<Record<string, unknown>>,
    alongside?: (revision: number) => void,
  ): Promise<number> {
    const { changes, mediaDir, namingRule, taskCopies, tasks } = this.#host;
    const [head, branch] = [await changes.committedHead(taskId), await this.#branchOf(taskId)];
    // Comes before staging, so a change that may not have a story leaves no staged files behind.
    if (typeof located !== 'string') await this.#requireOwnStory({ ...located, branch });
    const staged = await stageChangePresentation(story, {
      taskId,
      takeFile: (file) => taskCopies.takeFile(tasks.graph.mustResolve(taskId), file),
      mediaDir: mediaDir(taskId),
      head,
      probe: this.#probe,
    });
    // The files are staged by now, but `ChangePresentations.prepare` has not taken them over. A
    // refusal over the title or the steps after the merge therefore has to discard them here.
    try {
      requireNamed(staged.title, 'title', namingRule());
      const refusal = tasks.delivery.afterMergeRefusal(taskId, staged.afterMerge ?? []);
      if (refusal !== undefined) throw new Error(refusal);
    } catch (error) {
      await discardStaged(staged, mediaDir(taskId));
      throw error;
    }
    const forge = typeof located === 'string' ? undefined : located.forge;
    return this.#stories.prepare(taskId, staged, forge, alongside);
  }

  /** A pull request that was there before the app kept stories gets none, and with it no merge that waits for one. */
  async #requireOwnStory(located: LocatedChange): Promise<void> {
    const { forge, branch, task } = located;
    const ledger = this.#stories.ledger(task.id, branch);
    const change = await forge.changeFor(branch);
    if (change === null || located.delivery === 'queue-pr') {
      // Without this, a story could be prepared for work whose pull request has already gone in by
      // another way.
      const merged = await this.#mergedOutside(located);
      if (merged) throw new Error(merged);
      return;
    }
    // Either sign is enough: the recorded number matches, or a ledger exists for the branch. With
    // 12 recorded, change 12 passes, while change 15 passes only if its branch has a ledger.
    const isKnown = this.#host.tasks.get(task.id)?.delivery?.prNumber === change.number;
    if (isKnown || ledger !== undefined) return;
    throw new Error(
      `${named(forge, change)} predates saved stories: the app did not open it and keeps no story of it. Describe it with open_change and body, and write its merge card with emit_card.`,
    );
  }

  /** Words where the recorded pull request went in without the app. One that the app merged leaves room for the next. */
  async #mergedOutside({ forge, task }: LocatedChange): Promise<string | undefined> {
    const { prNumber, mergedAt } = this.#host.tasks.get(task.id)?.delivery ?? {};
    // Without a recorded number there is nothing to ask about, and with `mergedAt` set the merge
    // is already accounted for. In both cases the forge is not asked.
    if (prNumber === undefined || mergedAt !== undefined) return undefined;
    const pull = await forge.pull(prNumber);
    if (!pull.merged) return undefined;
    return `${forge.label(pull)} merged outside the app, so nothing was opened. Say so in your report, with what you committed since, if anything.`;
  }

  /**
   * Finds the first step that still lacks something, in the order story, branch, push, proof,
   * publication. The order counts, because each step relies on those before it and the crewmate is
   * told of one thing at a time.
   */
  async #steps(taskId: string, located: LocatedChange | string, did: string[]): Promise<Steps> {
    const { changes } = this.#host;
    const [branch, head] = [await this.#branchOf(taskId), await changes.committedHead(taskId)];
    const newest = storyRevision(this.#stories.ledger(taskId, branch));
    if (newest === undefined) {
      return stopAt('story', `${branch} has no prepared story. Pass story, told at the committed version.`);
    }
    const { branch: own } = this.#host.tasks.graph.mustResolve(taskId);
    if (branch !== own) {
      const missing = `Your working copy is on ${branch}, and your task's merge takes ${own} alone. Bring your commits there (git switch ${own}, git merge ${branch}), then prepare the story there.`;
      return stopAt('push', missing);
    }
    // Worked out early but reported later: a missing push is named first, since a review of a
    // version that is not pushed would not bring the change on.
    const unproven = this.#isProven(taskId, head)
      ? undefined
      : stopAt('proof', 'No independent review at this version.');
    if (typeof located === 'string') {
      // Without a forge nothing can be pushed or published, so a story at the committed head and
      // its proof are all that is needed. A stale story is named before a missing proof.
      return newest.head === head ? (unproven ?? readyWith(newest)) : stale(newest);
    }
    try {
      // A branch that is not found at the host gives undefined, which differs from the head and so
      // also counts as not pushed.
      if ((await this.#pushedHead(located, branch)) !== head) {
        const missing = `${branch} is pushed at another version than the committed one. Push it (git push).`;
        return stopAt('push', missing);
      }
      // Stands before `#published`, so a walk publishes nothing at a version that is still
      // unproven.
      if (unproven) return unproven;
      return await this.#published({ ...located, branch }, newest, head, did);
    } catch (error) {
      return stopAt('pull', this.#refusalWords(located, error));
    }
  }

  /** The branch where it was pushed: a contribution's lies in the captain's own fork. */
  async #pushedHead({ repo, forge }: LocatedChange, branch: string): Promise<string | undefined> {
    // `contribution` is taken off before the fork's origin is put in, so the fork is looked up as
    // a repository in its own right.
    const { contribution, ...own } = repo;
    const fork = forge.location.source && contribution?.fork;
    const holder = fork ? this.#host.forgeOf({ ...own, origin: fork.origin }) : forge;
    return holder && branchAtHost(holder, branch);
  }

  /** Has the story stand published at the version; one that does already is left as it is. */
  async #published(
    located: LocatedChange,
    newest: ChangePresentation,
    head: string,
    did: string[],
  ): Promise<Steps> {
    const { forge, branch, task } = located;
    const isBatched = located.delivery === 'queue-pr';
    const told = this.#stories.ledger(task.id, branch)?.published?.region;
    const change = await (isBatched ? pushedChange(forge, branch, told) : forge.changeFor(branch));
    const gone = change === null ? await this.#mergedOutside(located) : undefined;
    if (gone) return stopAt('pull', gone);
    // Only an open change at another head than the newest story goes through `revisionAt`, which
    // may append a revision and publish it before it returns.
    const revision =
      newest.head === head || change === null
        ? newest.revision
        : await this.#stories.revisionAt(task.id, change, newest.revision, forge);
    // Read again, because `revisionAt` may have added a revision and a publication since the first
    // reading.
    const ledger = this.#stories.ledger(task.id, branch);
    const story = storyRevision(ledger, revision) ?? newest;
    // Still another head means that the words could not be carried over, so the story has to be
    // told again.
    if (story.head !== head) return stale(newest);
    // With story 3 at A and the code at B, `revisionAt` may return 4, already published at B. As 4
    // differs from 3, `#publish` is skipped and the change at hand is reported.
    const isRepeated = change !== null && revision !== newest.revision;
    if (!isRepeated && this.#isShown(located, ledger?.published, change, story)) return readyWith(story);
    const published = isRepeated ? change : await this.#publish(located, { revision });
    did.push(
      isBatched
        ? MERGE_CARD_WORDS.batchConfirmed(branch)
        : `Published the story on ${forge.label(published)} and read it back.`,
    );
    return readyWith(story);
  }

  /**
   * Decides whether publishing can be skipped: revision, head and pull request number must all
   * match, and the description must still hold the published region. A pull request opened anew on
   * the same branch has another number, so the story is published there again.
   */
  #isShown(
    { task, forge }: LocatedChange,
    published: StoryPublication | undefined,
    change: ForgeChange | null,
    { revision, head }: ChangePresentation,
  ): boolean {
    if (change === null || published?.revision !== revision || published.head !== head) return false;
    if (published.number !== change.number) return false;
    const attests = forge.location.source && this.#stories.attestation(task.id, head);
    // The review or the validation may have come after the publication. The story then counts as
    // not shown, so that publishing adds the sentence about its proof.
    if (attests && !published.region?.includes(attests)) return false;
    // The captain's own words may have let other words take the story's place.
    const { delivery } = this.#host.tasks.get(task.id) ?? {};
    return holdsRegion(change.body, published.region ?? '') || overridePasses(delivery, 'story', head);
  }

  /**
   * Only the rigor `reviewed` asks for a review at this head, made there or carried to it. Under
   * another rigor the step counts as met.
   */
  #isProven(taskId: string, head: string): boolean {
    const { tasks } = this.#host;
    const task = tasks.graph.mustResolve(taskId);
    if (tasks.policiesOf(task).rigor.value !== 'reviewed') return true;
    return [task.delivery?.reviewSha, task.delivery?.reviewCarrySha].includes(head);
  }

  /** Keeps which pull request is the task's, and tells of a new one. */
  #recordOpened({ forge, task, branch }: LocatedChange, change: ForgeChange): void {
    const { tasks } = this.#host;
    const ledger = new StoryLedger(tasks, task.id, branch);
    // Stands before the early return, so the mark of an unanswered opening goes even when the pull
    // request is already recorded.
    if (ledger.record?.opening?.plain) ledger.openingPlain(false);
    const { number: prNumber, url, headSha } = change;
    // Meeting the same pull request again is usual, so without this each call would announce it
    // and wipe its check results.
    if (tasks.get(task.id)?.delivery?.prNumber === prNumber) return;
    const changeLabel = forge.label(change);
    const facts = { prNumber, changeLabel, ...(url !== null && { prUrl: url }) };
    const event = {
      kind: 'pr_opened',
      actor: 'host',
      text: `Opened ${changeLabel}`,
      data: facts,
      feed: true,
    } as const;
    tasks.atomic(() => {
      // What an earlier pull request of the task came to says nothing of this one.
      tasks.delivery.recordChangeEvidence(
        task.id,
        { ...facts, landedMode: undefined, mergedAt: undefined },
        event,
      );
      // Results from an earlier head or pull request must not count for this one, so `ci` is
      // emptied together with the new head.
      tasks.delivery.recordCheckFacts(task.id, { headSha, ci: undefined, ciAt: undefined });
    });
  }

  /** A host that only keeps branches has no place for a description. */
  #bodyLeftOut(taskId: string, { body }: Opening): string {
    const { repoOf, tasks } = this.#host;
    const task = tasks.get(taskId);
    const host = task && repoOf(task)?.host;
    if (body === undefined || !host || host.kind !== 'git') return '';
    return ` ${host.name} keeps no description for a pushed branch, so body was not published.`;
  }

  #refusalWords(located: LocatedChange | string, error: unknown): string {
    // Redaction comes first, so that each answer made from the error's words below is built from
    // the redacted text.
    const words = redactSecretWords(errorWords(error));
    if (!(error instanceof ForgeError) || typeof located === 'string') return words;
    const { forge, repo, task } = located;
    // The general words take the place of the error's own, so that each tool reports a missing
    // sign-in alike.
    if (error.failure === 'sign-in') return signInWords(forge);
    if (error.failure !== 'permission') return words;
    // A refused permission is the one failure told beyond the crewmate's answer, since only the
    // project's owner can grant access.
    this.#host.tell(
      `${forge.place} did not allow the change on ${repo.name} - ask its owner for write access.`,
      task.id,
    );
    return `${forge.place} did not allow this: ${words}. Report this as a blocker: the captain asks the project's owner for write access.`;
  }
}

function named(forge: Forge, change: ForgeChange): string {
  return change.url === null ? forge.label(change) : `${forge.label(change)} (${change.url})`;
}

type Stop = NonNullable<MergeCardWalk['stop']>;

/**
 * Says who has to act on each step. `satisfies` makes the compiler ask for an entry here whenever
 * a step is added.
 */
const SUPPLIERS = {
  story: 'crewmate',
  push: 'crewmate',
  proof: 'reviewer',
  pull: 'app',
} as const satisfies Record<Stop['step'], Stop['by']>;

function stopAt(step: Stop['step'], missing: string): Steps {
  return { stop: { step, missing, by: SUPPLIERS[step] } };
}

function stale({ revision }: ChangePresentation): Steps {
  return stopAt(
    'story',
    `The code changed after story revision ${revision} was prepared. Pass story again, told at the committed version.`,
  );
}

function readyWith({ revision, title, head }: ChangePresentation): Steps {
  return { ready: { revision, title, head } };
}
