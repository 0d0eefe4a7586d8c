/*
 * Feeds a very large number into each tool and channel whose schema takes one, then starts the app
 * again on the same folder and reads from it. The tools are called through a model answer built
 * from the request's own tool list, the channels by direct dispatch. Calls may be refused; what
 * counts is that nothing they stored stops the second start or a listing. Schemas are turned into
 * arguments by `withNumbers`, which leaves out those without a number.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { z } from 'zod';
import { AWAITED_CHANNELS } from '../src/core/dispatcher/awaitedChannels.ts';
import { CORE_INVOKE_CHANNELS, invokeContract } from '../src/shared/ipc.ts';
import { repositoriesFolder, repository } from './standins/gitRepos.ts';
import { ModelServer } from './standins/modelServer.ts';
import { type JsonSchema, samplesOf } from './standins/schemaSamples.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { testFolder } from './standins/testCore.ts';

const projects = repositoriesFolder();
/** Beyond what JavaScript holds exactly, and within what SQLite keeps as a whole number. */
const LARGEST = 1e16;

/** A tool's arguments, or a channel's. */
type Given = Readonly<Record<string, unknown>> & readonly unknown[];
/**
 * These channels are left out when the second app is read.
 */
const awaited: ReadonlySet<string> = new Set(AWAITED_CHANNELS);

test('the largest numbers that tools and channels take keep the app neither from starting nor from listing', async (t) => {
  const server = await ModelServer.start();
  t.after(() => server.close());
  const folder = testFolder(t);
  const home = await TalkingHome.start(folder, `${server.url}/v1`);
  t.after(() => home.core.dispose());
  const { repoRegistry, tasks, scheduler } = home.core.services;
  const project = repository(join(projects, 'tide'), { 'a.txt': 'a' });
  const { repo } = await repoRegistry.setup({ kind: 'adopt', path: project });
  const task = tasks.create({ id: 'tide-1', title: 'Look', prompt: 'Look', repoId: repo.id });
  const rule = scheduler.create({ kind: 'every', minutes: 60 }, 'Look again');
  // Real ids of three kinds. Each schema is filled once with each of them as its text, so that
  // calls can reach a record that exists instead of failing on an unknown id.
  const known = [task.id, repo.id, rule.id];

  let calls = 0;
  server.answer(({ body }) => {
    const tools = toolsIn(body).flatMap(({ name, parameters }) =>
      known.flatMap((id) => withNumbers(parameters, id).map((args) => ({ name, args }))),
    );
    // Kept for the check below, without which the test would pass even if no tool had been called.
    calls = tools.length;
    return { calls: tools };
  });
  await home.say('Go ahead');
  await home.turnsEnded(1);
  for (const channel of CORE_INVOKE_CHANNELS) {
    // `input` describes what a caller sends, before any transform. `any` lets types that JSON
    // Schema cannot express through as open ones, where the conversion would otherwise throw.
    const shape = z.toJSONSchema(invokeContract[channel].request, { io: 'input', unrepresentable: 'any' });
    for (const args of known.flatMap((id) => withNumbers(shape, id))) {
      // A refusal is a fine outcome here, so it is swallowed.
      await home.core.dispatch(channel, args).catch(() => {});
    }
  }
  await home.core.dispose();
  assert.ok(calls > 10);

  // The start is a check in itself, as it has to cope with whatever the calls left in the folder.
  const again = await TalkingHome.start(folder);
  t.after(() => again.core.dispose());
  for (const channel of CORE_INVOKE_CHANNELS) {
    const { request, effect } = invokeContract[channel];
    // Keeps the channels that only read and that accept an empty argument list, since there is
    // nothing to pass them.
    if (effect !== 'read' || awaited.has(channel) || !request.safeParse([]).success) continue;
    await assert.doesNotReject(again.core.dispatch(channel, []), channel);
  }
});

function toolsIn(
  body: Readonly<Record<string, unknown>>,
): readonly { name: string; parameters: JsonSchema }[] {
  // Throws when the request body has another form, so a changed format cannot pass as an empty
  // list of tools.
  const tools = z.array(z.object({ function: z.object({ name: z.string(), parameters: z.any() }) }));
  return tools.parse(body.tools).map((tool) => tool.function);
}

/** What fits a schema with the largest number in each place that takes one, and as little else as may be. */
function withNumbers(schema: JsonSchema, text: string): readonly Given[] {
  return takesNumber(schema)
    ? (samplesOf(schema, { text, number: LARGEST, wants: takesNumber }) as Given[])
    : [];
}

function takesNumber(schema: unknown): boolean {
  // Searches the schema as text and so finds a number at any depth, for instance in
  // `{"type":"object","properties":{"n":{"type":"integer"}}}`.
  return /"type":"(?:number|integer)"/.test(JSON.stringify(schema));
}
