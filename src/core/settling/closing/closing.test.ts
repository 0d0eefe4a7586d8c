/*
 * Runs the closing services (drop, close as done, settle, kept approvals and closing notes)
 * against a test record whose outside world is faked by one helper. A test files a task as begun,
 * sets what the fakes will answer for its working copy, pull request or session, asks a service to
 * end it, and then checks the returned text, the task's state and the lists the fakes filled. The
 * services share one host object and reach each other through it, so it must be complete before
 * the first call. Within a test, tasks and fake answers carry over from step to step, so the order
 * of the steps matters.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { TestCards } from '../../../../test/standins/testCards.ts';
import type { CardAction } from '../../../shared/cards/actions.ts';
import type { Card } from '../../../shared/cards/card.ts';
import { READER_CARD } from '../../../shared/cards/ids.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import type { WorkShape } from '../../../shared/records/workShape.ts';
import { CrewEnding } from '../../crew/ending/taskEnding.ts';
import { InPlaceWork } from '../../crew/starting/inPlace.ts';
import type { ForgeChange, ForgePull } from '../../forge/forge.ts';
import { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { TaskCopies } from '../../tasks/taskCopies.ts';
import { renderWake } from '../../wakes/renderWake.ts';
import type { TaskWorkStatus } from '../../workspace/workspace.ts';
import { KeptApproval } from '../merging/keptApproval.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { DoneAsk, MergeOutcome, SettleAsk, SettleMode } from '../settlingCore.ts';
import { ClosingNotes } from './closingNotes.ts';
import { DoneClose } from './doneClose.ts';
import { resumePendingSettles } from './resume.ts';
import { SettleLocks } from './settleLocks.ts';
import { SettleService } from './settleService.ts';
import { TaskClosing } from './taskClosing.ts';
import { TaskDrop } from './taskDrop.ts';

/** Settling over a real record, lane and card stack; the working copies, the crewmates and the code host are the test's. */
class Settled {
  readonly #cards: TestCards;
  readonly inbox: InboxStore;
  readonly host: SettleServiceHost;
  /**
   * Ids of tasks whose conversation counts as being in the middle of a turn; nothing removes them
   * again.
   */
  readonly busy = new Set<string>();
  /**
   * Three cases: an id that is missing reads as CLEAN, one set to null reads as a copy whose state
   * can not be read, and any other gives the status as set.
   */
  readonly work = new Map<string, TaskWorkStatus | null>();
  /**
   * What is left out of an entry is filled in as open, not merged and at head `v1`, so `{}` is an
   * open pull request. A number with no entry makes the read throw.
   */
  readonly pulls = new Map<number, Partial<ForgePull>>();
  /**
   * Numbers in the order they were closed. Closing adds to this list but does not touch `pulls`,
   * so a test that wants the pull request to read closed must set that itself.
   */
  readonly closedPulls: number[] = [];
  /** Its code host closes none now. */
  refusesToClose = false;
  /**
   * Holds both what goes to a crewmate, which starts with the task's id, and what goes out through
   * `notify`, which has no such prefix.
   */
  readonly told: string[] = [];
  readonly stopped: string[] = [];
  /** What the crewmates had left running is stopped. */
  swept: Promise<void> = Promise.resolve();
  /** Its code host merges whatever the branch holds by then. */
  namesNoVersion = false;
  /**
   * A refusal by default, so no merge succeeds unless the test has set an outcome that does.
   */
  merged: MergeOutcome = { ok: false, text: 'Cannot merge: nobody asked for it.' };

