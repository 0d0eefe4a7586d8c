/*
 * Drives `Batches` through whole lives of a project whose host, git and tasks are kept in memory.
 * A test builds its own `home`, approves changes, lets the service look at the project, and
 * changes in between what the host or git will answer. It then compares the merges, the pushes,
 * the words that tasks were told and the saved record. Since a version is plain text that lists
 * what it holds, an expected merge can be read off directly. The last test breaks off the service
 * at one call after another and starts it again on the same record.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { MergeWays } from '../../shared/forge/forgeKinds.ts';
import type { LeftOut } from '../../shared/records/batch.ts';
import { type BatchChange, type BatchRecord, EMPTY_BATCH_RECORD } from '../../shared/records/batch.ts';
import { ForgeBaseMoved, ForgeError, ForgeMergeUnconfirmed } from '../forge/failures.ts';
import type { Forge, ForgeCheck, ForgeReadiness, PutInResult } from '../forge/forge.ts';
import { Batches } from './batches.ts';
import type { BatchesOptions, BatchGit } from './batchesOptions.ts';
import { BatchStories } from './batchStories.ts';
import { PushRefused } from './combining/remoteBranches.ts';

/**
 * The one project that every home serves; the fakes ignore which project they are asked about.
 */
const PROJECT = 'p';
/**
 * The clock moves by this much before each look of `pass`, so a wait in the service is measured in
 * looks.
 */
const MINUTE = 60_000;

/**
 * The fields that change are writable, because both the fake host and the tests alter a pull
 * request in place. `merged` stands apart from `state`: a merge sets only the former, and `pull`
 * below reports such a pull request as closed.
 */
interface Pull {
  readonly branch: string;
  title: string;
  body: string;
  state: 'open' | 'closed';
  merged: boolean;
  note?: string;
}

