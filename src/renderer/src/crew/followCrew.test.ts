/*
 * Drives `followCrew` with a made-up home whose tasks change at random, while its boards reach the
 * store late or not at all. Events go out at once, so the follower often knows more than the board
 * it was last given. After each round a fresh board and some quiet time must bring the stage back
 * to the home's true tasks. Every choice comes from one seeded generator, so a failing seed can be
 * played again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createStore } from 'zustand/vanilla';
import { taskRow } from '../../../../test/standins/taskRow.ts';
import type { ZwEvent } from '../../../shared/records/event.ts';
import type { TaskBoard, TaskView } from '../../../shared/records/taskBoard.ts';
import { isCrewmate } from '../../../shared/stage/crewTask.ts';
import { parkMiller } from '../../../shared/stage/parkMiller.ts';
import { type CrewState, followCrew } from './followCrew.ts';

const PROJECT = {
  ...{ id: 'p', key: 'P', name: 'One', repos: [], archived: false, tags: [] },
  tasks: { open: 0, active: 0, closed: 0 },
};

type Listener = (event: ZwEvent) => void;

/** A home whose tasks start, rest, close, come back and are deleted, with its events told at once and its board later. */
class BusyHome {
  /**
   * The truth that the stage is measured against; the store below holds only what has been handed
   * over.
   */
  readonly tasks = new Map<string, TaskView>();
  readonly store = createStore<CrewState>(() => ({ board: null, appearance: {}, layout: {} }));
  readonly #random: () => number;
  readonly #listeners: Listener[] = [];
  #seq = 0;
  /**
   * Only ever counts up, so the id of a deleted task isn't used again.
   */
  #next = 0;

  constructor(seed: number) {
    this.#random = parkMiller(seed);
  }

  readonly on = (listener: Listener) => {
    this.#listeners.push(listener);
    return () => {};
  };

  chance(): number {
    return this.#random();
  }

  /**
   * An earlier board stays as it was, because `#change` puts a new row in the map and never alters
   * an old one.
   */
  read(): TaskBoard {
    return { seq: this.#seq, at: 0, projects: [PROJECT], links: [], tasks: [...this.tasks.values()] };
  }

  act(): void {
    const known = [...this.tasks.keys()];
    const id = known[Math.floor(this.chance() * known.length)] ?? 'none';
    const chance = this.chance();
    // An empty home yields the id 'none', which no task has, so its first act is always a start.
    if (chance < 0.3 || !this.tasks.has(id)) {
      const started = `t${this.#next++}`;
      this.#change(started, { status: 'active', activity: 'starting' });
      this.#tell({ type: 'task_started', taskId: started, title: '', machineId: 'm', crewmate: 'c' });
      this.#change(started, { activity: 'running' });
    } else if (chance < 0.5) this.#change(id, { status: 'done', activity: null });
    else if (chance < 0.56) this.#change(id, { status: 'dropped', activity: null });
    else if (chance < 0.64) this.#change(id, { status: 'active', activity: 'running' });
    else if (chance < 0.7) this.#change(id, { status: 'open', activity: null });
    else if (chance < 0.76) {
      // A deletion raises the sequence but tells no event, so only a later board can show it.
      this.#seq++;
      this.tasks.delete(id);
    } else if (chance < 0.9) {
      // Steering and reports leave the tasks and the sequence as they are.
      this.#tell({ type: 'task_event', taskId: id, kind: 'steered', reached: true });
    } else this.#tell({ type: 'task_report', taskId: id, text: '' });
  }

  #change(id: string, fields: Partial<Pick<TaskView, 'status' | 'activity'>>): void {
    // Each change rolls the pin anew, so it may also unpin. The event below doesn't carry the pin;
    // only a board does.
    const pinnedAt = this.chance() < 0.2 ? this.#seq : null;
    const row = { ...(this.tasks.get(id) ?? taskRow(id)), ...fields, pinnedAt };
    // The row is stored before anyone is told, so a listener that reads the home at once finds the
    // new state.
    this.tasks.set(id, row);
    const { status, activity } = row;
    this.#tell({ type: 'task_changed', taskId: id, seq: ++this.#seq, status, activity });
  }

  #tell(event: ZwEvent): void {
    for (const listener of this.#listeners) listener(event);
  }
}

test('whatever happens, and however late the board is read, the stage comes to hold exactly who is out', () => {
  for (let seed = 1; seed <= 30; seed++) {
    const home = new BusyHome(seed);
    const clock = { now: 0 };
    if (seed % 2) home.store.setState({ appearance: { crewGrouping: 'project' } });
    const orbits = followCrew(clock, home.store, { on: home.on });
    for (let round = 0; round < 25; round++) {
      let late: TaskBoard | undefined;
      for (let step = 0; step < 12; step++) {
        // A hidden page hears everything and draws nothing.
        const isHidden = round % 5 === 4;
        home.act();
        // The board is kept for later steps, which may hand it over after further acts, and more
        // than once.
        if (home.chance() < 0.3) late = home.read();
        if (late && home.chance() < 0.4) home.store.setState({ board: late });
        // In rounds 4, 9, 14, 19 and 24 the clock stands still as well, so the updates after the
        // round meet twelve acts at once.
        if (isHidden) continue;
        clock.now += home.chance() * 900;
        orbits.update(clock.now, home.chance() < 0.02);
      }
      // From here on nothing happens any more: the store gets the true board, and three updates
      // spread over 66 seconds let movements finish.
      home.store.setState({ board: home.read() });
      clock.now += 60_000;
      orbits.update(clock.now);
      orbits.update(clock.now + 3000);
      clock.now += 6000;
      const { crew, links } = orbits.update(clock.now);
      const out = home.read().tasks.filter(isCrewmate);
      // Both sides are sorted, since only who is out matters here and not the order.
      assert.deepEqual(crew.map(({ id }) => id).sort(), out.map(({ id }) => id).sort(), `seed ${seed}`);
      assert.deepEqual([crew.every(({ phase }) => phase === 'orbiting'), links], [true, []]);
    }
  }
});
