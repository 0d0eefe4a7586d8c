/*
 * Checks the path of a tool call from callback to answer: which tools are bound, which arguments
 * reach the callback, how a long answer is handed over and when a read is given up. The cases
 * build their tools with boundTool or crewmateTool, often by spreading GITHUB_READ_TOOL and
 * replacing the part under test. They share a temporary folder and a signal that stays unaborted.
 * The retry case depends on mocked timers, so its steps must run in the order written.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, mock, test } from 'node:test';
import { z } from 'zod';
import { longDescriptions } from '../../../test/suites/longDescriptions.ts';
import { ANSWER_WHOLE_MAX_CHARACTERS, serveAnswerFiles } from './answerFiles.ts';
import { type BoundTool, boundTool } from './boundTool.ts';
import { GITHUB_READ_ATTEMPT_MS, GITHUB_READ_TOOL, GITHUB_WRITE_TOOL } from './codeHostTools.ts';
import type { CrewCall } from './crewCall.ts';
import { bindTool, bindTools, crewmateTool } from './crewmateTool.ts';

const folder = mkdtempSync(join(tmpdir(), 'tools-'));
after(() => rmSync(folder, { recursive: true, force: true }));

/**
 * The controller is not kept, so nothing can abort this signal; calls that take it end for other
 * reasons.
 */
const never = new AbortController().signal;
const tools = [GITHUB_READ_TOOL, GITHUB_WRITE_TOOL];

/**
 * Only the presence of a browser matters to the case below, so these answers are the plainest that
 * fit the shape.
 */
const NO_BROWSER = {
  hasPage: async () => false,
  signInFailed: () => undefined,
  missingStart: () => undefined,
};

test('a tool is served only when its callback is there, in the order of the list', () => {
  const read = async () => '';
  const names = (bound: readonly BoundTool[]) => bound.map((tool) => tool.name);
  // The callbacks are given write first, so the expected order can only come from the list.
  assert.deepEqual(names(bindTools(tools, { onGithubWrite: read, onGithubRead: read })), [
    'github_read',
    'github_write',
  ]);
  assert.deepEqual(names(bindTools(tools, { onGithubWrite: read })), ['github_write']);
  const wide = z.object({ wide: z.string() });
  // A bind may answer a whole bound tool with parameters of its own, as here, or just a run
  // function, which leaves the declared parameters in force.
  const wider = boundTool<typeof wide, CrewCall>({ ...GITHUB_READ_TOOL, parameters: wide, run: read });
  const byDelegate = crewmateTool({
    ...GITHUB_READ_TOOL,
    bind: ({ browser }) => (browser ? wider : async () => 'narrow'),
  });
  // Strict equality compares the schema objects by identity, so a copy with the same fields would
  // fail here.
  assert.equal(bindTool(byDelegate, { browser: NO_BROWSER })?.parameters, wide);
  assert.equal(bindTool(byDelegate, {})?.parameters, GITHUB_READ_TOOL.parameters);
});

test('a call that does not fit reaches no callback, and its words name the misfit', async () => {
  const seen: unknown[] = [];
  const tool = boundTool({
    name: 'file',
    label: 'File',
    description: '',
    parameters: z.object({
      goal: z.string(),
      parent: z.string().nullable(),
      at: z.object({ line: z.int() }),
    }),
    run: async (args) => {
      seen.push(args);
      return 'done';
    },
  });
  // 7 is neither a string nor null. The next call goes wrong one level down, so its message has to
  // carry the dotted path at.line.
  await assert.rejects(tool.run({ goal: 'g', parent: 7, at: { line: 1 } }, never), /parent: /);
  await assert.rejects(tool.run({ goal: 'g', parent: null, at: { line: 'x' } }, never), /at\.line: /);
  await assert.rejects(tool.run('text', never), /does not fit/);
  // The callback records whatever reaches it, so an empty list after three refusals proves that
  // each was stopped before it ran.
  assert.deepEqual(seen, []);
  const fitting = { goal: 'g', parent: null, at: { line: 1 } };
  assert.deepEqual(await tool.run(fitting, never), { text: 'done' });
  assert.deepEqual(seen, [fitting]);
});

test('a field that a tool does not know is refused by its name, at any depth', async () => {
  const way = z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('free'), text: z.string() }),
    z.object({ kind: z.literal('tests') }),
  ]);
  const tool = boundTool({
    name: 'file',
    label: 'File',
    description: '',
    parameters: z.object({
      goal: z.string().trim(),
      at: z.object({ line: z.int() }).nullable().optional(),
      ways: z.array(way).default([]),
      either: z.union([z.string(), z.object({ id: z.string() })]).optional(),
      pair: z.tuple([z.string(), z.object({ id: z.string() })]).optional(),
      by_key: z.record(z.string(), z.object({ line: z.int() })).optional(),
      result_schema: z.record(z.string(), z.unknown()).optional(),
      open: z.looseObject({ id: z.string() }).optional(),
    }),
    run: async (args) => JSON.stringify(args),
  });
  // Each row pairs arguments with the path that the refusal must name. Places in arrays and tuples
  // are counted from 0, so the second of two ways is ways.1.
  const refused: readonly (readonly [object, string])[] = [
    [{ gaol: 'g' }, 'gaol: this tool has no such field; goal: '],
    [{ at: { line: 1, colunm: 2 } }, 'at.colunm'],
    [{ ways: [{ kind: 'tests' }, { kind: 'free', text: 't', note: 'n' }] }, 'ways.1.note'],
    [{ ways: [{ kind: 'free', txet: 't' }] }, 'ways.0.txet'],
    [{ either: { id: 'a', name: 'b' } }, 'either.name'],
    [{ pair: ['a', { id: 'b', name: 'c' }] }, 'pair.1.name'],
    [{ by_key: { 'A-1': { line: 1, row: 2 } } }, 'by_key.A-1.row'],
  ];
  for (const [args, named] of refused) {
    // The first row goes without a goal, to show that the misspelt key is named ahead of the
    // missing field. The others get one, so that the unknown key is their only fault.
    const given = 'gaol' in args ? args : { goal: 'g', ...args };
    await assert.rejects(
      tool.run(given, never),
      (error: Error) => error.message.includes(` ${named}`),
      named,
    );
  }
  // The schema holds keys such as anyOf that no tool field declares. They pass because
  // result_schema takes unknown values, and "more" passes because open is a loose object.
  const schema = { type: 'object', required: ['a'], properties: { a: { anyOf: [{ type: 'string' }] } } };
  const whole = { at: null, ways: [], either: 'x', result_schema: schema, open: { id: 'a', more: { b: 1 } } };
  const { text } = await tool.run({ goal: ' g ', ...whole }, never);
  // What comes back equals what was given, null and empty list included, except that the goal " g
  // " is trimmed to "g".
  assert.deepEqual(JSON.parse(text), { goal: 'g', ...whole });
});