  constructor(t: TestContext) {
    this.#cards = new TestCards(t);
    const { tasks: home, cards } = this.#cards;
    const { service: tasks } = home;
    // The three projects differ in what may happen without the captain: `local` delivers without a
    // code host and has autonomy off, `web` keeps the defaults, and `asks` only has autonomy off.
    home.addRepo('local', 'LOC', { delivery: 'local-only', autonomy: false });
    home.addRepo('web', 'WEB');
    home.addRepo('asks', 'ASK', { autonomy: false });
    const now = () => home.now;
    this.inbox = new InboxStore(home.db, now);
    const ending = new CrewEnding({
      tasks,
      cards,
      jobs: { killForOwner: () => [] },
      commands: { withdraw: () => {} },
      sessions: { letGo: async (taskId: string) => void this.stopped.push(taskId) },
      begun: async () => {},
      browserLeft: async () => {},
      leftRunning: { sweep: () => this.swept, sweepTakenOver: async () => {} },
      closedCopies: { remove: async () => true },
      broadcast: () => {},
      sweepGates: () => {},
      steps: { run: (_: string, step: () => unknown) => step() },
      // `notes` is declared further down. That works because it is read only when an outcome is
      // placed, by which time the constructor has run to its end.
      settling: () => ({ endApprovals: () => {}, placeOutcome: (task: TaskRecord) => notes.place(task) }),
    } as unknown as ConstructorParameters<typeof CrewEnding>[0]);
    const forge = {
      place: 'GitHub',
      label: ({ number }: { number: number }) => `#${number}`,
      pull: async (number: number) => {
        const pull = this.pulls.get(number);
        // Stands for a code host that gives no answer. The task with #99 below relies on it to get
        // its "could not be read".
        if (pull === undefined) throw new Error('unreachable');
        return { number, state: 'open', merged: false, headSha: 'v1', ...pull };
      },
      changeFor: async () => {
        // The default counts an entry without a state as open. When none is open, the empty array
        // leaves `number` undefined and the answer is null.
        const [number] = [...this.pulls].find(([, { state = 'open' }]) => state === 'open') ?? [];
        return number === undefined ? null : { number, url: null };
      },
      close: async ({ number = 0 }: ForgeChange) => {
        if (this.refusesToClose) throw new Error('GitHub refused it');
        this.closedPulls.push(number);
      },
    };
    const inPlaceWork = new InPlaceWork({
      tasks,
      plan: async ({ shape, repoId }: Pick<TaskRecord, 'repoId' | 'shape'>) => {
        // The planned task gets the fixed id `repair`, so that a test can look it up without being
        // told its id.
        home.file('repair', { repoId, shape });
        return home.task('repair');
      },
    } as unknown as ConstructorParameters<typeof InPlaceWork>[0]);
    const members = {
      ...{ ending, inPlaceWork },
      sessions: { conversationBusy: (id: string) => this.busy.has(id), isClosing: false },
      turns: { serveLane: async () => {} },
      steer: {
        steerInternal: async (id: string, wake: object) =>
          void this.told.push(`${id}: ${renderWake(wake as never)}`),
      },
    };
    const host = {
      ...{ tasks, cards, inbox: this.inbox, now, crew: members },
      taskCopies: new TaskCopies({
        // `has` is asked first because null is a meaningful entry here; going by the value alone
        // would turn an unreadable copy into a clean one.
        taskWorkStatus: async ({ taskId }) =>
          this.work.has(taskId) ? (this.work.get(taskId) ?? null) : CLEAN,
        branchHead: async () => 'v1',
        // Ending a task must not make a working copy, so a call of this fails the test.
        createTaskWorktree: () => assert.fail('No copy is made'),
        checkedOut: async () => ({ head: 'v1', branch: 'zw/own' }),
      }),
      repoOf: ({ repoId }: { repoId: string | null }) => home.repos.get(repoId ?? ''),
      // Built anew on each call, so a test can switch `namesNoVersion` halfway through. When it is
      // off, the key is absent rather than false.
      forgeOf: () => ({ ...forge, ...(this.namesNoVersion && { mergeNamesNoVersion: true }) }),
      notify: (wake: object) => void this.told.push(renderWake(wake as never)),
      tell: () => {},
      lease: { waitForTurnEnd: async () => ({ ended: true }) },
      changes: { committedHead: async () => 'v1' },
      merges: {
        // Calls `look` with the head before it gives any outcome, and a text from `look` stops the
        // merge. That is the last moment at which a change to the task can still hold the merge
        // back.
        merge: async (_: string, __: unknown, look: (head: string) => string | undefined) => {
          const stop = look('v1');
          return stop === undefined ? this.merged : { ok: false, text: `Cannot merge: ${stop}.` };
        },
      },
    } as unknown as Record<string, unknown>;
    // The same object under its proper type, not a copy. The services are given it while it still
    // lacks their siblings, and see those once `Object.assign` below has added them.
    this.host = host as unknown as SettleServiceHost;
    const drops = new TaskDrop(this.host);
    Object.assign(host, {
      exclusion: new SettleLocks(this.host),
      closings: new TaskClosing(this.host),
      doneCloses: new DoneClose(this.host),
      drops,
      approvals: new KeptApproval(this.host),
      settles: new SettleService(this.host, drops),
    });
    // With `note` as the place, neither the quiet nor the revise case ever holds a card back, so
    // what is left to decide is who closed the task, whether it was begun and whether its story is
    // told already.
    const notes = new ClosingNotes(this.host, () => ({ kind: 'note' }));
    // Watching starts here, and the function it returns is run when the test is over.
    t.after(ending.watch());
  }

