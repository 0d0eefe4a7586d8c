/*
 * Runs the crew's answers against task records, a card store and an inbox that share one test
 * database and one clock. The tests move tasks through the task service, then read the status
 * lines, the counts and the broadcasts that come of it. Counts are told with a delay, so the test
 * of them lets the event loop turn before it looks at what was told.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestAccounts } from '../../../test/standins/testAccounts.ts';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import { CardStore } from '../storage/cards/cardStore.ts';
import { InboxStore } from '../storage/inbox/inboxStore.ts';
import { CrewFacts, SERVABLE_BOUND_MS } from './facts.ts';

function crew() {
  const tasks = new TestTasks();
  const now = () => tasks.now;
  const inbox = new InboxStore(tasks.db, now);
  const told: ZwEvent[] = [];
  const facts = new CrewFacts({
    tasks: tasks.service,
    repos: { get: (id) => tasks.repos.get(id) },
    cards: new CardStore(tasks.db),
    inbox,
    accounts: new TestAccounts(now),
    // A task without an activity passes as working here too, since just the word 'idle' is ruled
    // out.
    isWorking: ({ activity }) => activity !== 'idle',
    broadcast: (event) => void told.push(event),
  });
  return { tasks, inbox, facts, told };
}

test('the crew is what runs and what starts by itself, and anything else by its name', () => {
  const { tasks, facts } = crew();
  // With nothing filed, both answers are empty rather than undefined.
  assert.deepEqual([facts.crewStatus(), facts.crewCounts()], [[], { working: 0, idle: 0, queued: 0 }]);
  tasks.addRepo('r1', 'PRJ', { autonomy: false });
  tasks.file('runs', { repoId: 'r1' });
  tasks.service.starts.claimForDispatch('runs');
  tasks.file('next', { blockedBy: ['runs'] });
  tasks.file('later', { startPolicy: 'on-request' });
  tasks.file('asked', { kind: 'question', gate: { kind: 'captain', ref: 'card-1' } });
  // The optional fields are picked by name, so one that the status leaves out turns up as an
  // undefined value, which the strict comparison below expects.
  const told = facts.crewStatus().map(({ taskId, status, gate, repoName, autonomy }) => {
    return { taskId, status, gate, repoName, autonomy };
  });
  assert.deepEqual(told, [
    { taskId: 'runs', status: 'starting', gate: undefined, repoName: 'Project r1', autonomy: false },
    {
      taskId: 'next',
      status: 'queued',
      gate: 'starts when PRJ-1 finishes',
      repoName: undefined,
      autonomy: true,
    },
  ]);
  // It waits for a request to start, so the list above passes over it, while its name still finds
  // it.
  assert.equal(facts.crewStatus('later')[0]?.status, 'backlog');
  // A question has no gate words of its own, though its record carries a captain gate.
  assert.equal(facts.crewStatus('asked')[0]?.gate, undefined);
  tasks.service.delivery.recordCourse('later', { captainWait: { at: 1 } });
  tasks.service.placement.settleGate('later');
  assert.equal(facts.crewStatus('later')[0]?.gate, 'waits for the captain');
  tasks.service.delivery.recordCheckFacts('later', { headSha: 'a' });
  tasks.service.delivery.recordPermissionRecords('later', {
    override: { words: 'Merge it as is', holds: ['checks'], until: 'version', head: 'a' },
  });
  const override = { passes: 'the checks for this version', words: 'Merge it as is' };
  assert.deepEqual(facts.crewStatus('later')[0]?.override, override);
  // The override was given for head 'a' until the version changes, so a new head ends it.
  tasks.service.delivery.recordCheckFacts('later', { headSha: 'b' });
  assert.equal(facts.crewStatus('later')[0]?.override, undefined);
  // 'next' and 'later' make two: the backlog counts as queued, the open question doesn't.
  assert.deepEqual(facts.crewCounts(), { working: 1, idle: 0, queued: 2 });
  // The start that came back makes 'runs' open again, so it moves from working to queued.
  tasks.service.starts.returnStart('runs', { kind: 'failed', reason: 'no room' });
  assert.deepEqual(facts.crewCounts(), { working: 0, idle: 0, queued: 3 });
});

test('changed counts are told once, however many changes there were', async () => {
  const { tasks, facts, told } = crew();
  const stop = facts.watch();
  tasks.file('a');
  tasks.file('b');
  await new Promise(setImmediate);
  // A note changes the task but none of the counts, so nothing more is told.
  tasks.service.note('a', 'A line');
  await new Promise(setImmediate);
  assert.deepEqual(told, [{ type: 'crew_counts', working: 0, idle: 0, queued: 2 }]);
  tasks.file('c');
  // Stopping before the event loop turns also drops the count that the filing of 'c' had asked
  // for.
  stop();
  await new Promise(setImmediate);
  assert.equal(told.length, 1);
});

test('words that nobody served for long are not on their way', () => {
  const { tasks, inbox, facts } = crew();
  tasks.file('a');
  const { now } = tasks;
  assert.equal(facts.servesTurn('a', now), false);
  inbox.enqueue('a', 'Mind the tests.', 'a');
  assert.equal(facts.servesTurn('a', now + 1), true);
  // The bound itself is already too old, as the age has to be below it.
  assert.equal(facts.servesTurn('a', now + SERVABLE_BOUND_MS), false);
});
