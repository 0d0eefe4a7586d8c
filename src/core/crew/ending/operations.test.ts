/*
 * Presses task operations on HostOperations and checks what comes of them: the answer, the notes
 * to the captain, the timeline and the calls passed on. PressedHome builds HeldStarts and
 * HostOperations over the same task service and inbox, so a pressed Start goes from runTaskOp()
 * into the steerwright's lane, through turn(), and on to the task's start. Between presses the
 * tests change shared state: the card stack, cannotAnswer and which lanes are paused. Work that
 * belongs to other owners is mostly just written down in calls, in order.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { setImmediate as settled } from 'node:timers/promises';
import { repositoriesFolder } from '../../../../test/standins/gitRepos.ts';
import { QUIET_CREW } from '../../../../test/standins/quietOwners.ts';
import { StartingCrew } from '../../../../test/standins/startingCrew.ts';
import type { Card } from '../../../shared/cards/card.ts';
import { composeView } from '../../board/composeView.ts';
import { renderWake } from '../../wakes/renderWake.ts';
import { HeldStarts } from '../starting/heldStarts.ts';
import { HostOperations } from './operations.ts';

const folder = repositoriesFolder();
const dropped = { status: 'dropped', reason: 'cancelled' } as const;
const intent = { goal: 'Mend it', userWords: '' };
/**
 * Has to match the start of the timeline line exactly: unheard() finds such lines by it and cuts
 * it off, which leaves the reason.
 */
const UNHEARD = 'started without applying your standing directions: ';

/** A crew whose starts the test follows, with a steerwright that it speaks for. */
class PressedHome extends StartingCrew {
  readonly stack: Partial<Card>[] = [];
  readonly calls: string[] = [];
  cannotAnswer: string | undefined;
  /**
   * Fields are set in this order for a reason: #operations() reads held and calls, so both must be
   * there before it runs.
   */
  held = this.#held();
  operations = this.#operations();

  /**
   * The new owners know nothing of the old ones, so a held Start comes through only by what the
   * tasks and the inbox kept. operations is built anew as well, or it would go on using the old
   * held.
   */
  override restart(): void {
    super.restart();
    this.held = this.#held();
    this.operations = this.#operations();
    this.held.resume();
  }

  get lane() {
    return this.inbox.allFor('steerwright');
  }

  /** The steerwright reads its lane, does something, and its turn ends. */
  async turn(act: () => unknown = () => {}, how: 'clean' | 'failed' = 'clean'): Promise<void> {
    // Taken before act() runs, so a row that comes in meanwhile is not counted as read by this
    // turn.
    const rows = this.lane.map(({ id }) => id);
    this.inbox.markDelivered(rows);
    // A sweep in the middle of a turn must not start what the steerwright is still deciding on;
    // the cases that expect no start would show it.
    this.held.sweep();
    await act();
    // The end of the turn and the ack of its rows are saved together. The start itself waits for
    // afterwards(), outside the atomic step. After a failed turn, just the rows that held calls
    // finished are acked.
    const { finished, afterwards } = this.tasks.service.atomic(() => {
      const ended = this.held.turnEnded(rows, how);
      this.inbox.ack(how === 'clean' ? rows : ended.finished);
      return ended;
    });
    // Holds for a failed turn too: a Start isn't put before the steerwright a second time.
    assert.deepEqual(finished, rows);
    afterwards();
    // afterwards() gives nothing to wait for here, so this lets the work it began get on before
    // the test looks.
    await settled();
  }

  /** What the task's timeline says of standing directions. */
  unheard(id: string): readonly string[] {
    return this.tasks.service
      .timeline(id)
      .flatMap(({ text }) => (text.startsWith(UNHEARD) ? text.slice(UNHEARD.length) : []));
  }

  /**
   * Counts from 0, so a press that was recorded twice would show up as two entries.
   */
  get pressed(): readonly string[] {
    return this.tasks.service.taskCardClicksSince(0).map(({ taskId, operation }) => `${taskId} ${operation}`);
  }

