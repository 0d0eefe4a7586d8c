/*
 * Checks that a script whose runs are cut off at random moments still makes each call and writes
 * each line once. A generated script is filed as a task, and a loop stops and restarts its run,
 * lifts its bound, answers it and closes its parts until a run ends. The script realm is driven
 * inside the test's own process, and a new run learns of the earlier ones through the task record.
 * A last run over the finished record then has to find nothing new to do.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { randomFrom } from '../../../test/standins/randomTasks.ts';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import type { HostChildProcess } from '../host.ts';
import { beginScript } from './child/scriptRealm.ts';
import type { ProgramParentMessage } from './messages.ts';
import { type ProgramCrew, programHost } from './programHost.ts';
import { callName, type ProgramEnd, type ProgramHost, ProgramRun } from './programRun.ts';

const PROGRAMS = 50;
type Random = () => number;

test('a program that ends at any moment makes each call and writes each line once', async () => {
  const tasks = new TestTasks();
  for (let seed = 1; seed <= PROGRAMS; seed += 1) await runKilled(tasks, `p${seed}`, randomFrom(seed));
});

async function runKilled(tasks: TestTasks, id: string, random: Random): Promise<void> {
  const { service } = tasks;
  const script = randomScript(random);
  tasks.file(id, { status: 'active', shape: { program: { script, bound: 1 + Math.floor(random() * 9) } } });
  let run = begin(programHost(id, crewOf(tasks, random)));
  const calls = () => programHost(id, crewOf(tasks, random)).calls();
  while (run.end() === undefined) {
    // A fraction counts as a whole turn: 2.5 waits three times. Varying the wait lets the next
    // step fall into the middle of a filing or between messages.
    for (let turns = random() * 12; turns > 0; turns -= 1) await nextTurn();
    const chance = random();
    const open = service.graph.liveParts(id);
    // With no open part the index is 0 and the result undefined, so the last branch below is
    // skipped and the loop just looks again.
    const part = open[Math.floor(random() * open.length)];
    if (chance < 0.1) {
      // Not awaited, so the next run begins while this one may still be filing a part.
      void run.stop();
      run = begin(programHost(id, crewOf(tasks, random)));
    } else if (chance < 0.2) {
      // The bound drawn at the start can be as low as 1; this leaves room for two calls beyond
      // those on the record.
      service.updateFields(id, { programBound: calls().length + 2 }, 'captain');
    } else if (chance < 0.4) {
      service.programs.answer(id, random() < 0.5 ? 'yes' : 'no');
    } else if (part) {
      const status = random() < 0.3 ? 'dropped' : 'done';
      service.close(part.id, { status, reason: 'answered', actor: 'host' });
    }
    run.look();
  }
  assert.deepEqual(run.end(), { value: 'done' }, script);

  // One more run has nothing left to do, and comes past all that is kept.
  const kept = programHost(id, crewOf(tasks, random));
  // Filing, refusing or asking again would mean that the record had lost a call.
  const nothingNew = () => assert.fail(`${id} did more than before:\n${script}`);
  const heard: string[] = [];
  const said: string[] = [];
  const last = begin({
    ...kept,
    ...{ file: nothingNew, refuse: nothingNew, ask: nothingNew },
    heard: (call) => heard.push(callName(call)),
    // With no line counted as written, the run writes them all again into `said`, which is then
    // compared with the timeline.
    lines: () => 0,
    write: (line) => said.push(line),
  });
  while (last.end() === undefined) await nextTurn();
  assert.deepEqual(last.end(), { value: 'done' }, script);
  // Sorted, since parallel branches may hear their calls in another order than they were recorded
  // in.
  assert.deepEqual(heard.toSorted(), kept.calls().map(callName).toSorted(), script);
  const written = service.timeline(id).flatMap(({ text }) => (text.startsWith('line ') ? text : []));
  assert.deepEqual(said, written, script);
}

function begin(host: ProgramHost) {
  let end: ProgramEnd | undefined;
  const run = new ProgramRun(host, scriptProcess());
  void run.ended.then((ended) => {
    end = ended;
  });
  return { end: () => end, look: () => run.look(), stop: () => run.stop() };
}

/** Files parts on the record after a while, if at all. */
function crewOf(tasks: TestTasks, random: Random): ProgramCrew {
  return {
    tasks: tasks.service,
    inbox: { enqueueWake: () => null },
    holds: { laneHold: () => undefined },
    intake: {
      async planPart({ parent, shape }) {
        for (let turns = random() * 4; turns > 1; turns -= 1) await nextTurn();
        if (random() < 0.1) throw new Error('the record is busy');
        // Counted after the wait and filed without another one between, so two calls filing at
        // once can't take the same id: with two children there, p1 gets p1-2.
        const id = `${parent}-${tasks.service.graph.children(parent).length}`;
        tasks.file(id, {
          ...{ parentId: parent, status: 'active' },
          shape: { program_part: shape?.program_part },
        });
        return tasks.task(id);
      },
    },
  };
}

