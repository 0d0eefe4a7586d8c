/*
 * Checks that a program still counts and lists its parts after their own rows have left the board.
 * The test closes tasks at chosen ages, reads the board at a later time, and then compares the
 * rows with the details composed from the same records.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { QUIET_CREW } from '../../../test/standins/quietOwners.ts';
import { TestCards } from '../../../test/standins/testCards.ts';
import { programProgress } from '../../shared/stage/crewSignal.ts';
import { composeDetail } from './composeDetail.ts';
import { TaskProtocol } from './taskProtocol.ts';

const DAY_MS = 24 * 60 * 60_000;

test('work that closed days ago keeps its facts, whether or not the board still lists it', (t) => {
  const world = new TestCards(t);
  const { tasks, cards } = world;
  const { service } = tasks;
  tasks.now = 100 * DAY_MS;
  const program = { script: 's' };
  tasks.file('program', { status: 'active', shape: { program } });
  // Days between a task's close and the reading. The reading is at day 30, so eight closes on day
  // 22, six on day 24 and one on day 29.
  const ages = { eight: 8, six: 6, one: 1 };
  const today = tasks.now;
  for (const id of [...Object.keys(ages), 'thrown', 'next'])
    tasks.file(id, { parentId: 'program', status: 'active' });
  tasks.file('review', { parentId: 'program', shape: { review_of: 'eight' } });
  for (const [id, days] of Object.entries(ages)) {
    tasks.now = today + (30 - days) * DAY_MS;
    tasks.close(id, 'merged');
  }
  // The clock still stands at day 29 here, so this drop is recent.
  service.close('thrown', { status: 'dropped', reason: 'cancelled', actor: 'captain' });
  tasks.now = today + 30 * DAY_MS;

  const board = new TaskProtocol({
    ...{ tasks: service, cards, projects: () => [], crew: () => QUIET_CREW, now: () => tasks.now },
    ...{ broadcastEvent: () => {}, emit: () => {} },
  });
  t.after(() => board.dispose());
  const rows = board.board().tasks;
  assert.equal(
    rows.some(({ id }) => id === 'eight'),
    false,
  );
  // programProgress is given the rows alone, and the row of eight has just been shown to be
  // missing. It still has to count three finished: eight, six and one. The dropped task is not
  // among them.
  assert.deepEqual(programProgress(rows, 'program'), { finished: 3, waiting: 1, running: [] });

  // Composes a task's detail with viewOf, which works from the record and so also serves a task
  // that has no row on the board.
  const detail = (id: string) =>
    composeDetail(tasks.task(id), board.viewOf(tasks.task(id)), [], {
      ...{ tasks: service, cardStore: world.store, isOpenCard: () => false, crew: () => QUIET_CREW },
      ...{
        labels: { model: (model: string) => model },
        browserOf: () => undefined,
        modelReason: () => undefined,
      },
      viewOf: (task) => board.viewOf(task),
    });
  assert.equal(detail('eight').parent?.key, tasks.task('program').key);
  // The order is that of filing, not of closing, and the old part keeps its status.
  assert.deepEqual(
    detail('program').parts.map(({ id, status }) => `${id} ${status}`),
    ['eight done', 'six done', 'one done', 'thrown dropped', 'next active', 'review open'],
  );
});