  /**
   * snapshot() hands out the live array, so a card that a test pushes or pops counts from the next
   * press on.
   */
  #cards() {
    return {
      snapshot: () => this.stack as Card[],
      offeredAt: () => this.tasks.now,
      showOpenCard: (id: string) => void this.calls.push(`show ${id}`),
    };
  }

  #held(): HeldStarts {
    const { tasks, inbox, members } = this;
    return new HeldStarts({
      tasks: tasks.service,
      inbox,
      cards: this.#cards(),
      starts: members.starts,
      // Read at the time of asking, so a test can make the steerwright unable to answer after a
      // Start is already held.
      steerwright: () => ({ steerwrightCannotAnswer: () => this.cannotAnswer }),
      tellCaptain: (text) => void this.notes.push(text),
      now: () => tasks.now,
    });
  }

  #operations(): HostOperations {
    const { tasks, inbox, members, calls } = this;
    const { service } = tasks;
    const cards = this.#cards();
    return new HostOperations({
      tasks: service,
      cards,
      // The view is composed from the current state at each call. A task counts as stopped when
      // its lane is paused, which is what decides whether continue-task has anything to do.
      viewOf: (task) =>
        composeView(task, {
          tasks: service,
          cards: Map.groupBy(cards.snapshot(), ({ taskId }) => taskId),
          crew: { ...QUIET_CREW, isStopped: ({ id }) => inbox.isPaused(id) },
        }),
      starts: members.starts,
      heldStarts: this.held,
      sessions: {
        conversationBusy: (id) => tasks.task(id).status === 'active',
        // Pauses the lane as steerInternal() below resumes it, so that stop and continue change
        // what viewOf() shows for the next press.
        interruptCrewmate: async (id, mode, { actor }) => {
          inbox.pause(id);
          calls.push(`${actor}: ${mode} ${id}`);
        },
      },
      steer: {
        steerInternal: async (id) => {
          inbox.resume(id);
          calls.push(`steer ${id}`);
          return 'mid-turn';
        },
      },
      ending: {
        end: async (id, close) => service.close(id, close),
      },
      // Answers with what was pressed, so the result of runTaskOp() shows which action was chosen.
      pressCard: async (cardId, actionId) => `${cardId}: ${actionId}`,
      // These just record the call and close nothing, so a task can be dropped again in the same
      // test.
      settling: () => ({
        closeDone: async (id) => void calls.push(`close ${id}`),
        requestDiscard: async (id) => void calls.push(`discard ${id}`),
        dropWhole: async (id) => void calls.push(`drop all of ${id}`),
      }),
      tellCaptain: (text) => void this.notes.push(text),
    });
  }
}

/**
 * The name becomes the crew's own folder, so crews in one test share no state. Task a doesn't
 * start by itself: its policy is on-request.
 */
function home(name: string): PressedHome {
  const crew = new PressedHome(join(folder, name));
  crew.tasks.file('a', { intent, startPolicy: 'on-request' });
  return crew;
}

