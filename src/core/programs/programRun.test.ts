/*
 * Runs scripts through ProgramRun in processes that the Linux host's runner spawns, while arrays
 * play the record that the crew would keep. A test starts a script, waits until enough parts are
 * filed, then closes parts or replies to questions by their call number, which adds an answer and
 * makes the run look again. The arrays outlive a run, so a second start goes over the kept calls
 * once more. That is how the tests see that nothing is filed or written twice and that the result
 * stays the same.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { testFolder } from '../../../test/standins/testCore.ts';
import { linuxHost } from '../../main/host/linuxHost.ts';
import { type KeptCall, type NewPart, type ProgramEnd, type ProgramHost, ProgramRun } from './programRun.ts';
import { scriptRefusal } from './readScript.ts';

/** What the crew keeps of one program, over as many runs of its script as a test wants. */
function program(t: TestContext, script: string, more: Partial<ProgramHost> = {}) {
  const { programRunner } = linuxHost({
    version: '0',
    packaged: false,
    flavor: 'dev',
    userDataDir: testFolder(t),
  });
  const calls: KeptCall[] = [];
  const filed: NewPart[] = [];
  const heard: string[] = [];
  const lines: string[] = [];
  const bounds: number[] = [];
  let bound = 100;
  // Counts answers and refusals alike, so their orders can be compared whatever their kind.
  let answers = 0;
  let run: ProgramRun | undefined;
  const host: ProgramHost = {
    script,
    args: { files: ['a', 'b'] },
    calls: () => calls,
    bound: () => bound,
    isHeld: () => false,
    refusal: () => undefined,
    // Kept without an answer, so the script's promise stays open until close gives one.
    async file(part) {
      filed.push(part);
      calls.push({ op: 'task', call: part.call, digest: part.digest });
    },
    reachedBound: (reached) => bounds.push(reached),
    refuse({ call, digest, words: refusal }) {
      answers += 1;
      calls.push({ op: 'task', call, digest, answer: { order: answers, refusal } });
    },
    ask: ({ call, digest }) => void calls.push({ op: 'ask', call, digest }),
    heard: ({ op, call }) => heard.push(`${op} ${call}`),
    lines: () => lines.length,
    write: (line) => lines.push(line),
    ...more,
  };
  // Runs after a failed test too, so that its last run is stopped as well.
  t.after(() => run?.stop());
  // Puts a copy with the answer in the place of the kept call, then lets the run look. The call
  // must have been kept by then, or the test fails here, which is why the tests wait with until
  // first.
  const answer = (op: KeptCall['op'], call: number, value: unknown) => {
    answers += 1;
    const index = calls.findIndex((kept) => kept.op === op && kept.call === call);
    calls[index] = {
      ...(calls[index] ?? assert.fail(`No ${op} ${call}`)),
      answer: { order: answers, value: () => value },
    };
    run?.look();
  };
  return {
    ...{ filed, heard, lines, bounds, calls },
    start(): Promise<ProgramEnd> {
      // The earlier run is told to stop before the next one begins on the same arrays.
      void run?.stop();
      run = new ProgramRun(host, programRunner?.({}).spawn() ?? assert.fail());
      return run.ended;
    },
    close: (call: number, result: unknown) => answer('task', call, result),
    reply: (call: number, words: string) => answer('ask', call, words),
    raise(to: number) {
      bound = to;
      run?.look();
    },
    async until(holds: () => boolean) {
      // The script works in another process, so all that a test can do is look again every few
      // milliseconds.
      while (!holds()) await setTimeout(5);
    },
  };
}

function returnedBy(end: ProgramEnd): unknown {
  return 'value' in end ? end.value : assert.fail(JSON.stringify(end));
}

test('a script files its parts, chains them by their labels and answers with their results', async (t) => {
  const script = `
    await phase('first');
    const [a, b] = await Promise.all(args.files.map((name) => task('Mend ' + name, { label: name })));
    const c = await task('Join them', { after: ['a', 'b'], from: 'b', intelligence: 'low' });
    await log('joined');
    return { a, b, c, asked: await ask('me') };`;
  const { start, close, reply, until, filed, lines, calls } = program(t, script);
  const ended = start();
  await until(() => filed.length === 2);
  // Answered in reverse on purpose: Promise.all still sets the results by place, so a gets null
  // from call 0 and b gets the text from call 1.
  close(1, 'second');
  close(0, null);
  await until(() => filed.length === 3);
  const { prompt, from, after, intelligence } = filed[2] ?? assert.fail();
  assert.deepEqual(
    [prompt, from, after, intelligence],
    ['Join them', 'part0001', ['part0000', 'part0001'], 'low'],
  );
  close(2, 'joined');
  // Three tasks and one question. Questions are numbered apart from tasks, so the first is ask 0
  // though three calls of task() came before it.
  await until(() => calls.length === 4);
  reply(0, 'Aye.');
  assert.deepEqual(await ended, { value: { a: null, b: 'second', c: 'joined', asked: 'Aye.' } });
  assert.deepEqual(lines, ['Phase: first', 'joined']);
});