/** What the process of a script does, without the process. */
function scriptProcess(): HostChildProcess {
  let realm: ReturnType<typeof beginScript> | undefined;
  // A chain that handles one message at a time, so a later message can't reach the realm before
  // the script was begun.
  let heard = Promise.resolve();
  let tell: (message: unknown) => void = () => {};
  const hear = async (message: ProgramParentMessage) => {
    if (message.type === 'run') realm = beginScript(message.script, message.args);
    else realm?.hear(JSON.stringify(message));
    await nextTurn();
    // `tell` is looked up for each message, so a kill during the turn above silences what the
    // script said meanwhile.
    for (const said of JSON.parse(realm?.take() ?? '[]')) tell(said);
    tell({ type: 'waits' });
  };
  return {
    pid: undefined,
    postMessage(message: ProgramParentMessage) {
      heard = heard.then(() => hear(message));
    },
    onMessage(listener) {
      tell = listener;
    },
    onExit: () => {},
    kill() {
      tell = () => {};
    },
  };
}

/** Branches that file parts, ask, write and wait, each in its own order, and go on by what they hear. */
function randomScript(random: Random): string {
  let lines = 0;
  const pick = (...words: readonly string[]) => words[Math.floor(random() * words.length)];
  // Each number is used once and no loop repeats a log, so a line written twice shows as an extra
  // entry.
  const log = () => `await log('line ${++lines}');`;
  const maybe = (option: string) => (random() < 0.3 ? option : '');
  const part = () => {
    const named = [
      maybe(`label: '${pick('x', 'y')}',`),
      maybe(`from: '${pick('x', 'y')}',`),
      maybe(`after: ['x'],`),
    ];
    const call = `task('${pick('Mend', 'Read')}', { ${named.join(' ')} })`;
    return `if (await ${call}.catch(() => 'refused') === null) ${log()} else await null;`;
  };
  const block = (depth: number): string => {
    const steps = Array.from({ length: 1 + Math.floor(random() * 3) }, () => {
      const chance = random();
      if (chance < 0.2) return log();
      if (chance < 0.3)
        return `for (let turn = 0; turn < ${Math.floor(random() * 30)}; turn += 1) await null;`;
      if (chance < 0.4) return `if (await ask('${pick('Now?', 'Then?')}') === 'yes') ${log()}`;
      // Depth 0 yields no further branches, which ends the recursion: from depth 2 there are at
      // most 81 innermost blocks of up to three steps.
      if (chance < 0.7 || depth === 0) return part();
      const branches = Array.from({ length: 3 }, () => `(async () => { ${block(depth - 1)} })()`);
      return `await Promise.all([${branches.join(', ')}]);`;
    });
    return steps.join('\n');
  };
  return `${block(2)}\nreturn 'done';`;
}