  /** Files work that a crewmate has begun, with a working copy. */
  begin(id: string, repoId = 'web', shape: WorkShape = {}): void {
    const { service } = this.#cards.tasks;
    this.#cards.tasks.file(id, { repoId, shape });
    // The claim comes before the dispatch. A test that needs work nobody has begun calls `file`
    // alone instead.
    service.starts.claimForDispatch(id);
    service.starts.dispatch(id, {
      ...{ repoDir: '/project', worktreeDir: `/copies/${id}`, branch: `zw/${id}` },
      ...{ accountId: null, assignee: 'crewmate 1' },
    });
  }

  ask(taskId: string, title: string, actions: readonly CardAction[], author: Card['author'] = 'steerwright') {
    // The author decides the id. A card of the host's gets the reader prefix because `askingCard`
    // passes over the host's cards that have neither that prefix nor the integration one.
    const ids = {
      crewmate: `card-${taskId}-1`,
      host: READER_CARD + taskId,
      steerwright: `card-zw-${taskId}`,
    };
    const id = ids[author];
    this.#cards.emit({ id, taskId, title, author, actions: [...actions] });
  }

  state(id: string): string {
    const { status, closedReason } = this.#cards.tasks.task(id);
    // Trimmed for tasks with no closing reason, so an open one gives "open" and not "open " with a
    // space.
    return `${status} ${closedReason ?? ''}`.trim();
  }

  get tasks() {
    return this.#cards.tasks;
  }

  get notes(): readonly string[] {
    // Goes by author alone, so a card put up through `ask` with its default author would be listed
    // too.
    return this.host.cards.snapshot().flatMap(({ title, author }) => (author === 'steerwright' ? title : []));
  }
}

const CLEAN: TaskWorkStatus = { dirty: false, unlandedCommits: 0 };
const HELD: TaskWorkStatus = { dirty: true, unlandedCommits: 2 };
/**
 * The action does not decline, which is enough for `askingCard` to count its card as a question to
 * the captain.
 */
const CHOICE = [{ id: 'a', label: 'A' }];

test('a drop answers also while a stop of the task hangs', async (t) => {
  const home = new Settled(t);
  home.begin('work');
  // This promise never settles, so a drop that waited for the sweep without a limit would never
  // answer.
  home.swept = new Promise(() => {});
  // Only `setTimeout` is mocked. `nextTurn` rests on `setImmediate`, which must stay real for the
  // loop below to go on.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let text: string | undefined;
  // Not awaited, since a drop that hangs would then hang the test. The answer is picked up in
  // `text` if it comes.
  void home.host.drops.drop('work', { actor: 'captain' }).then((answer) => {
    text = answer.text;
  });
  // Gives the drop up to ten mocked seconds. The turn before each tick lets pending steps set
  // their timers, and the one after it lets what the timer released run on.
  for (let second = 0; second < 10 && text === undefined; second += 1) {
    await nextTurn();
    t.mock.timers.tick(1_000);
    await nextTurn();
  }
  assert.match(text ?? 'It waits.', /^Dropped/);
  // The session was let go even though the sweep after it never ended.
  assert.deepEqual([home.state('work'), home.stopped[0]], ['dropped discarded', 'work']);
});