/** A project, its host and its git, each as plain records. A version is written as what it holds: "main-1 a1 b1". */
function home() {
  // The only clock that the service gets. It moves by one for a new change and by a minute for a
  // look, so times are the same in every run.
  let now = 0;
  // All that outlives a look in storage. Each save replaces the whole object, so it has to be read
  // through the functions that `home` returns.
  let record: BatchRecord = EMPTY_BATCH_RECORD;
  // What the host would answer next. The fakes read these fields at the time of the call, so a
  // test may replace one between two looks. `checksOf` holds checks for a single version and goes
  // before `checks`. `put` takes over the merge request: it is handed the real merge and may run
  // it, skip it or throw.
  const host = {
    main: 'main-1',
    readiness: 'clean' as ForgeReadiness,
    ways: { squash: true, rebase: true, merge: true } as MergeWays,
    checks: [{ name: 'build', state: 'success' }] as ForgeCheck[],
    checksOf: new Map<string, ForgeCheck[]>(),
    branches: new Map<string, string>(),
    pulls: new Map<number, Pull>(),
    merges: [] as string[],
    pushes: [] as string[],
    queue: new Set<number>(),
    put: undefined as undefined | ((merge: () => PutInResult) => PutInResult),
    onClose: undefined as undefined | ((pull: Pull) => void),
  };
  // Approval by task. It counts for one version alone, as `approval` compares the head too.
  const approved = new Map<string, BatchChange>();
  // Versions that a task has confirmed though nobody has approved them; the trial of a fix takes
  // its version from here.
  const confirmed = new Map<string, BatchChange>();
  const closed = new Set<string>();
  const said: string[] = [];
  const told: string[] = [];
  const settled: string[] = [];
  // Keyed by version, not by task: a change named here is left out when git combines, and a newer
  // version of the same task goes in.
  const out = new Map<string, Omit<LeftOut, 'change'>>();
  const clashing = new Set<string>();
  // Copied onto the host at each `forgeFor`, so a test can still set it after `home` has returned.
  const namesNoVersion: { mergeNamesNoVersion?: true } = {};

  // Finds by `state` alone. A pull request that was merged through `putIn` keeps the state 'open'
  // and is therefore found as well.
  const pullOf = (branch: string) =>
    [...host.pulls].find(([, pull]) => pull.branch === branch && pull.state === 'open');
  // One object for the whole home. A test that assigns another method to what `forgeFor` returns
  // changes it for the service too.
  const forge = {
    kind: 'github',
    place: 'GitHub',
    label: ({ number }: { number?: number }) => `#${number}`,
    defaultBranch: async () => 'main',
    mergeWays: async () => host.ways,
    // Undefined for a branch that nobody pushed. The default branch has no entry either unless a
    // test adds one.
    branchHead: async (branch: string) => host.branches.get(branch),
    inHostQueue: async (number: number) => host.queue.has(number),
    changeFor: async (branch: string) => {
      const found = pullOf(branch);
      if (!found) return null;
      const [number, { title, body }] = found;
      return {
        number,
        url: `https://host/${number}`,
        branch,
        title,
        body,
        headSha: host.branches.get(branch),
        base: 'main',
      };
    },
    openChange: async ({ branch, title, body }: Pull) => {
      // Pull requests are never taken out of the map, so numbers do not repeat: the first is 31,
      // the next 32. One that a test has put in beforehand counts too, and makes the first batch
      // 32.
      const number = host.pulls.size + 31;
      host.pulls.set(number, { branch, title, body, state: 'open', merged: false });
      return { number, url: `https://host/${number}` };
    },
    updateChangeBody: async ({ number }: { number: number }, body: string, title: string) => {
      Object.assign(host.pulls.get(number) ?? {}, { body, title });
    },
    // `onClose` runs before the state is written, so that a test can let the merge win against the
    // close. One that has merged by then is left as it is.
    close: async ({ number }: { number: number }, note?: string) => {
      const pull = host.pulls.get(number);
      if (!pull) return;
      host.onClose?.(pull);
      if (!pull.merged) Object.assign(pull, { state: 'closed', note });
    },
    // A number that the host does not know reads as closed and not merged. The head is where the
    // branch stands now, also after the merge, which lets a test choose what version went in.
    pull: async (number: number) => {
      const { state, merged, branch } = host.pulls.get(number) ?? {
        state: 'closed',
        merged: false,
        branch: '',
      };
      return {
        number,
        state: merged ? 'closed' : state,
        merged,
        readiness: host.readiness,
        headSha: host.branches.get(branch),
      };
    },
    checks: async (_: unknown, head: string) => ({
      items: host.checksOf.get(head) ?? host.checks,
      complete: true,
    }),
    // `lastCheck` comes first, so a throw from it leaves no merge behind.
    putIn: async ({ number }: { number: number }, head: string, way: string, lastCheck: () => void) => {
      lastCheck();
      // Notes the way and the version, such as "rebase main-1 a1 b1". `host.main` stays where it
      // is, so the next batch starts from "main-1" again unless a test moves it.
      const merge = () => {
        host.merges.push(`${way} ${head}`);
        Object.assign(host.pulls.get(number) ?? {}, { merged: true });
        return { sha: head };
      };
      return host.put ? host.put(merge) : merge();
    },
  };
  const git: BatchGit = {
    // Appends the heads to the default branch in the order given: a1 and b1 on "main-1" give
    // "main-1 a1 b1", and the commit of the first member is "main-1 a1". The same input gives the
    // same version again, so combining without a change is visible as such.
    combine: async (_, { changes, defaultBranch }) => {
      assert.equal(defaultBranch, 'main');
      const left = changes.filter(({ head }) => out.has(head));
      let head = host.main;
      const members = changes
        .filter((change) => !left.includes(change))
        .map((change) => {
          // A title that ends in "!" marks the version, which makes a change of words alone show
          // in the combined text: "main-1 a1! b1".
          head = `${head} ${change.head}${change.title.endsWith('!') ? '!' : ''}`;
          return { ...change, commit: head };
        });
      // The values of `out` are spread last and replace the default kind and reason.
      const leftOut = left.map((change) => ({
        change,
        kind: 'conflict' as const,
        reason: 'x',
        ...out.get(change.head),
      }));
      return { base: host.main, head, members, leftOut, waiting: [] };
    },
    // The plus sign tells a trial apart from a regular combination, which joins with a space
    // alone.
    withFix: async (_, held, fix) => `${held} +${fix.head}`,
    // Moves the branch only from the version that the caller expects; a first push expects
    // undefined. A branch that already stands at the new version passes too, so a push can be
    // repeated after its answer was lost. Anything else throws, which would show a push over
    // somebody else's commits.
    push: async (_, branch, version, expected) => {
      const at = host.branches.get(branch);
      if (at !== expected && at !== version) throw new Error(`${branch} stands at ${at}`);
      host.branches.set(branch, version);
      host.pushes.push(version);
    },
    deleteBranch: async (_, branch) => void host.branches.delete(branch),
    // No foreign commit passes for generated files here, so `branch` holds the batch with the
    // reason 'rules'.
    generated: async () => undefined,
    // Reads descent from the text: "b2 on main-1 a1" is built on "main-1 a1". The first match
    // wins, and as it is a plain search, "on main-1 a1 b1" also matches the shorter "main-1 a1".
    builtOnVersion: async (_, { head }, versions) =>
      versions.find((version) => head.includes(`on ${version}`)),
    clashes: async (_, { head }) => clashing.has(head),
    keep: async () => {},
  };
  let branches = 0;
  const options: BatchesOptions = {
    git,
    records: {
      read: () => record,
      // Goes through JSON as real storage does: fields that are undefined vanish, and the service
      // shares no object with what was saved.
      save: (_, next) => {
        record = JSON.parse(JSON.stringify(next));
        return record;
      },
      busy: () => (record.line.length > 0 || record.open ? [PROJECT] : []),
    },
    tasks: {
      // An approval of a1 says nothing for a2.
      approval: (taskId, head) => approved.get(taskId)?.head === head,
      approvedChange: (taskId) => approved.get(taskId),
      confirmedChange: (taskId) => confirmed.get(taskId),
      isClosed: (taskId) => closed.has(taskId),
      unmergedBase: () => undefined,
      addressMoved: ({ taskId }, reason) => told.push(`${taskId}: ${reason}`),
      settle: async (tasks) => {
        // A kept merge comes back here, and would wait for ever if this project were not let go.
        for (const task of tasks) await batches.withdraw(PROJECT, `nobody ${task}`);
        settled.push(...tasks);
      },
      // Returns the receipts whose tasks have closed. Here that is all of them; a test that
      // returns none makes the service ask again.
      merged: async (receipts) => {
        for (const { taskId } of receipts) await batches.withdraw(PROJECT, `nobody ${taskId}`);
        settled.push(...receipts.map(({ taskId }) => taskId));
        return receipts;
      },
      settleLater: (task) => void settled.push(task),
      // Always no, so whatever the service knows of earlier merges has to come from its own
      // record.
      hasMerged: () => false,
      taskNote: (task, words) => told.push(`${task}: ${words}`),
      leftOut: () => {},
      sentBack: ({ taskId }, { reason }, earlier, label) =>
        told.push(`${taskId} sent back from ${label}: ${reason} (${earlier.length} before)`),
      rebuild: ({ taskId }, { head }) => told.push(`${taskId} rebuilds on ${head}`),
      trialFailed: (_, { task, failed }) => told.push(`${task} failed its run: ${failed}`),
      // An array in a template is joined with commas, and `trim` drops what an empty list or a
      // missing repair leaves: "held: rules", or "held: checks build".
      held: (_, { hold, repair }) => told.push(`held: ${hold.reason} ${hold.checks} ${repair ?? ''}`.trim()),
      // The body 'no checks' is how a test declares that a change has none to run.
      declaredAbsent: (taskId) => approved.get(taskId)?.body === 'no checks',
      checksRun: () => {},
      storyOf: ({ taskId }) => `Story of ${taskId}`,
    },
    project: (id) => ({ id, name: 'Site', path: '/site' }),
    // It answers all that batches ask of a host.
    forgeFor: () => Object.assign(forge, namesNoVersion) as unknown as Forge,
    namingRule: () => null,
    tell: (text) => said.push(text),
    now: () => now,
    // Gives "1", "2" and so on, which makes the branch names predictable.
    suffix: () => {
      branches += 1;
      return String(branches);
    },
  };
  const batches = new Batches(options);

  // Moves the clock by one, so no two changes bear the same time and the earlier one has the
  // smaller. Task 'a' gets the version "a1" unless `more` names another.
  const change = (taskId: string, more: Partial<BatchChange> = {}): BatchChange => {
    now += 1;
    return {
      taskId,
      branch: `crew/${taskId}`,
      head: `${taskId}1`,
      title: taskId,
      body: '',
      at: now,
      ...more,
    };
  };
  return {
    ...{
      host,
      approved,
      confirmed,
      closed,
      said,
      told,
      settled,
      out,
      clashing,
      batches,
      options,
      namesNoVersion,
    },
    // Replaces the earlier approval of the task, so its former version is no longer approved from
    // here on.
    approve: async (taskId: string, more: Partial<BatchChange> = {}) => {
      const one = change(taskId, more);
      approved.set(taskId, one);
      await batches.enqueue(PROJECT, one);
      return one;
    },
    change,
    // A function, as a plain property would go on showing the record that stood when `home`
    // returned.
    open: () => record.open,
    record: () => record,
    // Looks one after the other and rejects as soon as one fails, leaving the remaining looks
    // undone.
    pass: async (times = 1) => {
      for (let time = 0; time < times; time += 1) {
        now += MINUTE;
        await batches.passOver(PROJECT);
      }
    },
    // Replaces the whole list of checks. A version with an entry in `checksOf` keeps its own.
    fails: (name = 'build') => {
      host.checks = [{ name, state: 'failure' }];
    },
    passes: () => {
      host.checks = [{ name: 'build', state: 'success' }];
    },
    runs: () => {
      host.checks = [{ name: 'build', state: 'pending' }];
    },
  };
}

type Home = ReturnType<typeof home>;

/** A batch of these changes that is held on its checks. */
async function heldBatch(...tasks: readonly string[]): Promise<Home> {
  const at = home();
  for (const task of tasks) await at.approve(task);
  at.fails();
  // The first look forms the batch and opens its pull request, and the second one reads the failed
  // check.
  await at.pass(2);
  assert.equal(at.open()?.hold?.reason, 'checks');
  return at;
}

