/*
 * Checks what becomes of work handed to the crew: refused, queued, started with the right brief,
 * moved up a level, given out as a review, or planned for later. One crew serves the tests in
 * turn, so their order matters. The first files the task that gets the key SCR-1 and checks that
 * nothing was opened, and the second checks that nothing has been routed yet. A test that started
 * work before them would break both checks.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { commit, repositoriesFolder } from '../../../../test/standins/gitRepos.ts';
import { StartingCrew } from '../../../../test/standins/startingCrew.ts';
import type { WorkShape } from '../../../shared/records/workShape.ts';
import type { CommissionInput } from '../../tools/crewToolDelegate.ts';

const home = new StartingCrew(join(repositoriesFolder(), 'home'));
const { intake, starts } = home.members;
const { service } = home.tasks;
// Makes the quota scope known that a queued case below waits for; an unknown one is refused, as
// bucket:none is.
home.quotaScopes.set('xai', false);

const work = { title: 'Mend it', intent: { goal: 'Mend the login', userWords: 'it is broken' } };
const shaped = (shape: WorkShape): CommissionInput => ({ ...work, shape });

test('a refused filing says why and leaves nothing behind', async () => {
  // This task exists but has never run and has no branch, which several refusals below rest on. As
  // the first task filed it gets the key SCR-1, which the messages use in place of its id.
  home.tasks.file('never-ran', { startPolicy: 'on-request' });
  const before = service.list().length;
  // Each input is paired with words of the refusal it must meet, so a case that is refused for
  // some other reason fails too.
  const refusals: readonly (readonly [CommissionInput, RegExp])[] = [
    [{ ...work, repoId: 'r9' }, /Unknown repo_id "r9"/],
    [
      { ...work, intent: { ...work.intent, kind: 'personal-ui' } },
      /^Error: Personal panels are not available/,
    ],
    [
      shaped({ result_schema: { type: 'array' } }),
      /^Error: result_schema must have an object at its root: give it "type": "object"\.$/,
    ],
    [
      shaped({ result_schema: { type: 'object', properties: { a: { type: 'txt' } } } }),
      /no report could ever fit/,
    ],
    [
      { ...shaped({ start_at_approval: 'never-ran' }), blockedBy: [] },
      /start_at_approval names SCR-1, which is not one of this task's blocked_by/,
    ],
    [shaped({ escalate_from: 'never-ran' }), /has never run/],
    [shaped({ program: { script: 'x' } }), /^Error: A program runs its parts in a project/],
    [shaped({ runs_on_ask: 'mini-id' }), /No computer that runs work has that deviceId/],
    [shaped({ in_folder: true }), /name its repo_id/],
    [shaped({ unsafe_data_reader: true, deliverable: 'change' }), /has no files and no shell/],
    [shaped({ unsafe_data_reader: true, result_schema: { type: 'object' } }), /in words alone/],
    [shaped({ branch_from: 'nobody' }), /Unknown task "nobody" in branch_from/],
    [shaped({ branch_from: 'never-ran' }), /SCR-1 has no branch yet: name SCR-1 in blocked_by too/],
    [{ ...shaped({ review_of: 'never-ran' }), repoId: 'r1' }, /works in another project.*leave repo_id out/],
    [{ ...work, blockedBy: ['nobody'] }, /Unknown task "nobody" in blocked_by/],
    [
      { ...work, startAfter: { afterTask: 'nobody' } },
      /^Error: Unknown task "nobody" in start_after\. Use a task id from crew_status\.$/,
    ],
    [{ ...work, startAfter: { whenQuotaResets: 'bucket:none' } }, /Unknown quota scope "bucket:none"/],
    [{ ...work, startAfter: {} }, /^Error: start_after needs after_task, when_quota_resets, or at_time\.$/],
  ];
  for (const [input, reason] of refusals) await assert.rejects(intake.commission(input), reason);
  assert.equal(service.list().length, before);
  assert.deepEqual(home.opened, []);
});

test('work that must wait is queued behind what it waits for, and keeps what was asked of it', async () => {
  // Read as milliseconds, 9e12 lies in the year 2255, so that gate can't end during the run.
  // Waiting for another task is looked for in the graph and not in a gate, which is why that case
  // has waits instead.
  const cases = [
    { startAfter: { whenQuotaResets: 'xai' }, gate: { kind: 'quota-reset', ref: 'xai' }, waits: [] },
    { startAfter: { at: 9e12 }, gate: { kind: 'at-time', until: 9e12 }, waits: [] },
    { startAfter: { afterTask: 'never-ran' }, gate: null, waits: ['never-ran'] },
  ];
  for (const { startAfter, gate, waits } of cases) {
    const { taskId, crewmate } = await intake.commission({
      ...shaped({ override_model_id: 'm' }),
      startAfter,
    });
    assert.equal(crewmate, 'queued');
    // The reason is wording and is left out, so that the gate's kind and its ref or time are what
    // is compared.
    const { reason: _, ...held } = service.get(taskId)?.gate ?? {};
    assert.deepEqual(gate === null ? null : held, gate);
    assert.deepEqual(
      service.graph.waitingOn(taskId).map(({ id }) => id),
      waits,
    );
    assert.equal(service.get(taskId)?.shape?.override_model_id, 'm');
  }
  // No model is chosen while work waits, so the list is still empty after three filings that each
  // asked for one.
  assert.deepEqual(home.routed, []);
});

test('work takes the delivery of its project, unless the task asks for another', async () => {
  const briefOf = async (input: CommissionInput) => {
    const { taskId, crewmate, started } = await intake.commission(input);
    assert.equal(crewmate, 'starting');
    // commission returns while the start is still under way, so the brief is read only once that
    // has settled.
    await started;
    return home.brief(taskId);
  };
  assert.match(await briefOf({ ...work, repoId: 'r1' }), /^Delivery: direct-pr /m);
  const asked = { delivery_ask: 'local-only', result_schema: { type: 'object' } } as const;
  const brief = await briefOf({ ...shaped(asked), repoId: 'r1' });
  assert.match(brief, /^Delivery: local-only /m);
  assert.match(
    brief,
    /^Result shape: your report carries a typed result, the result field of the report tool\n\{"type":"object"\}$/m,
  );
  // What one task asks for must not change the setting of its project.
  assert.equal(home.tasks.repos.get('r1')?.delivery, 'direct-pr');
});

test('a retry goes up a level with the words and the yes of the attempt before it', async () => {
  const first = await intake.commission(work);
  await first.started;
  const yes = { words: 'Yes, drop the table', covers: 'the old table', card: 'card-drop' };
  // The yes is recorded on the first task alone, so finding it in the second one's brief shows
  // that it was carried over.
  service.delivery.recordAllowance(first.taskId, yes);
  const wordless = { ...shaped({ escalate_from: first.taskId, premium_ask: true }), title: 'Again' };
  // With userWords empty, the words of the earlier attempt stand in, while the goal is the new
  // one.
  const { taskId, started } = await intake.commission({
    ...wordless,
    intent: { goal: 'Mend it', userWords: '' },
  });
  await started;
  const earlier = service.get(first.taskId);
  assert.deepEqual(service.get(taskId)?.shape?.escalation, {
    from: earlier?.key,
    attempt: 1,
    floor: 'premium',
  });
  const brief = home.brief(taskId);
  assert.match(brief, /^The user's words, verbatim.*\nit is broken\n\nGoal: Mend it\n/);
  assert.match(brief, /attempt 1 at the premium tier/);
  const allowed = `- Yes, drop the table: covers the old table (card card-drop, given on ${earlier?.key} "${earlier?.title}")`;
  assert.ok(brief.includes(allowed), brief);
  assert.equal(
    home.tasks.lastLine(first.taskId),
    `Moved to a stronger model: Premium; continues as ${service.get(taskId)?.key}`,
  );
});

test('a review is given what its builder has committed, and says so', async () => {
  const builder = await intake.commission({ ...work, repoId: 'r1' });
  await builder.started;
  // The commit goes into the builder's own copy, so the builder's start has to settle first.
  const head = commit(home.tasks.task(builder.taskId).worktreeDir, { 'a.txt': 'a\n' });
  const review = await intake.commission({ ...shaped({ review_of: builder.taskId }), repoId: 'r1' });
  assert.deepEqual(review.review, { head, uncommitted: false });
  await review.started;
  const brief = home.brief(review.taskId);
  assert(brief.includes(`at head ${head}`) && brief.includes('- "a.txt"'));
  assert.match(brief, /deliverable is an answer/);
});

test('planned work waits for a word, and knows what it is built on once that is answered', async () => {
  const research = { ...work, title: 'Which store' };
  const basis = await intake.plan({ ...research, startPolicy: 'on-request' });
  const shape = { basis: basis.key };
  // No startPolicy is given here, and planned work then becomes on-request, as the next assertion
  // shows.
  const build = await intake.plan({ ...work, shape, blockedBy: [basis.id], priority: 1 });
  assert.deepEqual([build.status, build.startPolicy, build.priority], ['open', 'on-request', 1]);
  // The basis has no answer yet, so the prompt made at planning doesn't speak of it; the brief
  // made at the start does.
  assert.doesNotMatch(build.prompt, /grounded in/);
  assert.match(
    await starts.startQueuedNow(build.key),
    /^Cannot start SCR-\d+ "Mend it" now: it waits on SCR-\d+ "Which store"\.$/,
  );
  service.turns.recordReport(basis.id, 'Use SQLite.');
  const picture = `${basis.id}-${'a'.repeat(32)}.png`;
  home.cards.upsert({
    id: 'card-store',
    taskId: basis.id,
    title: 'Which store',
    body: `<p>SQLite</p><img src="app-frame://images/${picture}" alt="A chart">`,
    author: 'crewmate',
    meta: 'crewmate 1',
    actions: [],
    priority: 1,
    status: 'ready',
    createdAt: 1,
  });
  home.cards.appendMessage({ cardId: 'card-store', who: 'captain', text: 'Fine, that one.', at: 2 });
  service.close(basis.id, { status: 'done', reason: 'answered', actor: 'captain' });
  await starts.dispatchQueuedTask(build.id);
  assert.match(home.brief(build.id), /grounded in SCR-\d+ "Which store"[\s\S]*Use SQLite\./);
  // Cuts the brief at this heading, so that what is checked comes after it. Where the heading is
  // absent, the empty string makes the next assertion fail instead of raising a TypeError.
  const shown = home.brief(build.id).split('Its card, as the user was shown it:')[1] ?? '';
  // The app-frame address in the card's HTML has become a path under card-pictures, and the
  // captain's message is given with its sender.
  assert(shown.includes(`/card-pictures/${picture}\n`) && shown.includes('\n- captain: Fine, that one.'));
});