test('a close as done reads what its reason says, and a refused one stops nothing', async (t) => {
  const home = new Settled(t);
  const { service } = home.tasks;
  const evidence = 'It runs on the server.';
  const finished = { why: 'finished', evidence } as const;
  type Case = readonly [id: string, before: (id: string) => void, ask: DoneAsk, text: RegExp];
  // Sets both sides at once: what the code host answers for the number, and the number as evidence
  // on the task.
  const pull = (prNumber: number, state: Partial<ForgePull>) => (id: string) => {
    home.pulls.set(prNumber, state);
    service.delivery.recordChangeEvidence(id, { prNumber });
  };
  // Each row puts one obstacle in the way and expects the refusal to name it. The ships in the
  // last row take two code units each, and its pattern has the `u` flag, so a quote cut through
  // the middle of one would not match.
  const refusals: readonly Case[] = [
    ['no-evidence', () => {}, { why: 'finished' }, /finished needs evidence/],
    ['no-carrier', () => {}, { why: 'carried_on' }, /carried_on needs carried_by/],
    ['no-number', () => {}, { why: 'merged', deliveredIn: 'main' }, /not "main"/],
    ['busy', (id) => void home.busy.add(id), finished, /^Cannot close .* middle of a turn/],
    [
      'looks-again',
      (id) =>
        void service.delivery.recordCheckFacts(id, {
          checkBack: { at: 0, until: 9e12, waitingFor: 'the store' },
        }),
      finished,
      /^Cannot close .* the store/,
    ],
    [
      'asks',
      (id) => home.ask(id, 'Which port?', CHOICE),
      finished,
      /its card "Which port\?" still asks the captain/,
    ],
    [
      'proposes',
      (id) => home.ask(id, 'Work on two issues?', CHOICE, 'host'),
      { why: 'answered' },
      /its card "Work on two issues\?" still asks the captain/,
    ],
    [
      'whole',
      (id) => void home.tasks.file('part', { parentId: id }),
      finished,
      /^Cannot close .* child is still open/,
    ],
    ['pull-open', pull(7, { state: 'open' }), finished, /its own pull request #7 is still open/],
    [
      'pull-closed',
      pull(8, { state: 'closed' }),
      { why: 'merged', deliveredIn: '#8' },
      /#8 does not read merged/,
    ],
    [
      'held',
      (id) => void home.work.set(id, HELD),
      finished,
      /holds work that is not merged, and the close names nowhere/,
    ],
    ['unread', (id) => void home.work.set(id, null), finished, /can not be read/],
    ['change', () => {}, { why: 'answered' }, /delivers a change/],
    [
      'told',
      (id) => void home.inbox.enqueue(id, `Mind ${'🚢'.repeat(200)}`, id, 'captain'),
      finished,
      /guidance is still queued for its crewmate\. Waiting: message \d+, queued 0m ago and not delivered yet: "Mind (?:🚢)+…"/u,
    ],
  ];
  for (const [id, before, ask, text] of refusals) {
    home.begin(id);
    before(id);
    const { ok, text: said } = await home.host.doneCloses.close(id, ask);
    // A refused close must leave the task active. Several of these tasks are closed further down,
    // with an ask that deals with their obstacle.
    assert.deepEqual([ok, home.state(id)], [false, 'active'], said);
    assert.match(said, text);
  }
  assert.deepEqual(home.stopped, []);

  // The refused close left the message queued, so its id can now be named as one to drop.
  const [waiting] = home.inbox.allFor('told');
  // `held` still has its unmerged work and `whole` its open child; what changes is the reason
  // given. Released work may stay unmerged, and a parent may close when the child carries on its
  // work.
  const accepted: readonly (readonly [...Case, state: string])[] = [
    [
      'told',
      () => {},
      { ...finished, dropWaiting: [waiting?.id ?? 0] },
      /Dropped with it: message/,
      'done finished',
    ],
    ['held', () => {}, { why: 'released', evidence }, /as released/, 'done released'],
    [
      'merged',
      pull(9, { state: 'closed', merged: true }),
      { why: 'merged' },
      /^Merged in pull request #9/,
      'done merged',
    ],
    [
      'lost',
      (id) => void service.delivery.recordChangeEvidence(id, { prNumber: 99 }),
      finished,
      /#99 could not be read/,
      'done finished',
    ],
    ['review', () => {}, { why: 'answered' }, /as answered/, 'done answered'],
    ['whole', () => {}, { why: 'carried_on', carriedBy: 'part' }, /carries on its work/, 'done superseded'],
  ];
  // The other accepted rows use tasks begun for the refusals. `review` reviews another task, so it
  // may close as answered, which the plain task `change` could not.
  home.begin('merged');
  home.begin('lost');
  home.begin('review', 'web', { review_of: 'held' });
  for (const [id, before, ask, text, state] of accepted) {
    before(id);
    const { text: said } = await home.host.doneCloses.close(id, ask);
    assert.match(said, text);
    assert.equal(home.state(id), state, said);
  }
  // Being named as the carrier does not close the child; it is only recorded as what replaces its
  // parent.
  assert.equal(home.state('part'), 'open');
  assert.equal(service.graph.replacementOf('whole'), home.tasks.task('part').key);
  assert.deepEqual(
    home.tasks.task('held').closing?.facts?.map(({ text }) => text),
    ['2 commits not on the main branch and uncommitted edits, saved'],
  );
  assert.match(
    home.tasks.lastLine('told') + JSON.stringify(service.timeline('told')),
    /Dropped guidance: message/,
  );
  // The set drops repeated stops and keeps the order of the first ones. Equal lists thus mean that
  // each accepted close stopped its own crewmate and no refused one stopped any.
  assert.deepEqual(
    [...new Set(home.stopped)],
    accepted.map(([id]) => id),
  );
});

test('a drop spares work that is nowhere else until the captain agrees, and closes only its own pull request', async (t) => {
  const home = new Settled(t);
  const { service } = home.tasks;
  const discard = (id: string, ask: SettleAsk = {}) => home.host.settles.settleTask(id, 'discard', ask);
  const captain = { actor: 'captain' } as const;
  home.begin('work');
  home.work.set('work', HELD);
  home.pulls.set(9, {});
  service.delivery.recordChangeEvidence('work', { prNumber: 9 });
  const refused = await discard('work');
  assert.match(refused.text, /2 commits not on the main branch and uncommitted edits/);
  assert.equal(refused.refusal?.refused, 'work-not-landed');
  // The same ask goes through once it comes from the captain, and takes the open pull request with
  // it.
  assert.equal((await discard('work', captain)).text, 'Discarded. Closed PR #9 on GitHub.');
  assert.equal(home.state('work'), 'dropped discarded');

  home.begin('failed');
  home.begin('retry');
  // Both tasks name #9, which still reads open here because the fake close leaves `pulls` alone.
  for (const id of ['failed', 'retry']) service.delivery.recordChangeEvidence(id, { prNumber: 9 });
  // Closed straight in the record, so nothing has dealt with its pull request yet. The discard
  // that follows works on a task that has already ended.
  service.close('failed', { status: 'dropped', reason: 'failed', actor: 'host' });
  assert.match(
    (await discard('failed', captain)).text,
    /^Discarded\. Its PR #9 stays open: WEB-\d+ delivers through it now\.$/,
  );
  // Discarding what has already ended keeps the first reason and does not turn it into discarded.
  assert.equal(home.state('failed'), 'dropped failed');
  home.begin('cancelled');
  service.delivery.recordChangeEvidence('cancelled', { prNumber: 10 });
  service.close('cancelled', { status: 'dropped', reason: 'cancelled', actor: 'steerwright' });
  home.pulls.set(9, { state: 'closed' }).set(10, {});
  assert.equal((await discard('cancelled')).text, 'Discarded. Closed PR #10 on GitHub.');
  home.begin('here', 'local');
  assert.equal((await discard('here', captain)).text, 'Discarded.');
  // #9 is there once, from the first discard. The one for `failed` left it to `retry`, and the
  // local project closed none although #10 still reads open.
  assert.deepEqual(home.closedPulls, [9, 10]);

  const { drops } = home.host;
  home.tasks.file('whole');
  home.tasks.file('part', { parentId: 'whole' });
  const reason = 'No longer wanted.';
  assert.match(
    (await drops.drop('whole', { actor: 'steerwright', reason })).text,
    /^Cannot close .* child is still open/,
  );
  assert.match(
    (await drops.drop('whole', { actor: 'steerwright', reason, confirm: true })).text,
    /^Dropped /,
  );
  assert.deepEqual(
    ['whole', 'part'].map((id) => home.state(id)),
    ['dropped cancelled', 'dropped cancelled'],
  );
  // What a script hears of its parts could have it file others.
  home.tasks.file('program', { shape: { program: { script: 'return 1', bound: 1 } } });
  home.tasks.file('filed', { parentId: 'program', shape: { program_part: { call: 0, hash: 'h' } } });
  await drops.drop('program', { actor: 'steerwright', reason, confirm: true });
  const closes = home.tasks.changes.flatMap(({ events }) => events).filter(({ kind }) => kind === 'status');
  // The parent has to come first. Only the last two status changes count, since the drops above
  // have left theirs in the same list.
  assert.deepEqual(
    closes.slice(-2).map(({ taskId }) => taskId),
    ['program', 'filed'],
  );
  home.tasks.file('planned');
  // A drop that names a carrier ends as done and superseded, not as dropped. `retry` can carry the
  // work because it is still active from above.
  const handed = await drops.drop('planned', { actor: 'steerwright', reason, carriedBy: 'retry' });
  assert.deepEqual(
    [handed.text, home.state('planned')],
    [`${home.tasks.task('retry').key} carries on its work.`, 'done superseded'],
  );
});

test('a pull request that can not be closed with its task is closed by another one, which ends no sooner', async (t) => {
  const home = new Settled(t);
  home.pulls.set(9, {});
  home.refusesToClose = true;
  for (const id of ['first', 'second']) {
    home.begin(id);
    home.tasks.service.delivery.recordChangeEvidence(id, { prNumber: 9 });
  }
  home.tasks.service.close('first', { status: 'dropped', reason: 'failed', actor: 'host' });
  await home.host.settles.settleTask('second', 'discard', { actor: 'captain' });
  const { text } = await home.host.settles.settleTask('first', 'discard', { actor: 'captain' });
  assert.match(
    text,
    /#9 could not be closed and may still be open: GitHub refused it\. .* is to close it\.$/,
  );
  const { shape, key } = home.tasks.task('repair');
  assert.deepEqual(shape?.in_place?.pull, { number: 9, label: '#9' });
  // A function, because the same ask is made twice: evidence alone does not close the task while
  // #9 reads open, and does once it reads closed.
  const close = () =>
    home.host.doneCloses.close('repair', { why: 'finished', evidence: 'Closed it on GitHub.' });
  assert.equal(
    (await close()).text,
    `Cannot close ${key}: the pull request #9, which it is to close, is still open.`,
  );
  home.pulls.set(9, { state: 'closed' });
  assert.equal((await close()).text, 'The pull request #9 is closed where the project lives.');
  assert.equal(home.state('repair'), 'done finished');
});

test("a merge is the captain's unless the task may merge by itself, and what it leaves open stays open", async (t) => {
  const home = new Settled(t);
  const { service } = home.tasks;
  const merge = (id: string, ask: SettleAsk = {}, mode: SettleMode = 'merge-pr') =>
    home.host.settles.settleTask(id, mode, ask);
  home.merged = { ok: true, text: 'Merged #7 on GitHub.', receipt: { head: 'v1' } };
  home.begin('asks', 'asks');
  const refused = await merge('asks');
  assert.match(refused.text, /is not yours to do: autonomy is off for this task/);
  // The empty `ways` says that the asker is offered no other way to do it.
  assert.deepEqual([refused.refusal?.refused, refused.refusal?.ways], ['autonomy-off', []]);
  assert.equal((await merge('asks', { actor: 'captain' })).ok, true);
  assert.equal(home.state('asks'), 'done merged');

  home.begin('answer', 'web', { deliverable: 'answer' });
  assert.match((await merge('answer', { confirm: true })).text, /delivers an answer, not a change/);
  assert.match((await merge('answer', {}, 'land')).text, /delivers an answer, not a change/);

  home.begin('hosted');
  assert.match((await merge('hosted', {}, 'land')).text, /goes in through its code host, with merge-pr/);

  home.begin('asked', 'local', { autonomy_ask: true });
  home.ask('asked', 'Which lamp?', CHOICE);
  assert.match(
    (await merge('asked', { actor: 'app' }, 'land')).text,
    /"Which lamp\?" still asks the captain/,
  );

  home.begin('told');
  home.inbox.enqueue('told', 'Not yet.', 'told', 'captain');
  assert.match((await merge('told')).text, /the captain's newer words wait for its crewmate/);

  // What ends the task or sets it going while its merge is read is seen before anything leaves.
  const { merge: put } = home.host.merges;
  // Each act changes the task once its merge is under way, after the first checks have passed.
  const meanwhile: Readonly<Record<string, (id: string) => unknown>> = {
    closed: (id) => service.close(id, { status: 'dropped', reason: 'cancelled', actor: 'captain' }),
    busy: (id) => home.busy.add(id),
  };
  for (const [id, act] of Object.entries(meanwhile)) {
    home.begin(id);
    // The act runs before `put`, and so before `look` is called. `look` must therefore read the
    // task afresh; with what was known at the start, the merge would go out.
    home.host.merges.merge = (...asked) => {
      act(id);
      return put(...asked);
    };
    assert.match((await merge(id)).text, /^Cannot merge: (?:the task was closed|its crewmate went on)/);
  }
  home.host.merges.merge = put;
  home.begin('landing', 'local', { autonomy_ask: true });
  const { workspace, repoOf } = home.host;
  Object.assign(home.host, {
    repoOf: (task: TaskRecord) => ({ ...repoOf(task), path: import.meta.dirname }),
    taskCopies: {
      heldWork: async () => {
        // Turns autonomy off while the copy is being read, so the landing is stopped only if the
        // permission is checked again after that read.
        service.updateFields('landing', { policies: { autonomy: false } }, 'steerwright');
        return CLEAN;
      },
    },
    workspace: { branchHead: async () => 'v1' },
  });
  assert.match(
    (await merge('landing', {}, 'land')).text,
    /^Cannot merge: its merges were left to the captain/,
  );
  // `taskCopies` is not put back, so for the rest of this test `heldWork` goes on answering CLEAN.
  Object.assign(home.host, { repoOf, workspace });

  // A host that merges whatever its branch holds is asked once, until what came of that is known.
  const putIn = home.merged;
  home.namesNoVersion = true;
  home.merged = { ok: false, text: 'Its outcome is unknown.', stop: 'outcome' };
  home.begin('lost');
  assert.equal((await merge('lost')).text, 'Its outcome is unknown.');
  // The fake would merge now, so the refusals that follow come from the earlier unknown outcome
  // and not from the code host.
  home.merged = putIn;
  assert.match((await merge('lost')).text, /only under the captain's merge approval/);
  const early = await merge('lost', { actor: 'captain' });
  assert.deepEqual([early.stop, home.state('lost')], ['outcome', 'active']);
  assert.match(early.text, /still being read back/);
  // Moves the record's clock on by 3,600,000. The captain's ask, held back just before, then goes
  // through.
  home.tasks.now += 3_600_000;
  assert.equal((await merge('lost', { actor: 'captain' })).ok, true);
  home.namesNoVersion = false;

  home.begin('open');
  service.delivery.recordPermissionRecords('open', {
    mergeReviews: [
      {
        id: 'r',
        kind: 'github',
        host: 'h',
        owner: 'o',
        name: 'n',
        number: 8,
        headSha: 'v',
        base: 'main',
        branch: 'b',
        title: 't',
        at: 0,
      },
    ],
  });
  assert.equal((await merge('open')).ok, true);
  // The merge itself is recorded, but the task stays active because #8 is noted on it as well.
  assert.deepEqual([home.state('open'), home.tasks.task('open').delivery?.ci], ['active', 'merged']);
  assert.match(home.told.at(-1) ?? '', /because #8 on this task is still open/);

  // What reads merged is asked of its host again, since the task may have gone on.
  home.begin('went-on');
  service.delivery.recordChangeEvidence('went-on', { prNumber: 5 });
  service.delivery.recordCheckFacts('went-on', { ci: 'merged' });
  // Merged at `v0` while the branch stands at `v1`, so the branch holds work that the merge did
  // not take in. Once the entry says `v1`, the two agree and the task closes.
  home.pulls.set(5, { state: 'closed', merged: true, headSha: 'v0' });
  home.merged = { ok: true, text: '#5 is already merged on GitHub.', receipt: { head: 'v0', already: true } };
  assert.match((await merge('went-on')).text, /has newer work since/);
  home.pulls.set(5, { state: 'closed', merged: true, headSha: 'v1' });
  assert.equal((await merge('went-on')).text, '#5 is already merged on GitHub.');
  assert.equal(home.state('went-on'), 'done merged');
});

test("the steerwright's sentence is kept with the close, and shown where nothing else tells of it", async (t) => {
  const home = new Settled(t);
  const { closings, settles } = home.host;
  // The settle runs inside the call that is given the sentence, so the sentence is at hand when
  // the close is recorded.
  const drop = (id: string, ask: SettleAsk) =>
    closings.withClosingSentence(id, 'The shop <closed>.', () => settles.settleTask(id, 'discard', ask));
  for (const id of ['own', 'captains']) home.begin(id, 'local');
  await drop('own', {});
  await drop('captains', { actor: 'captain' });
  home.tasks.file('unstarted');
  await drop('unstarted', {});
  const { key, closing } = home.tasks.task('own');
  assert.equal(closing?.note, 'The shop <closed>.');
  // Only one of the three drops gets a card: `captains` was closed by the captain, who needs no
  // telling, and nobody had begun `unstarted`.
  assert.deepEqual(home.notes, [`${key} dropped`]);
  // The record keeps the sentence as written, and it is escaped only for the card's body.
  assert.match(home.host.cards.snapshot()[0]?.body ?? '', /The shop &lt;closed&gt;\./);
});

test('a settle that the end of the app cut goes on for whoever asked, and one that may have left does not', async (t) => {
  const home = new Settled(t);
  home.merged = { ok: true, text: 'Merged #7 on GitHub.', receipt: { head: 'v1' } };
  for (const [id, actor] of [
    ['steerwrights', 'steerwright'],
    ['captains', 'captain'],
  ] as const) {
    home.begin(id, 'asks');
    // Records the ask without carrying it out, which is how things stand when the app ends in
    // between. Both tasks are in the project with autonomy off, so who asked decides what becomes
    // of them.
    home.host.settles.keepAsked(id, 'merge-pr', { actor });
  }
  resumePendingSettles(home.host);
  // The resumed settles run on their own, so the test gives way until both have reported. Should
  // one never report, this loop does not end by itself.
  while (home.told.length < 2) await new Promise(setImmediate);
  assert.deepEqual(
    ['steerwrights', 'captains'].map((id) => home.state(id)),
    ['active', 'done merged'],
  );
  assert.match(
    home.told.join('\n'),
    /the app carried out merge-pr for task steerwrights .* is not yours to do/,
  );
  // The refused settle is cleared as well, so it is not taken up again at the next start.
  assert.equal(home.tasks.task('steerwrights').pendingSettle, null);
});