/**
 * An answer has to name the version that was held. Without a hold it names the empty string.
 */
const tryAgain = ({ batches, open }: Home) =>
  batches.answer(PROJECT, { action: 'try-again', head: open()?.hold?.head ?? '' });

// Task b has a pull request of its own, number 7, which is to be closed with a note once the batch
// has merged.
test('approved changes go in as one pull request, and each task reads that it merged', async () => {
  const at = home();
  await at.approve('a');
  await at.approve('b', { number: 7 });
  at.host.pulls.set(7, { branch: 'crew/b', title: '', body: '', state: 'open', merged: false });
  // With the check pending the batch stays open, which gives c time to come in behind it.
  at.runs();
  await at.pass();
  // Read from the record: as number 7 is in the map already, the batch gets 32.
  const number = at.open()?.number ?? 0;
  assert.deepEqual(at.host.pulls.get(number)?.title, 'merge 2 approved changes');
  // With several members each story stands under its title, and a blank line parts them.
  assert.equal(at.host.pulls.get(number)?.body, '# a\n\nStory of a\n\n# b\n\nStory of b');
  await at.approve('c');
  await at.pass();
  assert.deepEqual(at.host.merges, [], 'its checks run');
  at.passes();
  await at.pass();
  // The host allows all three ways here, and rebase is the one taken; c is not in it, though it
  // was approved before the merge.
  assert.deepEqual(at.host.merges, ['rebase main-1 a1 b1']);
  assert.deepEqual(at.settled, ['a', 'b']);
  assert.deepEqual(at.batches.standing(PROJECT, 'b', 'b1')?.state, 'merged');
  assert.match(at.host.pulls.get(7)?.note ?? '', /merged with #/);
  assert.deepEqual(
    at.open()?.members.map(({ taskId }) => taskId),
    ['c'],
    'the next one forms at once',
  );
  assert.equal(at.host.pulls.get(at.open()?.number ?? 0)?.title, 'c', 'a batch of one reads as its change');
  assert.equal(at.said.length, 3);
});

// The stories have 1,400 letters together, and headings with blank lines add 19 characters.
test('stories that are too long together give way, the longest first', () => {
  const { options, change } = home();
  const lengths: Readonly<Record<string, number>> = { a: 100, b: 900, c: 400 };
  const tasks = {
    ...options.tasks,
    storyOf: ({ taskId }: BatchChange) => taskId.repeat(lengths[taskId] ?? 0),
  };
  const members = Object.keys(lengths).map((task) => ({ ...change(task), commit: task }));
  const open = { branch: 'x', head: 'x', base: 'x', at: 0, members };
  const bodyAt = (limit: number) => new BatchStories({ ...options, tasks }).of(open, limit).body;
  // At 2,000 nothing gives way. The expression strips the headings and line breaks, so the stories
  // alone are counted.
  assert.equal(bodyAt(2_000).replaceAll(/# .|\n/g, '').length, 1_400);
  // At 700 the 1,419 characters do not fit. The longest story, b, is swapped for a sentence of 36,
  // which gives 555, and so a and c stay whole.
  const body = bodyAt(700);
  assert.ok(body.length <= 700 && body.includes('a'.repeat(100)) && body.includes('c'.repeat(400)));
  assert.match(body, /^# b\n\nIts story is too long/m);
});

// Each case changes one thing about a batch that is otherwise ready. The third value is the reason
// of the hold, or 'open' where the batch just goes on waiting.
test('nothing merges before its checks, its host and every approval say so', async () => {
  const cases: readonly [string, Partial<Home['host']>, string][] = [
    ['checks run', { checks: [{ name: 'build', state: 'pending' }] }, 'open'],
    ['the host still reckons', { readiness: 'computing' }, 'open'],
    ['no check has begun', { checks: [] }, 'open'],
    [
      'only one way, which loses commits',
      { ways: { squash: true, rebase: false, merge: false } },
      'merge-way',
    ],
    ['a review is missing', { readiness: 'blocked' }, 'rules'],
    ['somebody pushed on it', { branches: new Map([['ambrovex-batch/1', 'foreign']]) }, 'rules'],
  ];
  for (const [name, set, expected] of cases) {
    const at = home();
    // Its checks run while it forms, so it can't merge before the case is set.
    at.runs();
    await at.approve('a');
    await at.pass();
    at.passes();
    // Replaces whole fields of the host. In the last case that swaps the map of branches, so the
    // batch's branch stands at a version that the record does not know.
    Object.assign(at.host, set);
    await at.pass(4);
    assert.deepEqual(at.host.merges, [], name);
    assert.equal(at.open()?.hold?.reason ?? 'open', expected, name);
    // Four looks find the same trouble, and the crewmate may hear of it once.
    const heldOnce = at.told.filter((line) => line.startsWith('held')).length;
    assert.equal(heldOnce, expected === 'open' ? 0 : 1, `${name}: told once`);
  }
});

test('a hold that needs no answer ends when its host lets the batch in', async () => {
  const at = home();
  // A squash would turn the batch into one commit, so with no other way it is held.
  at.host.ways = { squash: true, rebase: false, merge: false };
  await at.approve('a');
  await at.pass(2);
  assert.equal(at.open()?.hold?.reason, 'merge-way');
  await assert.rejects(at.batches.refuseSquashOnly(PROJECT), /only squash merges/);
  // Rebase stays forbidden, which is why the merge below is by merge commit. One look both ends
  // the hold and merges.
  at.host.ways = { squash: true, rebase: false, merge: true };
  await at.batches.refuseSquashOnly(PROJECT);
  await at.pass();
  assert.deepEqual(at.host.merges, ['merge main-1 a1']);
});

// An empty list of checks may mean that none has begun, so only a declaration for each member lets
// it pass.
test('a version without checks merges once every member was declared to run none, and not right after its push', async () => {
  const at = home();
  at.host.checks = [];
  await at.approve('a', { body: 'no checks' });
  await at.approve('b');
  // Five looks are not enough while b has not declared anything.
  await at.pass(5);
  assert.deepEqual(at.host.merges, []);
  // Enters the declaration without queueing again. The version is still b1, so the approval goes
  // on and the batch is not combined anew.
  at.approved.set('b', { ...at.change('b'), body: 'no checks' });
  await at.pass();
  assert.equal(at.host.merges.length, 1);
});

// Behind and in conflict are handled alike: the same changes are put on the default branch as it
// is now.
test('a default branch that moves is combined again, into the same pull request', async () => {
  for (const readiness of ['behind', 'conflict'] as const) {
    const at = home();
    await at.approve('a');
    await at.pass();
    at.host.main = 'main-2';
    at.host.readiness = readiness;
    await at.pass();
    // The second push is the same change on "main-2".
    assert.deepEqual(at.host.pushes, ['main-1 a1', 'main-2 a1'], readiness);
    at.host.readiness = 'clean';
    await at.pass();
    // One pull request in the map shows that the new version went into the old one.
    assert.deepEqual([at.host.merges, at.host.pulls.size], [['rebase main-2 a1'], 1], readiness);
  }
});

test('a host that finds no end is not sent the same again', async () => {
  const at = home();
  // The default branch still stands where the batch was combined, so combining again would give
  // "main-1 a1" once more.
  at.host.branches.set('main', 'main-1');
  at.host.readiness = 'conflict';
  await at.approve('a');
  await at.pass(5);
  // One push in five looks, and then a hold in place of an endless round.
  assert.deepEqual([at.host.pushes.length, at.open()?.hold?.reason], [1, 'rules']);
});

test('an approval that ends takes its change out, whenever it ends', async () => {
  const at = home();
  at.runs();
  await at.approve('a');
  await at.approve('b');
  await at.pass();
  // The approval ends without a call to the service; the next look has to find it out by asking.
  at.approved.delete('a');
  await at.pass();
  assert.equal(at.open()?.head, 'main-1 b1');
  assert.equal(at.batches.standing(PROJECT, 'a', 'a1'), undefined);
  at.approved.delete('b');
  await at.pass();
  // With no member left there is nothing to combine, so the batch ends and its pull request is
  // closed.
  assert.equal(at.open(), undefined);
  assert.equal(at.host.pulls.get(31)?.state, 'closed');

  const late = home();
  await late.approve('a');
  await late.approve('b');
  await late.pass();
  // Kept before it is replaced, as the new method still has to give the real answer.
  const { mergeWays } = late.options.forgeFor(PROJECT) ?? {};
  Object.assign(late.options.forgeFor(PROJECT) ?? {}, {
    // Ends the approval in the middle of a look, after the members were checked and before the
    // merge is sent.
    mergeWays: async () => {
      late.approved.delete('a');
      return mergeWays?.();
    },
  });
  await late.pass();
  assert.deepEqual(late.host.merges, [], 'it ended while the host was read');
  // What is left is combined without a and then merged.
  await late.pass(2);
  assert.deepEqual(late.host.merges, ['rebase main-1 b1']);
});

test('a held batch waits for an answer, and trying again takes the line along', async () => {
  const at = await heldBatch('a', 'b');
  // A change that comes during a hold waits in line and does not alter the held version.
  await at.approve('c');
  await at.pass(2);
  // The two looks above add no second line.
  assert.deepEqual(at.told, ['held: checks build']);
  assert.match(
    (await at.batches.answer(PROJECT, { action: 'try-again', head: 'other' })) ?? '',
    /no longer held/,
  );
  // Undefined means that the answer was taken; a refusal comes back as words.
  assert.equal(await tryAgain(at), undefined);
  // The new version carries c behind the two old members, and the hold is gone.
  assert.deepEqual([at.open()?.head, at.open()?.hold], ['main-1 a1 b1 c1', undefined]);
  await at.pass();
  assert.equal(at.told.at(-1), 'held: checks build');
  // Stands for somebody who merges on the host's own page while the app still shows the hold.
  const merged = at.host.pulls.get(31);
  if (merged) merged.merged = true;
  assert.match((await tryAgain(at)) ?? '', /no longer held/);
  assert.equal(at.open(), undefined, 'it merged where the project lives');
});

// A hold on checks ends once none of them stands as failed any more; a pending one beside it is
// not enough.
test('failed checks that run again end the hold, others that still run do not', async () => {
  const at = await heldBatch('a');
  // The name "build" is there twice, failed and pending, and still counts as failed. Lint joins
  // the hold, but nobody is told a second time.
  at.host.checks = [
    { name: 'build', state: 'failure' },
    // The same job for another event.
    { name: 'build', state: 'pending' },
    { name: 'lint', state: 'failure' },
    { name: 'slow', state: 'pending' },
  ];
  await at.pass(3);
  assert.deepEqual([at.open()?.hold?.checks, at.told], [['build', 'lint'], ['held: checks build']]);
  at.runs();
  await at.pass();
  assert.equal(at.open()?.hold, undefined);
  at.passes();
  await at.pass();
  // One push in all: the held version was not combined again.
  assert.deepEqual(
    [at.host.merges.length, at.host.pushes.length],
    [1, 1],
    'the held version merges as it is',
  );
});

test('what ran again and passed merges as soon as its host lets it', async () => {
  const at = await heldBatch('a');
  // The host still lists the failed build, so `checks` can go on only because this version is on
  // record as passed.
  await at.batches.declarePassed(PROJECT, at.open()?.hold?.head ?? '');
  // Passed checks do not stand for a review: the batch is held once more, now by the host's rules.
  at.host.readiness = 'blocked';
  await at.pass(5);
  assert.deepEqual(at.told, ['held: checks build', 'held: rules']);
  at.host.readiness = 'clean';
  await at.pass();
  assert.deepEqual(at.host.merges, ['rebase main-1 a1']);
});

test('changes that are sent back leave with their reasons and come back only at a newer version', async () => {
  const at = await heldBatch('a', 'b', 'c');
  const head = at.open()?.head ?? '';
  const changes = [
    { taskId: 'a', reason: 'Breaks the list' },
    { taskId: 'b', reason: 'Too slow' },
  ];
  // One task that is not a member spoils the whole answer, and neither a nor b is sent back by it.
  const stranger = [...changes, { taskId: 'x', reason: 'Not in it' }];
  const refusal = await at.batches.answer(PROJECT, { action: 'send-back', head, changes: stranger });
  assert.match(refusal ?? '', /no longer carries all/);
  assert.equal(await at.batches.answer(PROJECT, { action: 'send-back', head, changes }), undefined);
  // The first line is the one of the hold.
  assert.deepEqual(at.told.slice(1), [
    'a sent back from #31: Breaks the list (0 before)',
    'b sent back from #31: Too slow (0 before)',
  ]);
  // The others go on at once, without the two and without a hold.
  assert.deepEqual([at.open()?.head, at.open()?.hold], ['main-1 c1', undefined]);
  // The version a1 is approved still, but queueing it again does not lift what was said against
  // it.
  await at.batches.enqueue(PROJECT, at.change('a'));
  assert.equal(at.batches.standing(PROJECT, 'a', 'a1')?.state, 'sent-back');
  await at.approve('a', { head: 'a2' });
  assert.equal(at.batches.status(PROJECT, 'a', 'a2')?.kind, 'waiting');
});

test('a batch can wait for a fix, and then takes it right behind its members', async () => {
  const at = await heldBatch('a', 'b');
  // Approved before the fix comes, and yet it has to go behind it.
  await at.approve('early');
  const answer = {
    action: 'send-back' as const,
    head: at.open()?.head ?? '',
    changes: [{ taskId: 'a', reason: 'x' }],
  };
  // `awaits` names the task whose next version the batch waits for; without it the rest would be
  // combined at once, as in the test before.
  await at.batches.answer(PROJECT, answer, { awaits: 'a', fix: { taskId: 'a' } });
  await at.pass();
  assert.ok(at.open()?.hold, 'the others wait');
  await at.approve('a', { head: 'a2' });
  await at.pass();
  // The order is members, fix, line: b1, then a2, then early1.
  assert.equal(at.open()?.head, 'main-1 b1 a2 early1');
});

test('a fix is run on the held batch before anybody approves it', async () => {
  // Brings a batch to the point where its fix is on trial. With a in it, the held version is
  // "main-1 a1" and the trial "main-1 a1 +f1 on main-1 a1".
  const declared = async () => {
    const at = await heldBatch('a');
    const held = at.open()?.head ?? '';
    const fix = at.change('f', { head: `f1 on ${held}` });
    assert.equal(await at.batches.declareFix(PROJECT, 'f', undefined, held), undefined);
    // The declaration names only the task. The trial begins once that task has confirmed a
    // version.
    at.confirmed.set('f', fix);
    await at.pass();
    const run = at.open()?.trial?.head ?? '';
    // The branch carries the trial, while the record's head stays at the held version, which is
    // what members and approvals refer to.
    assert.deepEqual(
      [at.host.branches.get('ambrovex-batch/1'), at.open()?.head],
      [`${held} +${fix.head}`, held],
    );
    const approve = (more: Partial<BatchChange> = {}) => at.approve('f', { head: fix.head, ...more });
    return { at, held, fix, run, approve };
  };

  const good = await declared();
  // Only the trial passes; the held version goes on failing by the common list.
  good.at.host.checksOf.set(good.run, [{ name: 'build', state: 'success' }]);
  await good.at.pass();
  assert.deepEqual(good.at.host.merges, [], 'nobody approved it');
  await good.approve();
  await good.at.pass();
  // The very version that was tried is merged, and so its checks need not run again.
  assert.deepEqual(good.at.host.merges, [`rebase ${good.run}`]);
  assert.deepEqual(good.at.settled, ['a', 'f']);

  const early = await declared();
  early.at.host.checksOf.set(early.run, [{ name: 'build', state: 'pending' }]);
  // Approved before its trial has ended, the fix becomes a member like others. The version is then
  // written without the plus sign, and the hold ends.
  await early.approve();
  early.at.runs();
  await early.at.pass();
  assert.equal(early.at.open()?.head, `main-1 a1 ${early.fix.head}`);
  assert.equal(early.at.open()?.hold, undefined);

  // The trial has no checks of its own here, so the failed build of the common list applies to it.
  const bad = await declared();
  await bad.at.pass(2);
  assert.equal(bad.at.told.filter((line) => line.includes('failed its run')).length, 1);
  assert.equal(bad.at.batches.status(PROJECT, 'f', bad.fix.head)?.kind, 'failed');
  // An approval does not outweigh a failed trial: the batch stays at its held version.
  await bad.approve();
  await bad.at.pass(2);
  assert.deepEqual([bad.at.host.merges, bad.at.open()?.head], [[], bad.held]);
  // A newer version of the same task starts a new trial, and the earlier failure is no longer
  // noted on it.
  const next = bad.at.change('f', { head: `f2 on ${bad.held}` });
  bad.at.confirmed.set('f', next);
  await bad.at.pass();
  assert.deepEqual([bad.at.open()?.trial?.version, bad.at.open()?.trial?.failed], [next.head, undefined]);

  const rerun = await declared();
  rerun.at.host.checksOf.set(rerun.run, [{ name: 'build', state: 'pending' }]);
  // The held version is declared passed while the fix is still running, so there is nothing left
  // for the batch to wait for.
  assert.equal(await rerun.at.batches.declarePassed(PROJECT, rerun.held), undefined);
  await rerun.at.pass(2);
  assert.deepEqual(rerun.at.host.merges, [`rebase ${rerun.held}`], 'the held version merges without the fix');
  assert.deepEqual(rerun.at.record().fixes, ['f'], 'which is a fix still');
});

// Two tasks are declared as fixes of the same held version, g after f.
test('one fix is run at a time, and again where its push was lost', async () => {
  const at = await heldBatch('a');
  const held = at.open()?.head ?? '';
  for (const task of ['f', 'g']) {
    await at.batches.declareFix(PROJECT, task, undefined, held);
    at.confirmed.set(task, at.change(task, { head: `${task}1 on ${held}` }));
  }
  const { git } = at.options;
  const { push } = git;
  // The service holds this same object, so the push fails for it too, and the trial never reaches
  // the host.
  Object.assign(git, { push: () => Promise.reject(new Error('No network')) });
  await assert.rejects(at.pass());
  Object.assign(git, { push });
  await at.pass(5);
  // After the network is back there is a single further push, for g. The lost one is made up for,
  // and f gets no run beside it.
  assert.deepEqual(at.host.pushes, [held, `${held} +g1 on ${held}`], 'that of the task which repairs it');
});

test('a merge without an answer is read back and never sent again on a guess', async () => {
  // With no `put`, the host merges as usual again.
  const answers = ({ host }: Home) => {
    host.put = undefined;
  };
  // The kind of error that leaves open whether the request arrived.
  const lost = () => {
    throw new ForgeError('transient', 'no answer');
  };
  // `put` is in force for two looks, the second of which asks for the merge. Then `later` runs,
  // and three more looks have to come to the right end.
  const cases: readonly {
    readonly name: string;
    readonly put: NonNullable<Home['host']['put']>;
    readonly noVersion?: true;
    /** What the next looks find. */
    readonly later?: (at: Home) => void;
    readonly merges: number;
    readonly hold?: string;
  }[] = [
    {
      name: 'merged, and only the answer was lost',
      // The merge is done before the error, so the pull request reads as merged and needs no
      // second request.
      put: (merge) => {
        merge();
        return lost();
      },
      merges: 1,
    },
    {
      name: 'not merged, and the request names its version',
      put: lost,
      later: answers,
      merges: 1,
    },
    {
      name: 'not merged, and it names none',
      put: lost,
      noVersion: true,
      later: answers,
      merges: 0,
      hold: 'merge-way',
    },
    {
      name: 'taken, and never finished',
      // The host has accepted the merge, so it may still happen at any moment. Asking again could
      // collide with it, and the batch is held instead.
      put: () => {
        throw new ForgeMergeUnconfirmed('taken');
      },
      later: answers,
      merges: 0,
      hold: 'merge-way',
    },
    {
      name: 'refused',
      put: () => {
        throw new ForgeError('refused', 'A rule says no');
      },
      later: answers,
      merges: 0,
      hold: 'rules',
    },
    {
      name: 'the default branch moved meanwhile',
      // Here it is certain that nothing was merged, so the batch goes on by itself.
      put: () => {
        throw new ForgeBaseMoved('moved');
      },
      later: answers,
      merges: 1,
    },
  ];
  for (const { name, put, noVersion, later, merges, hold } of cases) {
    const at = home();
    // Set before the first look, since whether a request names its version decides if it may be
    // repeated after a lost answer.
    if (noVersion) at.namesNoVersion.mergeNamesNoVersion = true;
    at.host.put = put;
    await at.approve('a');
    await at.pass(2);
    later?.(at);
    await at.pass(3);
    assert.deepEqual([at.host.merges.length, at.open()?.hold?.reason], [merges, hold], name);
  }
});

test('a merge that its host refused is asked for again in a while, as somebody may approve it there', async () => {
  const at = home();
  // Counts the requests, as a refused one leaves no trace among the merges.
  let asked = 0;
  at.host.put = () => {
    asked += 1;
    throw new ForgeError('refused', 'It needs an approval');
  };
  await at.approve('a');
  await at.pass(20);
  // Twenty looks cover twenty minutes of the fake clock and hold two requests, while the crewmate
  // is told once.
  assert.deepEqual([asked, at.told], [2, ['held: rules']]);
  // Somebody has approved it on the host. Nothing tells the service so; its next request finds it
  // out.
  at.host.put = undefined;
  await at.pass(10);
  assert.deepEqual([at.host.merges, at.open()], [['rebase main-1 a1'], undefined]);
});

test('while its host may still merge a batch, other changes go in with a new pull request', async () => {
  // Leaves a batch whose merge the host has taken on under a task of its own, without a result.
  // The old pull request may merge at any time, so its branch must not get another version.
  const running = async (...tasks: readonly string[]) => {
    const at = home();
    at.host.put = () => {
      throw new ForgeMergeUnconfirmed('taken', '31/task');
    };
    for (const task of tasks) await at.approve(task);
    await at.pass(2);
    assert.equal(at.open()?.unconfirmed?.mergeTask, '31/task');
    return at;
  };
  const left = await running('a', 'b');
  left.approved.delete('a');
  await left.pass();
  // The old pull request is closed and b goes on in a new one, 32.
  assert.deepEqual(
    [left.host.pulls.get(31)?.state, left.open()?.number, left.open()?.head],
    ['closed', 32, 'main-1 b1'],
  );
  assert.equal(left.host.pushes.length, 2);

  const worded = await running('a', 'b');
  // Only the title changes. The head is a1 as before, and the mark in the text shows that the
  // batch was combined again.
  await worded.batches.revise(PROJECT, { ...worded.change('a'), title: 'better!' });
  await worded.pass();
  assert.deepEqual([worded.open()?.number, worded.open()?.head], [32, 'main-1 a1! b1']);

  const none = await running('a');
  none.approved.delete('a');
  await none.pass();
  // With no member left there is no second pull request, and the branch goes too.
  assert.deepEqual(
    [none.open(), none.host.branches.size, none.record().finished?.[0]?.outcome],
    [undefined, 0, 'closed'],
  );

  const merged = await running('a', 'b');
  merged.approved.delete('a');
  // The host finishes its merge just as the service closes the pull request.
  merged.host.onClose = (pull) => {
    pull.merged = true;
  };
  await merged.pass();
  // Both count as merged, a as well, since the version that went in carried it though its approval
  // had ended.
  assert.deepEqual(
    [merged.settled, merged.host.pulls.size],
    [['a', 'b'], 1],
    'it merged as it was to be closed',
  );
});

test('a host that takes the merge into its own queue is waited for', async () => {
  const at = home();
  // Does not run the merge: the pull request only stands in the host's queue.
  at.host.put = () => {
    at.host.queue.add(31);
    return { queued: true };
  };
  await at.approve('a');
  await at.pass(4);
  assert.equal(at.open()?.queued, 'main-1 a1');
  assert.equal(at.said.filter((line) => line.includes('merge queue')).length, 1);
  // Out of the queue and not merged can only mean that the host has dropped it.
  at.host.queue.clear();
  await at.pass();
  assert.equal(at.open()?.hold?.reason, 'rules', 'it was thrown out');
});

test('what is left out hears why, and is judged anew when what it clashed with leaves', async () => {
  const at = home();
  at.runs();
  await at.approve('a');
  await at.approve('b');
  // b clashes with a, which the open batch carries. So b is told to build on the batch, and not
  // merely that it was left out.
  at.out.set('b1', { kind: 'ahead', reason: 'it clashes', ahead: 'a', clash: true });
  await at.pass();
  assert.deepEqual(
    at.told.map((line) => line.split(' ').slice(0, 3).join(' ')),
    ['b: To be', 'b rebuilds on'],
  );
  assert.equal(at.batches.standing(PROJECT, 'b', 'b1')?.state, 'left-out');
  at.approved.delete('a');
  // Emptied so that the comparison below sees this look alone.
  at.settled.length = 0;
  await at.pass();
  assert.deepEqual(at.settled, ['b']);
  // The reason went with a, so b has no standing any more and may be queued again.
  assert.equal(at.batches.standing(PROJECT, 'b', 'b1'), undefined);

  const none = home();
  await none.approve('a');
  none.out.set('a1', { kind: 'conflict', reason: 'it conflicts' });
  await none.pass(2);
  // When everything is left out, no pull request is opened for an empty batch.
  assert.deepEqual(
    [none.host.pulls.size, none.told],
    [0, ['a: Left out of its batch because it conflicts.']],
  );
});

test('a project can leave a host that is gone, but not one that only does not answer', async (t) => {
  t.mock.method(console, 'warn', () => {});
  const at = home();
  at.runs();
  await at.approve('a');
  await at.pass();
  // A transient failure: whether the batch's pull request is open can't be learned now.
  Object.assign(at.options.forgeFor(PROJECT) ?? {}, {
    changeFor: () => Promise.reject(new ForgeError('transient', 'GitHub could not be reached.')),
  });
  // Leaving needs the host's answer, and without one the batch stays on record.
  await assert.rejects(at.batches.leave(PROJECT, false), /could not be reached/);
  assert.equal(at.open()?.members.length, 1);
  // Declared gone, the host is not waited for; the record is emptied and the task told why.
  await at.batches.leave(PROJECT, true);
  assert.deepEqual([at.open(), at.told], [undefined, ["a: the project's address changed"]]);
});

test('a project whose looks fail again and again is told of once', async (t) => {
  t.mock.method(console, 'warn', () => {});
  const at = home();
  await at.approve('a');
  const { git } = at.options;
  const { combine } = git;
  const passes = async (times: number) => {
    for (let time = 0; time < times; time += 1) {
      // `pass` is not awaited. The fakes do no real input or output, so the whole look has run by
      // the next immediate.
      at.batches.pass();
      await setImmediate();
    }
  };
  Object.assign(git, { combine: () => Promise.reject(new Error('Git is too old.')) });
  await passes(2);
  // Two failures may be a passing trouble and are not told.
  assert.deepEqual(at.said, []);
  await passes(4);
  // After six there is one line, not one for each further failure.
  assert.deepEqual(at.said, ["Site: its approved changes can't go in. Git is too old."]);
  Object.assign(git, { combine });
  await passes(1);
  assert.equal(at.open()?.number, 31);
});

test('what the host refuses holds the batch until it takes it, and nobody is left unheard', async () => {
  const refused = new ForgeError('refused', 'No more pull requests');
  // The last value is the detail of the hold. Undefined means that the failure is not held against
  // the batch, and the look rejects with it.
  const cases: readonly [keyof BatchGit | keyof Forge, Error, string | undefined][] = [
    ['push', new PushRefused('Protected branch'), 'GitHub does not take it: Protected branch'],
    ['openChange', refused, 'GitHub does not take it: No more pull requests'],
    ['openChange', new ForgeError('transient', 'away'), undefined],
  ];
  for (const [step, error, detail] of cases) {
    const at = home();
    at.runs();
    await at.approve('a');
    await at.approve('b');
    // b is left out of the same batch, and has to hear of it though the batch itself gets no
    // further.
    at.out.set('b1', { kind: 'conflict', reason: 'it conflicts' });
    // The push belongs to git and the other step to the host; both are patched the same way.
    const asked: object = step === 'push' ? at.options.git : (at.options.forgeFor(PROJECT) ?? {});
    // A shallow copy keeps the original methods, to be put back below.
    const answers = { ...asked };
    Object.assign(asked, { [step]: () => Promise.reject(error) });
    // A look may reject, but with no other error than the one that was planted.
    for (let look = 0; look < 3; look += 1) await at.pass().catch((thrown) => assert.equal(thrown, error));
    assert.equal(at.open()?.hold?.detail, detail);
    const left = 'b: Left out of its batch because it conflicts.';
    assert.deepEqual(at.told, detail ? ['held: rules', left] : [left]);
    Object.assign(asked, answers);
    await at.pass();
    // The same batch goes on from where it stopped, and gets the first number.
    assert.deepEqual([at.open()?.hold, at.open()?.number], [undefined, 31]);
  }
});

test('changes in line are tried on the open batch once, and keep their places', async () => {
  const at = home();
  at.runs();
  await at.approve('a');
  await at.pass();
  // The tried pairs are kept for the whole process, across tests. A name such as b1 could have
  // been tried on "main-1 a1" before and would then be passed over here.
  await at.approve('b', { head: 'clashes-here' });
  await at.approve('c', { head: 'c-fits-here' });
  at.clashing.add('clashes-here');
  await at.pass(2);
  // Two looks, one request: the pair of versions is remembered after the first try.
  assert.deepEqual(
    at.told.filter((line) => line.includes('rebuilds')),
    ['b rebuilds on main-1 a1'],
  );
  assert.equal(at.batches.status(PROJECT, 'b', 'clashes-here')?.kind, 'waiting');
  // The text says what it is built on, which is how the fake git recognises it.
  await at.approve('b', { head: 'b2 on main-1 a1' });
  await at.pass();
  // Found at the front of the line: b kept its place before c though its version is newer.
  assert.deepEqual(at.record().line[0]?.onBatch?.members, [{ taskId: 'a', head: 'a1' }]);
});

test('a pull request that somebody closed gives its changes back, and one that was never opened is opened', async () => {
  const at = home();
  at.runs();
  await at.approve('a');
  await at.pass();
  const pull = at.host.pulls.get(31);
  // Closed by hand and not merged, so its change goes back in line, and the same look forms the
  // next batch.
  if (pull) pull.state = 'closed';
  await at.pass();
  assert.deepEqual([at.open()?.number, at.open()?.members.length], [32, 1]);

  const cut = home();
  cut.runs();
  await cut.approve('a');
  const forge = cut.options.forgeFor(PROJECT);
  const { openChange } = forge ?? {};
  Object.assign(forge ?? {}, {
    // The pull request is opened, but the app dies before its number is saved.
    openChange: async (change: Parameters<Forge['openChange']>[0]) => {
      await openChange?.(change);
      throw new Error('The app was killed');
    },
  });
  await assert.rejects(cut.pass());
  await cut.pass();
  // The second look finds the pull request by its branch: no other one is opened, and the version
  // is not pushed again.
  assert.deepEqual([cut.host.pulls.size, cut.open()?.number, cut.host.pushes.length], [1, 31, 1]);
  cut.approved.delete('a');
  await cut.pass();
  await cut.approve('b');
  await assert.rejects(cut.pass());
  // The approval ends while the record still lacks the number. The pull request has to be looked
  // up even so, or it would stay open.
  cut.approved.delete('b');
  await cut.pass();
  assert.deepEqual([cut.open(), cut.host.pulls.get(32)?.state], [undefined, 'closed'], 'nobody wants it now');
});

test('a held version that a change has left goes in no more, whatever its checks say', async () => {
  const at = await heldBatch('a', 'b', 'c');
  const head = at.open()?.head ?? '';
  const changes = [{ taskId: 'a', reason: 'x' }];
  // The batch waits for a, so it keeps its held version, which still contains a1.
  await at.batches.answer(
    PROJECT,
    { action: 'send-back', head, changes },
    { awaits: 'a', fix: { taskId: 'a' } },
  );
  // A second change leaves, and this one is not awaited.
  at.approved.delete('b');
  at.passes();
  // The held version contains changes that are no longer wanted, so even passed checks must not
  // let it in.
  assert.match((await at.batches.declarePassed(PROJECT, head)) ?? '', /left the batch since/);
  await at.pass(3);
  assert.deepEqual([at.host.merges, at.open()?.hold?.reason], [[], 'checks']);
  await at.approve('a', { head: 'a2' });
  await at.pass(2);
  // Once a2 is there, a new version is combined from what is left: c1 and then a2.
  assert.deepEqual(at.host.merges, ['rebase main-1 c1 a2']);
});

test('only what the merged version carried is told as merged', async () => {
  // The second value is what the branch holds at the merge. The third lists who is told as merged,
  // the fourth who is in the next batch.
  const cases: readonly [
    name: string,
    merged: string,
    settled: readonly string[],
    line: readonly string[],
  ][] = [
    ['the last one', 'main-1 a1 b1', ['a', 'b'], []],
    ['the one before, as the last push arrived', 'main-1 a1', ['a'], ['b']],
    ["a colleague's commit on top", 'fixed on main-1 a1 b1', ['a', 'b'], []],
    ["a colleague's work in its place", 'other', [], ['a', 'b']],
  ];
  for (const [name, merged, settled, line] of cases) {
    const at = await heldBatch('a');
    at.runs();
    await at.approve('b', { number: 7 });
    at.host.pulls.set(7, { branch: 'crew/b', title: '', body: '', state: 'open', merged: false });
    // Pushes "main-1 a1 b1" over "main-1 a1", so both versions are known to the record as the
    // batch's own.
    await tryAgain(at);
    assert.equal(at.open()?.head, 'main-1 a1 b1');
    const pull = at.host.pulls.get(31);
    if (pull) pull.merged = true;
    // The fake host reports the branch's version as the head of the merged pull request.
    at.host.branches.set('ambrovex-batch/1', merged);
    await at.pass();
    // What did not go in is put in line and forms the next batch within the same look.
    const next = at.open()?.members.map(({ taskId }) => taskId) ?? [];
    assert.deepEqual([at.settled, next], [settled, line], name);
    // The pull request of b may be closed only if b really went in; else its work would look
    // merged and be lost.
    assert.equal(at.host.pulls.get(7)?.state, line.includes('b') ? 'open' : 'closed', name);
  }
});

test('a change that is built on another one finds it merged, also once its task has closed', async () => {
  const at = home();
  at.runs();
  await at.approve('a');
  await at.pass();
  // b is built on a, at a1. It may go in only after that version of a has.
  await at.approve('b', { after: 'a', base: 'crew/a', baseHead: 'a1' });
  await at.approve('c', { head: 'c1 on main-1 a1' });
  const { git, tasks } = at.options;
  const { merged } = tasks;
  const { combine } = git;
  let known: readonly boolean[] = [];
  Object.assign(tasks, {
    merged: (receipts: Parameters<typeof merged>[0]) => {
      // The task is closed before its receipts come back, so it can't be asked about the merge
      // later.
      for (const { taskId } of receipts) at.closed.add(taskId);
      return merged(receipts);
    },
  });
  Object.assign(git, {
    combine: (...args: Parameters<typeof combine>) => {
      const [, { hasMerged }] = args;
      // Asked without a version, with the merged one and with another. The tasks here answer no to
      // everything, so the two yeses come from the batches' own record.
      known = [hasMerged('a'), hasMerged('a', 'a1'), hasMerged('a', 'a2')];
      return combine(...args);
    },
  });
  at.passes();
  await at.pass();
  assert.deepEqual([at.host.merges.length, known], [1, [true, true, false]]);
});

// The foreign commits rule out a push to this branch, so the batch has to go on under another one.
test("somebody else's commits on the batch's branch stay theirs, and block nobody", async () => {
  for (const goesOn of ['try again', 'an approval ends'] as const) {
    const at = home();
    at.runs();
    await at.approve('a');
    await at.approve('b');
    await at.pass();
    at.host.branches.set('ambrovex-batch/1', 'foreign');
    await at.pass(2);
    assert.equal(at.open()?.hold?.reason, 'rules', goesOn);
    // The two ways on differ in what is merged: all members after an answer, or just b after a's
    // approval ended.
    if (goesOn === 'try again') await tryAgain(at);
    else at.approved.delete('a');
    at.passes();
    await at.pass(3);
    // The branch is neither overwritten nor deleted. Only the old pull request is closed.
    assert.deepEqual(
      [at.host.branches.get('ambrovex-batch/1'), at.host.pulls.get(31)?.state, at.host.merges],
      ['foreign', 'closed', [goesOn === 'try again' ? 'rebase main-1 a1 b1' : 'rebase main-1 b1']],
      goesOn,
    );
  }
});

test('a task that could not close with its batch is asked again', async () => {
  const at = home();
  const { tasks } = at.options;
  const { merged } = tasks;
  // None of the tasks reports that it has closed, though the host has merged.
  Object.assign(tasks, { merged: async () => [] });
  await at.approve('a');
  await at.pass(2);
  assert.deepEqual([at.host.merges.length, at.settled], [1, []]);
  Object.assign(tasks, { merged });
  await at.pass(2);
  // Asked again until it answers; the second look adds nothing more.
  assert.deepEqual(at.settled, ['a'], 'and once it knows, no more');
});

test('killed at any write or request, an app merges each approved change once, and no other', async () => {
  // Infinity switches the kills off, as counting down from it changes nothing.
  const kills = { left: Number.POSITIVE_INFINITY };
  // With 1 left, the first call passes and the second throws. The count then stays below zero, so
  // every later call of that life throws too.
  const dies = () => {
    kills.left -= 1;
    if (kills.left < 0) throw new Killed();
  };
  let steps = 0;
  // Each step is tried from a fresh home, once with the call lost and once with only its answer
  // lost. The bound keeps a life that never ends from running on.
  for (let at = 1; at < 200; at += 1) {
    for (const when of ['before', 'after'] as const) {
      const { approved, host, options, record, open, approve, closed, change } = home();
      await approve('a');
      await approve('b');
      await approve('c');
      // Made once, so that the service gets the same dying host at each `forgeFor`.
      const forge = dyingAt(options.forgeFor(PROJECT) ?? assert.fail(), dies, when);
      const dying = {
        ...options,
        git: dyingAt(options.git, dies, when),
        records: dyingAt(options.records, dies, when),
        forgeFor: () => forge,
      };
      kills.left = at;
      steps = at;
      // Counts on through both lives, so the two events below happen once, before or after the
      // kill.
      let now = 0;
      const life = async () => {
        for (let pass = 0; pass < 12; pass += 1) {
          now += 1;
          // One yes ends while the batch is on its way, and a newer version of another is approved.
          if (now === 2) approved.delete('b');
          if (now === 3 && approved.has('c') && !closed.has('c')) await approve('c', { head: 'c2' });
          // A new service for each look, so that it can rely on the record alone and not on fields
          // of its own.
          await new Batches(dying).passOver(PROJECT);
          // A receipt closes its task, so that c is not approved again after it has merged.
          for (const { taskId } of record().receipts) closed.add(taskId);
        }
      };
      // Ends by the kill or runs to its end. Any other error is a fault that the kill brought to
      // light.
      await life().catch((error: unknown) => assert.ok(error instanceof Killed, String(error)));
      // The count was not used up: this life has fewer calls than the step, so later steps would
      // bring nothing new.
      const isOver = kills.left >= 0;
      kills.left = Number.POSITIVE_INFINITY;
      await life();
      // "rebase main-1 a1 c2" leaves a1 and c2, as the way and the default branch are cut off.
      const merged = host.merges.flatMap((merge) => merge.split(' ').slice(2));
      const name = `killed ${when} step ${at}: ${host.merges.join(' | ')}`;
      assert.equal(new Set(merged).size, merged.length, `${name}: nothing merges twice`);
      // Only a is sure to merge: the approval of b ends on the way, and c may go in at either
      // version.
      assert.ok(merged.includes('a1'), name);
      assert.equal(open(), undefined, name);
      // A merged pull request keeps the state 'open' in this host, so both fields have to be
      // asked.
      assert.deepEqual(
        [...host.pulls.values()].filter((pull) => pull.state === 'open' && !pull.merged),
        [],
        `${name}: no pull request is left behind`,
      );
      assert.ok(change('x').at > 0);
      // Waits for the second of the two ways, so that the last step is tried in both.
      if (isOver && when === 'after') return;
    }
  }
  assert.fail(`Its life has more than ${steps} steps`);
});

class Killed extends Error {}

/** The same object, whose calls can be the last thing that its program does: before they have an effect, or after it. */
function dyingAt<Service extends object>(
  service: Service,
  dies: () => void,
  when: 'before' | 'after',
): Service {
  // Wraps the calls from outside only. What a method calls on its own object is not counted.
  return new Proxy(service, {
    get(target, name) {
      const member: unknown = Reflect.get(target, name);
      // Plain values, `read` and `label` pass uncounted: they change nothing, so dying there would
      // add no new state to recover from.
      if (typeof member !== 'function' || name === 'read' || name === 'label') return member;
      return (...args: readonly unknown[]) => {
        // Thrown before the method runs, as if the request had never left.
        if (when === 'before') dies();
        const answer: unknown = Reflect.apply(member, target, args);
        if (when === 'before') return answer;
        // A synchronous method such as `save` has had its effect by now, and only its return is
        // lost.
        if (!(answer instanceof Promise)) {
          dies();
          return answer;
        }
        // Counts after the promise has fulfilled, so the effect is complete. A call that rejects
        // by itself is not counted.
        return answer.then((value) => {
          dies();
          return value;
        });
      };
    },
  });
}