test('a run that was cut goes on from what it did, whichever part finished first', async (t) => {
  // Each file has a second step, which is asked for as soon as its first is done.
  const script = `
    const done = [];
    await Promise.all(['a', 'b', 'c'].map(async (name) => {
      await task('Read ' + name);
      await log('read ' + name);
      done.push(await task('Mend the file'));
    }));
    return done;`;
  // The second steps all have the same prompt, so only the order of the answers tells whose they
  // are. As c was read first, call 3 is its second step, and call 4 is that of a. A run that heard
  // the answers in another order would mix them up.
  const { start, close, until, filed, lines, heard } = program(t, script);
  void start();
  await until(() => filed.length === 3);
  close(2, 'read c');
  await until(() => filed.length === 4);
  close(0, 'read a');
  await until(() => filed.length === 5);
  close(4, 'mended a');
  // Cut right after an answer came in, whether or not the script has heard it yet.
  const again = start();
  // Gives the new run time to file or write something a second time, if it were to do so. Five
  // parts and two lines are what the first run left.
  await setTimeout(300);
  assert.deepEqual([filed.length, lines], [5, ['read c', 'read a']]);
  close(1, 'read b');
  await until(() => filed.length === 6);
  close(3, 'mended c');
  close(5, 'mended b');
  assert.deepEqual(await again, { value: ['mended a', 'mended c', 'mended b'] });
  // By now every call has an answer, so this run comes to its end from the record alone and adds
  // neither a part nor a line.
  assert.deepEqual(await start(), { value: ['mended a', 'mended c', 'mended b'] });
  assert.deepEqual([filed.length, lines.length], [6, 3]);
  // A later run may report a call again, so only the first mention of each counts.
  assert.deepEqual([...new Set(heard)].slice(0, 3), ['task 2', 'task 0', 'task 4']);
});

test('what follows on several lines at once comes in the same order each time', async (t) => {
  // The earlier a line was written, the longer its branch takes to get to the next one.
  const script = `await Promise.all(args.files.map(async (name, index) => {
    await log(name);
    for (let step = 0; step < 100 - index; step += 1) await null;
    await log(name);
  }));`;
  // Branch 0 takes 100 turns to its second line and branch 39 only 61. If all answers reached the
  // script at once, the later branches would overtake the earlier ones. The process lets each
  // answer run its course before it hears the next, so the order stays that of the files.
  const files = Array.from({ length: 40 }, (_, index) => String(index));
  const { start, lines } = program(t, script, { args: { files } });
  await start();
  assert.deepEqual(lines, [...files, ...files]);
});

test('parts that hand a label on build on one another', async (t) => {
  const script = `for (const name of ['a', 'b', 'c']) {
    await task(name, { label: 'last', from: name === 'a' ? null : 'last' });
  }`;
  const { start, close, until, filed } = program(t, script);
  const ended = start();
  for (const call of [0, 1, 2]) {
    await until(() => filed.length > call);
    close(call, '');
  }
  assert.deepEqual(await ended, { value: null });
  // A label moves on to the latest call that bears it: call 1 builds on part0000 and call 2 on
  // part0001. A from of null counts as none.
  assert.deepEqual(
    filed.map(({ from }) => from),
    [undefined, 'part0000', 'part0001'],
  );
});

test('calls beyond the bound are held until it is raised, with what they name', async (t) => {
  const script = `
    const parts = [task('one', { label: 'one' }), task('two', { label: 'two' }), task('three', { from: 'two', after: ['two'] })];
    return Promise.all(parts);`;
  const { start, close, until, raise, filed, bounds } = program(t, script);
  // No run exists yet, so this only sets the bound that the first look will find.
  raise(1);
  const ended = start();
  await until(() => bounds.includes(1));
  assert.equal(filed.length, 1);
  raise(3);
  await until(() => filed.length === 3);
  // Both names were given as labels while the calls were held, and still lead to call 1.
  assert.deepEqual([filed[2]?.from, filed[2]?.after], ['part0001', ['part0001']]);
  // Each part answers with its own number, closed out of order, so the result shows that every
  // promise got its own answer.
  for (const call of [2, 0, 1]) close(call, call);
  assert.deepEqual(await ended, { value: [0, 1, 2] });
});

