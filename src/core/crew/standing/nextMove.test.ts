import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { TestCards } from '../../../../test/standins/testCards.ts';
import type { PutOff } from '../../storage/cards/putOffStore.ts';
import { DecisionStore } from '../../storage/decisionStore.ts';
import { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../../storage/inbox/recipients.ts';
import type { NewTask } from '../../tasks/filing.ts';
import { renderWake } from '../../wakes/renderWake.ts';
import { NextMove } from './nextMove.ts';

const MINUTE_MS = 60_000;
/**
 * Nothing starts such a task by itself, which is the state that these tests need.
 */
const ON_REQUEST = { startPolicy: 'on-request' } as const;
const ANSWERS = { shape: { deliverable: 'answer' } } as const;

/** Tasks and a clock that goes on minute by minute, with what the steerwright and the captain are asked. */
class Minutes {
  readonly world: TestCards;
  readonly putOffs: PutOff[] = [];
  readonly #inbox: InboxStore;
  readonly #start: number;
  #check: NextMove;

  /**
   * The world comes first, since the inbox opens on its database and the checker needs them both.
   */
  constructor(t: TestContext) {
    this.world = new TestCards(t);
    this.#inbox = new InboxStore(this.world.tasks.db, this.#now);
    this.#start = this.world.tasks.now;
    this.#check = this.#begin();
  }

  file(id: string, task: Partial<NewTask> = {}) {
    return this.world.tasks.file(id, { ...ON_REQUEST, ...task });
  }

  /** Files a task whose crewmate works on it. */
  start(id: string, task: Partial<NewTask> = {}): void {
    this.file(id, task);
    this.service.starts.claimForDispatch(id);
  }

  get service() {
    return this.world.tasks.service;
  }

  /** Lets the clock go on, with a pass at each minute. */
  until(minute: number): void {
    // The minute is absolute: until(10) after until(9) runs a single pass, and a minute already
    // reached runs none.
    const { tasks } = this.world;
    while (tasks.now < this.#start + minute * MINUTE_MS) {
      tasks.now += MINUTE_MS;
      this.#check.check(tasks.now);
    }
  }

  /** The next start finds what this run left. */
  restart(): void {
    // The database, the cards and putOffs stay, and only what the old instance held in memory is
    // lost.
    this.#check = this.#begin();
  }

  /** Which tasks the steerwright heard of, and how often. */
  heard(): readonly (string | undefined)[] {
    // A task told of twice is listed twice, so the length counts the wakes.
    return this.#inbox.allFor(STEERWRIGHT_RECIPIENT).map(({ ref }) => ref);
  }

  words(): string {
    return this.#inbox.allFor(STEERWRIGHT_RECIPIENT).map(renderWake).join('\n');
  }

  asked(): readonly string[] {
    // Takes the task's id out of either kind of card: 'card-next-move-two' and
    // 'card-last-part-two' both give 'two'. Other cards are left out.
    return this.world.cards
      .snapshot()
      .flatMap(({ id }) => /^card-(?:next-move|last-part)-(.*)/.exec(id)?.[1] ?? []);
  }

  press(cardId: string, actionId: string): void {
    const { cards } = this.world;
    cards.resolve(cards.get(cardId) ?? assert.fail(`${cardId} is not up`), {
      actionId,
      carried: { answers: [] },
    });
  }

  #begin(): NextMove {
    const { tasks, cards, store } = this.world;
    return new NextMove({
      tasks: tasks.service,
      cards,
      cardStore: store,
      inbox: this.#inbox,
      decisions: new DecisionStore(tasks.db, this.#now),
      putOffs: { list: () => this.putOffs },
      // No start is refused and startNow begins nothing, so a task here starts only when a test
      // claims it.
      startRefusal: () => undefined,
      startNow: async () => {},
    });
  }

  /**
   * Fields are set before the constructor's body runs, so this can be passed on there although it
   * is declared last.
   */
  readonly #now = () => this.world.tasks.now;
}

// 'two' counts as begun through its started sibling 'one', while 'idea' has no started work around
// it and is never named. The steerwright hears at minute 10, and the card follows on the next
// pass.
test('begun work that nothing starts is told once, then asked about once', (t) => {
  const minutes = new Minutes(t);
  const { starts } = minutes.service;
  minutes.file('main');
  minutes.start('one', { parentId: 'main' });
  minutes.file('two', { parentId: 'main' });
  minutes.file('idea');
  minutes.until(9);
  assert.deepEqual(minutes.heard(), []);
  minutes.until(10);
  assert.deepEqual([minutes.heard(), minutes.asked()], [['two'], []]);
  assert.match(minutes.words(), /"Task two" is begun work: another part .* has waited on request for 10m/s);
  // Neither the wake nor, further down, the answered card may come again after a restart.
  minutes.restart();
  minutes.until(11);
  assert.deepEqual(minutes.asked(), ['two']);
  assert.equal(minutes.world.tasks.task('two').gate, null, 'the card holds nothing itself');
  minutes.press('card-next-move-two', 'leave');
  minutes.restart();
  minutes.until(20);
  assert.deepEqual([minutes.heard(), minutes.asked()], [['two'], []]);

  // A start that failed at minute 20 opens a new wait: nothing more by 29, then a second wake and
  // a new card by 31.
  starts.claimForDispatch('two');
  starts.returnStart('two', { kind: 'failed', reason: 'no account served it' });
  minutes.until(29);
  assert.equal(minutes.heard().length, 1);
  minutes.until(31);
  assert.deepEqual([minutes.heard(), minutes.asked()], [['two', 'two'], ['two']]);
  // The stop takes the open card down at the next pass.
  starts.declareCaptainStop('two', 'steerwright');
  minutes.until(32);
  assert.deepEqual(minutes.asked(), []);
});

test("the captain's stop ends with an edit of when the work starts, from which the wait counts", (t) => {
  const minutes = new Minutes(t);
  const { service } = minutes;
  minutes.file('main');
  minutes.start('one', { parentId: 'main' });
  minutes.file('two', { parentId: 'main' });
  service.starts.declareCaptainStop('two', 'captain');
  minutes.until(2);
  // Both edits fall in minute 2. The policy ends as it began, but the stop is over and the ten
  // minutes run from here, to minute 12.
  service.updateFields('two', { startPolicy: 'when-ready' }, 'captain');
  service.updateFields('two', { startPolicy: 'on-request' }, 'captain');
  minutes.until(11);
  assert.deepEqual(minutes.heard(), []);
  minutes.until(12);
  assert.deepEqual(minutes.heard(), ['two']);
});

test('only what is begun and waits for nobody is named', (t) => {
  const minutes = new Minutes(t);
  const { graph, placement, starts, turns } = minutes.service;
  // Lies decades ahead, so that neither the gate nor the put-off comes due while the test runs.
  const until = Date.now() * 2;
  minutes.start('runs');
  minutes.file('blocker');
  graph.link('blocker', 'runs', 'blocks', 'steerwright');
  for (const [id, actor] of [
    ['by-steerwright', 'steerwright'],
    ['by-captain', 'captain'],
  ] as const) {
    // The two tasks differ only in who took them off the queue. The steerwright's is named, and
    // the one that the captain stopped is not.
    minutes.start(id);
    turns.markIdle(id, minutes.world.tasks.now);
    starts.setQueued(id, 'unqueue-task', { actor });
  }
  minutes.file('behind-stopped');
  // What waits on this one is stopped itself, so it doesn't make 'behind-stopped' begun.
  graph.link('behind-stopped', 'by-captain', 'blocks', 'steerwright');

  minutes.file('main');
  minutes.start('part', { parentId: 'main' });
  minutes.file('gated', { parentId: 'main', gate: { kind: 'at-time', until } });
  // 'answers' is named as a part of begun work, but the tasks below a part that delivers an answer
  // are not, whether that part has started or not.
  minutes.file('answers', { parentId: 'main', ...ANSWERS });
  minutes.file('its-idea', { parentId: 'answers' });
  minutes.start('looks', { parentId: 'main', ...ANSWERS });
  minutes.file('its-suggestion', { parentId: 'looks' });
  minutes.file('asked', { parentId: 'main' });
  // An open card about the task means that it waits for somebody, which keeps 'asked' unnamed
  // until the card is answered below.
  minutes.world.emit({ id: 'card-zw-asks', taskId: 'asked', author: 'steerwright' });
  minutes.file('waits', { parentId: 'main' });
  graph.link('runs', 'waits', 'blocks', 'steerwright');

  minutes.file('put-off');
  minutes.file('its-part', { parentId: 'put-off' });
  minutes.start('its-sibling', { parentId: 'put-off' });
  // Putting off the parent also keeps its part quiet, although a sibling of that part has started.
  minutes.putOffs.push({ cardId: 'c', taskId: 'put-off', closeOf: undefined, dueAt: until, keptAt: 1 });

  minutes.until(30);
  assert.deepEqual(minutes.heard().toSorted(), ['answers', 'blocker', 'by-steerwright']);
  assert.match(
    minutes.words(),
    /"Task blocker" is begun work: started work waits on it: SCR-\d+ "Task runs"/,
  );
  assert.match(
    minutes.words(),
    /"Task by-steerwright" is begun work \(it started before\).*\n[^`]*```json[^`]*"Have its crewmate go on"/,
  );
  // Answering the card and closing the blocker free 'asked' and 'waits' at minute 30. Their wait
  // counts from then, so they are named at 40 and not at 39.
  minutes.press('card-zw-asks', 'one');
  minutes.world.tasks.close('runs');
  minutes.until(39);
  assert.equal(minutes.heard().length, 3);
  minutes.until(40);
  assert.deepEqual(minutes.heard().slice(3).toSorted(), ['asked', 'waits']);
  assert.equal(placement.setHold('gated', null), true);
});

test('a task whose close the captain waits for is begun through the part that they put off', (t) => {
  const minutes = new Minutes(t);
  minutes.file('main');
  minutes.start('one', { parentId: 'main' });
  minutes.file('part', { parentId: 'main' });
  minutes.file('lone');
  minutes.until(5);
  const keptAt = minutes.world.tasks.now;
  // The captain put 'part' off until 'lone' closes. 'part' is begun through 'one', which makes
  // 'lone' work that something begun waits on. The wait runs from minute 5, when this was kept, so
  // minute 14 is still too early.
  minutes.putOffs.push({ cardId: 'c', taskId: 'part', closeOf: 'lone', dueAt: undefined, keptAt });
  minutes.until(14);
  assert.deepEqual(minutes.heard(), []);
  minutes.until(16);
  assert.deepEqual([minutes.heard(), minutes.asked()], [['lone'], ['lone']]);
  assert.match(minutes.words(), /started work waits on it: SCR-\d+ "Task part"/);
});

test('a part that the captain stopped is asked about once it is the last, and again after a later close', (t) => {
  const minutes = new Minutes(t);
  const { tasks } = minutes.world;
  minutes.file('main');
  // None of the parts is ever started. What counts here is that the others close, not that work
  // has begun.
  for (const id of ['one', 'two', 'three']) minutes.file(id, { parentId: 'main' });
  minutes.service.starts.declareCaptainStop('three', 'captain');
  minutes.until(5);
  tasks.close('one');
  minutes.service.close('two', { status: 'dropped', reason: 'cancelled', actor: 'captain' });
  minutes.until(14);
  assert.deepEqual(minutes.asked(), []);
  // Ten minutes after the closes at minute 5 the captain is asked directly, and the steerwright
  // hears nothing.
  minutes.until(15);
  assert.deepEqual([minutes.asked(), minutes.heard()], [['three'], []]);
  const { body = '' } = minutes.world.cards.shown('card-last-part-three') ?? {};
  // The ">" ties each number to the end of a tag, so a count such as 11 wouldn't pass for 1.
  assert.ok(body.includes('>1 other part done') && body.includes('>1 other part dropped'), body);
  // The answer holds for as long as the other parts stay as they are. The close of 'later' at
  // minute 60 brings the card back by 70.
  minutes.press('card-last-part-three', 'keep');
  minutes.until(60);
  assert.deepEqual(minutes.asked(), []);
  minutes.file('later', { parentId: 'main' });
  tasks.close('later');
  minutes.until(70);
  assert.deepEqual(minutes.asked(), ['three']);
  // Editing when the work starts ends the captain's stop, and the next pass takes the card down.
  minutes.service.updateFields('three', { startPolicy: 'when-ready' }, 'captain');
  minutes.until(71);
  assert.deepEqual(minutes.asked(), []);
});