test('every description that a model is served stays under what the client cuts', () => {
  const described = (length: number) =>
    crewmateTool({
      ...GITHUB_READ_TOOL,
      name: 'long',
      description: '',
      parameters: z.object({
        items: z.array(
          z.discriminatedUnion('kind', [
            z.object({ kind: z.literal('a') }),
            z.object({ kind: z.literal('b'), why: z.string().describe('x'.repeat(length)) }),
          ]),
        ),
      }),
      // This tool can't be bound to anything; the check reads the declared parameters alone.
      bind: () => undefined,
    });
  // The boundary lies between the two lengths: 2,047 characters are accepted and 2,048 are
  // reported, with a path that goes through the array and the union member "b".
  assert.deepEqual(longDescriptions([...tools, described(2_047)]), []);
  assert.deepEqual(longDescriptions([described(2_048)]), ['long.items[].b.why']);
});

test('an answer past the whole length goes to a file that only this account reads', async () => {
  // "é" is one character in a string but two bytes in UTF-8, so the first answer would already be
  // too long if the limit counted bytes.
  const answer = (length: number) => boundTool({ ...GITHUB_READ_TOOL, run: async () => 'é'.repeat(length) });
  const [whole, long] = serveAnswerFiles(
    [answer(ANSWER_WHOLE_MAX_CHARACTERS), answer(ANSWER_WHOLE_MAX_CHARACTERS + 1)],
    join(folder, 'answers'),
  );
  const args = { path: '/repos' };
  assert.equal((await whole?.run(args, never))?.text.length, ANSWER_WHOLE_MAX_CHARACTERS);
  const words = (await long?.run(args, never))?.text ?? '';
  // The file's path is known only from the words of the answer, so a change to that sentence must
  // keep "is in" before a path without spaces.
  const file = /is in (\S+\.txt)/.exec(words)?.[1] ?? '';
  assert.equal(readFileSync(file, 'utf8').length, ANSWER_WHOLE_MAX_CHARACTERS + 1);
  // The mask drops the file type bits; 0o600 lets the owner read and write and gives others
  // nothing.
  assert.equal(statSync(file).mode & 0o777, 0o600);
});

test('a code-host read that never answers is tried twice', async () => {
  // Only setTimeout is mocked. settled waits on the real setImmediate and would hang if that were
  // mocked too.
  mock.timers.enable({ apis: ['setTimeout'] });
  try {
    const attempts: AbortSignal[] = [];
    const onGithubRead = (_: object, { signal }: CrewCall) => {
      attempts.push(signal);
      return new Promise<string>(() => {});
    };
    const [tool] = bindTools(tools, { onGithubRead });
    const answer = tool?.run({ path: '/repos' }, never);
    // The rejection is awaited from here on, before the clock moves; otherwise it could come while
    // nothing handles it.
    const failed = assert.rejects(async () => answer, /did not answer within 30 seconds, twice/);
    await settled();
    // Round one finds one attempt and lets its time run out; round two finds the second and does
    // the same, after which the call must fail.
    for (const expected of [1, 2]) {
      assert.equal(attempts.length, expected);
      mock.timers.tick(GITHUB_READ_ATTEMPT_MS);
      await settled();
    }
    await failed;
    // Running out of time also aborts the signal that the callback got, so the work behind an
    // attempt can stop.
    assert(attempts.every((signal) => signal.aborted));
  } finally {
    mock.timers.reset();
  }
});

test('an interrupted read is given up and not tried again', async () => {
  const call = new AbortController();
  let attempts = 0;
  const onGithubRead = () => {
    attempts += 1;
    return new Promise<string>(() => {});
  };
  const answer = bindTool(GITHUB_READ_TOOL, { onGithubRead })?.run({ path: '/repos' }, call.signal);
  // The abort comes while the first attempt is still pending, and its own reason is what the
  // caller must see.
  call.abort(new Error('interrupted'));
  await assert.rejects(async () => answer, /interrupted/);
  assert.equal(attempts, 1);
});

function settled(): Promise<void> {
  // setImmediate fires after the promise callbacks already queued have run, so the next attempt
  // can start before it is counted.
  return new Promise((resolve) => setImmediate(resolve));
}