test('what can not be filed is refused in words that the script can catch', async (t) => {
  // Each call is awaited and its failure caught before the next begins, so the messages stand in
  // the order of the calls.
  const tried = (call: string) => `await ${call}.catch((error) => said.push(error.message));`;
  const script = `const said = [];
    ${tried("task('x', { after: ['nope'] })")}
    ${tried("task('gone', { label: 'dial' })")}
    ${tried("task('y', { from: 'dial' })")}
    ${tried("task('z', { intelligence: 'huge' })")}
    return said;`;
  // Only the call labelled "dial" gets this far. The others are refused for what they name or ask,
  // so their messages don't speak of the project.
  const file = async () => {
    throw new Error('the project is gone');
  };
  const said = returnedBy(await program(t, script, { file }).start());
  assert.ok(Array.isArray(said));
  assert.deepEqual(said.slice(0, 3), [
    'task() names "nope", which no earlier task() call of this program is labelled.',
    'the part could not be filed: the project is gone',
    'task() names "dial", whose own task() call was refused.',
  ]);
  assert.match(said[3], /intelligence/);
});

test('what could not be filed once is refused to each later run, which then goes the same way', async (t) => {
  const script = `const first = task('first', { label: 'first' });
    const next = task('next', { after: ['first'] });
    return Promise.all([first.catch(() => task('instead')), next.catch((error) => error.message)]);`;
  let fails = true;
  const kept: KeptCall[] = [];
  const filed: string[] = [];
  // Filing fails just until the first refusal is kept. A later run that tried "first" again would
  // therefore succeed and go another way than the run before it. The bound of 1 still leaves room
  // for "instead", since refused calls take up none of it.
  const host: Partial<ProgramHost> = {
    async file({ prompt, call, digest }) {
      if (fails) throw new Error('the record is busy');
      filed.push(prompt);
      kept.push({ op: 'task', call, digest });
    },
    refuse({ call, digest, words: refusal }) {
      fails = false;
      kept.push({ op: 'task', call, digest, answer: { order: kept.length, refusal } });
    },
    calls: () => kept,
    bound: () => 1,
  };
  const { start, until } = program(t, script, host);
  void start();
  await until(() => filed.length === 1);
  const again = start();
  // The refusals of "first" and "next" stand at 0 and 1, so this is "instead", answered after
  // both.
  kept[2] = { ...(kept[2] ?? assert.fail()), answer: { order: 2, value: () => 'done' } };
  const names = 'task() names "first", whose own task() call was refused.';
  assert.deepEqual([await again, filed], [{ value: ['done', names] }, ['instead']]);
});

test('a refusal that the script never catches fails it, and one that it catches late does not', async (t) => {
  // The refusal is without a catch while the script waits for log(). The process only notes it,
  // and strikes it out when the catch comes, before the script is done.
  const late = `const refused = task('x', { after: ['nope'] });
    await log('first');
    return refused.catch(() => 'caught');`;
  assert.deepEqual(await program(t, late).start(), { value: 'caught' });
  // Here the noted refusal is still there when the script returns, so it takes the place of the 1.
  const never = "void task('x', { after: ['nope'] }); await log('first'); return 1;";
  const end = await program(t, never).start();
  assert.match('problem' in end ? end.problem : '', /^task\(\) names "nope"/);
});

