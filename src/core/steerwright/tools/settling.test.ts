import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestTasks } from '../../../../test/standins/testTasks.ts';
import type { SettleOutcome } from '../../settling/settlingCore.ts';
import { type SettlingToolOwners, settlingTools } from './settling.ts';
import type { SteerwrightCall } from './steerwrightTool.ts';

test('a settle makes its task the work of the message once it takes effect, and holds the turn only so long', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const home = new TestTasks();
  home.file('t1');
  const told: string[] = [];
  // Read anew at each settleTask, so the test can swap it between calls.
  let outcome: Promise<SettleOutcome> = Promise.resolve({ ok: false, text: 'Parts are open.' });
  const settling = {
    closings: { withClosingSentence: (_: string, __: string, settle: () => unknown) => settle() },
    settles: {
      settleTask: () => outcome,
      wakeOnceSettled: async (id: string, label: string) => void told.push(`${label} of ${id}`),
    },
  };
  const [tool = assert.fail()] = settlingTools({
    settling,
    tasks: home.service,
  } as unknown as SettlingToolOwners);
  const steps: string[] = [];
  const call = {
    tie: (id: string) => void steps.push(`tied ${id}`),
    took: ({ ref }: { ref?: string }) => void steps.push(`took ${ref}`),
  } as unknown as SteerwrightCall;
  const land = () => tool.run({ task_id: home.task('t1').key, mode: 'land', closing_sentence: 'In.' }, call);
  assert.equal((await land()).text, 'Parts are open.');
  // A refused settle ties the message but takes no work. The splice also empties the log for the
  // next call.
  assert.deepEqual(steps.splice(0), ['tied t1']);
  outcome = new Promise(() => {});
  // Not awaited, so that the clock can move while the call is pending. The timer has to be set
  // before the tool's first await: set later, it would miss the tick and the test would hang.
  const late = land();
  t.mock.timers.tick(20_000);
  assert.match((await late).text, /goes on, such as once its crewmate's turn has ended/);
  assert.deepEqual([steps, told], [['tied t1', 'took t1'], ['land of t1']]);
});
