/*
 * Runs `bringWorkHome` against a real task service from `TestTasks`, while the computer, the
 * commits and the two crew callbacks are replaced by small fakes. The fakes for stopping,
 * bringing, ending and going on each add a line to one shared `steps` list, so a test can read
 * back the order of the calls. The outcome is checked in the workspace state and the timeline of
 * the tasks.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import { bringWorkHome } from './leavingComputer.ts';

const LAPTOP = { id: 'laptop', kind: 'work', name: 'Laptop', pairedAt: 0 } as const;

/** A computer with one task that is under way, and one whose commits can be made to stay away. */
function laptopWithWork({ inReach = true, fails = false } = {}) {
  const tasks = new TestTasks();
  for (const id of ['night', 'light']) {
    tasks.file(id);
    // The claim is made inside the assertion, so a task that can't be claimed ends the setup here.
    assert(tasks.service.starts.claimForDispatch(id));
    tasks.service.placement.setDevice(id, LAPTOP.id);
    const copy = { repoDir: '/shop', worktreeDir: '', branch: `zw/${id}`, elsewhere: true };
    tasks.service.starts.dispatch(id, { ...copy, accountId: null, assignee: 'crewmate 1' });
  }
  const steps: string[] = [];
  const leave = (isForced: boolean) =>
    bringWorkHome(
      {
        tasks: tasks.service,
        computers: { inReach: () => inReach },
        commits: {
          bring: async ({ id }) => {
            // Thrown before the step is noted, so a failing `night` leaves `stop night` in the
            // list but no `bring night`.
            if (fails && id === 'night') throw new Error('The disk is full.');
            steps.push(`bring ${id}`);
            return null;
          },
          end: async ({ id }, { keepBranch } = {}) => {
            steps.push(`end ${id}${keepBranch ? ', keep its branch' : ''}`);
          },
        },
        stop: async (id) => void steps.push(`stop ${id}`),
        goOnHere: async ({ id }) => void steps.push(`go on with ${id}`),
      },
      LAPTOP,
      { isForced },
    );
  const states = () => ['night', 'light'].map((id) => tasks.task(id).workspaceState);
  return { tasks, steps, leave, states };
}

test('a computer leaves only once its crewmates have stopped and their commits are here', async () => {
  const { tasks, steps, leave, states } = laptopWithWork();
  await leave(false);
  for (const id of ['night', 'light']) {
    // Steps are filtered by task, so the order is fixed within each task but not between the two.
    assert.deepEqual(
      steps.filter((step) => step.includes(id)),
      [`stop ${id}`, `bring ${id}`, `end ${id}, keep its branch`, `go on with ${id}`],
    );
    assert.match(tasks.service.timeline(id).at(-1)?.text ?? '', /what was done there is here/);
  }
  assert.deepEqual(states(), ['removed', 'removed']);
});

test('one whose work cannot come home stays, unless the captain gives that work up', async () => {
  const away = laptopWithWork({ inReach: false });
  await assert.rejects(away.leave(false), /Laptop is out of reach.*"Task /);
  // The refusal comes before the first `stop`: no crewmate is interrupted and both copies still
  // count as present.
  assert.deepEqual([away.steps, away.states()], [[], ['present', 'present']]);

  const broken = laptopWithWork({ fails: true });
  await assert.rejects(broken.leave(false), /The disk is full/);
  // The copy is marked as removed only after its work was brought, so the failure leaves `night`
  // to be tried again.
  assert.equal(broken.tasks.task('night').workspaceState, 'present');
  assert(!broken.steps.includes('end night, keep its branch'));
  // The second call finds `night` still present and meets the same error, which is now logged
  // instead of thrown.
  await broken.leave(true);
  assert.match(broken.tasks.service.timeline('night').at(-1)?.text ?? '', /had not come home/);
});