test('a Start waits for the steerwright, which has its say; nothing is started twice', async () => {
  // Being the steerwright's, offering an action and naming a among its related tasks, this card
  // stands for a question about the task, which holds the Start back.
  const card = { id: 'q', author: 'steerwright', actions: [{ id: 'x', label: 'X' }], relatedTaskIds: ['a'] };
  const cases: readonly (readonly [
    did: string,
    act: (crew: PressedHome) => unknown,
    starts: boolean,
    how?: 'failed',
  ])[] = [
    ['nothing', () => {}, true],
    ['failed', () => {}, true, 'failed'],
    ['started it', ({ members }) => members.starting.startQueuedNow('a'), true],
    [
      'held it',
      ({ tasks }) => tasks.service.placement.setHold('a', { kind: 'at-time', until: 9e12, reason: 'later' }),
      false,
    ],
    ['stopped it', ({ tasks }) => tasks.service.starts.declareCaptainStop('a', 'captain'), false],
    ['dropped it', ({ tasks }) => tasks.service.close('a', { ...dropped, actor: 'steerwright' }), false],
    ['asked about it', ({ stack }) => stack.push(card as Partial<Card>), false],
  ];
  // Traced for "failed": act() does nothing, the turn ends as failed, the task starts all the
  // same, and the timeline gives the reason "your steerwright's turn failed".
  for (const [did, act, starts, how] of cases) {
    const crew = home(did);
    assert.equal(await crew.operations.runTaskOp('a', 'start-task'), undefined);
    const { status, id } = crew.tasks.task('a');
    // The attempt is claimed at the press while the task is still open. That claim makes the
    // second press below answer "It has started." and not file another Start.
    assert.deepEqual([status, crew.tasks.service.starts.startAttemptOf(id)?.phase], ['open', 'preparing']);
    assert.match(crew.lane.map(renderWake).join(), /is to start: the captain pressed Start/);
    assert.equal(await crew.operations.runTaskOp('a', 'start-task'), 'It has started.');
    await crew.turn(() => act(crew), how);
    const { starts: attempts } = crew.tasks.service;
    assert.equal(crew.tasks.task('a').status === 'active', starts, did);
    // Where the steerwright decided against it, the claim has to be given up, or the task would go
    // on looking as if it were starting.
    assert.equal(attempts.startAttemptOf('a') !== undefined, starts, did);
    assert.deepEqual(crew.unheard('a'), how ? ["your steerwright's turn failed"] : [], did);
    // The press is recorded once the start goes through, and once only, even when the steerwright
    // started the task itself.
    assert.deepEqual(crew.pressed, starts ? ['a start-task'] : [], did);
    assert.equal(crew.lane.length, 0, did);
  }
});

test('a Start that no turn reads is carried out all the same, also over a restart', async () => {
  const paused = home('paused');
  // With nobody to read the lane, the Start isn't held at all: the lane stays empty and the
  // timeline says why.
  paused.cannotAnswer = 'your steerwright is paused';
  await paused.operations.runTaskOp('a', 'start-task');
  assert.deepEqual([paused.lane.length, paused.tasks.task('a').status], [0, 'active']);
  assert.deepEqual(paused.unheard('a'), ['your steerwright is paused']);

  const crew = home('restarted');
  await crew.operations.runTaskOp('a', 'start-task');
  crew.restart();
  crew.held.sweep();
  // Nobody has read the row yet, so after the restart it still waits and the task stays open.
  assert.deepEqual([crew.lane.length, crew.tasks.task('a').status], [1, 'open']);
  // The turn's end was kept, and the app ended before the start began.
  crew.inbox.ack(crew.lane.map(({ id }) => id));
  crew.restart();
  crew.held.sweep();
  assert.equal(crew.tasks.task('a').status, 'active');
  // Empty, since the steerwright did have its turn before the app ended.
  assert.deepEqual(crew.unheard('a'), []);

  const late = home('late');
  await late.operations.runTaskOp('a', 'start-task');
  // Here the Start is held first and the steerwright drops out later, so it is the sweep that
  // takes the row back and notes the reason.
  late.cannotAnswer = 'your steerwright is paused';
  late.held.sweep();
  assert.deepEqual([late.lane.length, late.unheard('a').length], [0, 1]);
});