test('a script has the language and nothing else', async (t) => {
  // Each pair holds an expression and what its value, or the message of its error, has to read as
  // text.
  const reaches: readonly [string, string | RegExp][] = [
    ['Date.now()', /^Date\.now\(\) is not available in a program: a replay must make the same calls\.$/],
    ['new Date()', /a replay must make the same calls/],
    ['Date()', /a replay must make the same calls/],
    ['Math.random()', /a replay must make the same calls/],
    ['Temporal.Now.instant()', /a replay must make the same calls/],
    ["new Intl.DateTimeFormat('en').format()", /a replay must make the same calls/],
    ["new Intl.DateTimeFormat('en').formatToParts()", /a replay must make the same calls/],
    ['new Date(0).getTime() + new Date(0).constructor.UTC(1970, 0)', '0'],
    [
      'typeof process + typeof require + typeof fetch + typeof setTimeout + typeof console',
      'undefined'.repeat(5),
    ],
    ["task.constructor('return process')()", /disallowed/],
    ["(async () => {}).constructor('return process')()", /disallowed/],
    ["eval('1')", /disallowed/],
    // It would be made by a function of the process, which can fail with an error of the process.
    ["new Error('x').stack", 'undefined'],
    ["Object.defineProperty(Error, 'stackTraceLimit', { value: 9 })", /Cannot redefine/],
    [
      `((construct) => {
        let clock;
        Reflect.construct = (...made) => construct(...([clock] = made));
        return new Date(0) && typeof clock;
      })(Reflect.construct)`,
      'undefined',
    ],
    // No limit of the process counts the memory of these.
    ['typeof Uint8Array + typeof ArrayBuffer + typeof DataView', 'undefined'.repeat(3)],
    ['globalThis.constructor.name + (globalThis.constructor === Object)', 'Objecttrue'],
  ];
  // Every expression gets a function and a try of its own, so one that throws doesn't keep the
  // rest from being tried.
  const script = `return [${reaches.map(([reach]) => `(() => { try { return String(${reach}) } catch (error) { return error.message } })()`)}]`;
  const answers = returnedBy(await program(t, script).start());
  assert.ok(Array.isArray(answers));
  for (const [index, [reach, expected]] of reaches.entries()) {
    if (typeof expected === 'string') assert.equal(answers[index], expected, reach);
    else assert.match(answers[index], expected, reach);
  }
  // Where no refusal stands beside a text, it has to be accepted. One of these declares its own
  // log, which it may because scriptFunction puts the script in an inner block.
  const texts: readonly [string, RegExp | undefined][] = [
    ['for (const file of args) await task(file);\nreturn 1', undefined],
    ['return 1;\n}', /Unexpected token/],
    ["const { readFileSync } = await import('node:fs')", /line 1: import\(\) is not available/],
    ["import fs from 'node:fs'", /import/],
    ['const log = args;\nreturn log', undefined],
    ['return 010', /octal/i],
    ["return /[/]/v.test('x')", /regular expression/i],
  ];
  for (const [text, refusal] of texts) {
    const said = await scriptRefusal(text);
    if (refusal) assert.match(said ?? '', refusal, text);
    else assert.equal(said, undefined);
  }
  assert.deepEqual(await program(t, "throw new Error('no')").start(), { problem: 'no' });
  assert.deepEqual(await program(t, 'const log = args.files;\nreturn log').start(), { value: ['a', 'b'] });
});

test('a script that goes round in circles is stopped', async (t) => {
  // Each log() is answered, so the script neither falls silent nor holds up its process. Only the
  // count of its calls can end it.
  const asking = await program(t, "for (;;) await log('x');").start();
  assert.deepEqual(asking, { problem: 'Its script made more than 10000 calls and was stopped.' });
});

test('a script that waits for nothing that could come has failed', async (t) => {
  const problem = 'Its script waits for something that never comes.';
  // The first script makes no call at all, and the second waits on after its only call was
  // answered. In both, no open call is left whose answer could wake it.
  assert.deepEqual(await program(t, 'await new Promise(() => {});').start(), { problem });
  assert.deepEqual(await program(t, "await log('x'); await new Promise(() => {});").start(), { problem });
});

test('a script that fills the memory ends alone', async (t) => {
  const growing = 'const all = []; for (;;) all.push(new Array(10_000).fill(all.length));';
  const end = await program(t, growing).start();
  // The process itself dies before it can report anything, so the end tells of a cut and not of a
  // problem, and the process of the test goes on.
  assert.equal('cut' in end && end.cut, 'crashed');
});

test('a script that says more than the app can hear is told so', async (t) => {
  // 9,000,000 characters lie above the limit of 8 * 1024 * 1024, which is 8,388,608. A call that
  // is too long rejects only its own promise, which the script can catch, while a result that is
  // too long fails the whole program.
  const words = "const words = 'x'.repeat(9_000_000);";
  const refused = `${words} return log(words).catch((error) => error.message);`;
  assert.deepEqual(await program(t, refused).start(), {
    value: 'log() was given more text than it can take.',
  });
  const end = await program(t, `${words} return words;`).start();
  assert.deepEqual(end, { problem: 'The script returned more than can be kept.' });
});