test('each press does its one thing or says why not, and the feed says the same', async () => {
  const crew = home('presses');
  const { tasks, operations, notes, calls, stack } = crew;
  tasks.file('b', { intent, blockedBy: ['a'] });
  // The constants hold keys, while 'a' and 'b' in quotes are ids. runTaskOp() takes either.
  const [a, b] = [tasks.task('a').key, tasks.task('b').key];
  const press = (id: string, ...[operation]: [Parameters<HostOperations['runTaskOp']>[1]]) =>
    operations.runTaskOp(id, operation);
  const refusal = `Cannot start ${b} "Task b" now: it waits on ${a} "Task a".`;
  assert.equal(await press(b, 'start-task'), refusal);
  assert.deepEqual([notes.at(-1), tasks.task('b').status], [refusal, 'open']);
  tasks.file('asks', { kind: 'decision' });
  assert.equal(await press('asks', 'dismiss-question'), 'It has no open card.');
  const choices = [
    { id: 'yes', label: 'Yes' },
    { id: 'no', label: 'No', declines: true },
  ] as const;
  stack.push({ id: 'card-asks', taskId: 'asks', author: 'steerwright', actions: [...choices] });
  // Dismissing presses the action marked as declining, here the second one, "no".
  assert.equal(await press('asks', 'dismiss-question'), 'card-asks: no');
  stack.pop();
  assert.equal(await press('b', 'unqueue-task'), undefined);
  assert.equal(await press('b', 'unqueue-task'), 'It is in the backlog already.');
  assert.equal(await press('b', 'queue-task'), undefined);
  assert.equal(tasks.task('b').startPolicy, 'when-ready');
  assert.equal(await press('b', 'drop-task'), undefined);
  assert.equal(await press('b', 'start-again'), undefined);
  assert.notEqual(tasks.service.graph.replacementOf('b'), undefined);

  const opened = Promise.withResolvers<void>();
  // Set before the start, or the opening of the conversation could go by unseen. Task a is marked
  // idle only after it has opened.
  crew.open = async (id) => {
    if (id === 'a') opened.resolve();
  };
  await crew.members.starting.startQueuedNow('a');
  await opened.promise;
  tasks.service.turns.markIdle('a');
  assert.equal(await press('a', 'continue-task'), 'It goes on already.');
  crew.inbox.pause('a');
  assert.equal(await press('a', 'continue-task'), undefined);
  await press('a', 'unqueue-task');
  assert.notEqual(tasks.task('a').stoppedAt, null);
  await press('a', 'continue-task');
  assert.deepEqual([tasks.task('a').backlogSince, calls.at(-1)], [null, 'steer a']);
  await press('a', 'stop-task');
  // In order: the continue after the pause, the unqueue that interrupts, the second continue, and
  // the stop. The earlier drop of b left no entry, as an open task is closed directly.
  assert.deepEqual(calls, ['steer a', 'captain: interrupt a', 'steer a', 'discard a']);

  assert.equal(await press('a', 'show-card'), 'It has no open card.');
  tasks.file('c', { intent, shape: { deliverable: 'answer' }, status: 'active' });
  const answer: Partial<Card> = {
    ...{ id: 'card-c', taskId: 'c', author: 'crewmate', actions: [], answering: true },
  };
  // While the card still awaits its answer, answer-done is refused. The splice below puts the same
  // card back without that mark.
  stack.push({ ...answer, awaiting: 'answer' });
  assert.match((await press('c', 'answer-done')) ?? '', /no answer ready/);
  stack.splice(0, 1, answer);
  await press('c', 'show-card');
  assert.equal(calls.at(-1), 'show card-c');
  assert.equal(await press('c', 'answer-done'), undefined);
  assert.equal(tasks.task('c').closedReason, 'answered');
  assert.equal(await press('nobody', 'start-task'), 'There is no task nobody.');

  // A drop takes the parts along that the captain was shown.
  const drop = async (id: string, ...parts: string[]) => {
    // Gives back the latest call, so a refused drop shows the entry of the drop before it.
    await operations.runTaskOp(id, 'stop-task', { review: { parts, waiting: [], underway: [] } });
    return calls.at(-1);
  };
  tasks.file('whole', { intent, status: 'active' });
  for (const id of ['part', 'other']) tasks.file(id, { parentId: 'whole' });
  // Only one of the two parts was shown, so the whole isn't dropped with them. Once both are
  // named, it is.
  assert.equal(await drop('whole', 'part'), 'discard whole');
  assert.equal(await drop('whole', 'part', 'other'), 'drop all of whole');
  tasks.file('program', { intent, status: 'active', shape: { program: { script: 'return 1' } } });
  tasks.file('later', { parentId: 'program' });
  // A program is dropped whole even though its part was not among those shown.
  assert.equal(await drop('program'), 'drop all of program');
  tasks.file('begun', { intent, status: 'active' });
  tasks.file('waiter', { blockedBy: ['begun'] });
  // The review names no waiting task, but waiter waits on begun. The drop is refused, so the last
  // call is still the program's and the note asks for another look.
  assert.equal(await drop('begun'), 'drop all of program');
  assert.match(notes.at(-1) ?? '', /waits for .* by now\. Look again\.$/);
});
