/*
 * Holds the system prompt and the tools of a crewmate against the kind of work its task has. A
 * table gives each kind its shape, the tools it must be served and the phrases its prompt must
 * have; a task is created from each row and compared in both directions, so something extra fails
 * as much as something lacking. At the end the sign-in to the code host is taken away, and two
 * tasks without a repository show what remains.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildCrewmateSystemPrompt } from '../src/core/crew/spec/prompt.ts';
import { bindTools } from '../src/core/tools/crewmateTool.ts';
import { CREWMATE_TOOLS } from '../src/core/tools/crewmateTools.ts';
import type { WorkShape } from '../src/shared/records/workShape.ts';
import { mergingHome } from './standins/mergingHome.ts';

const HANDS_IN = ['prepare_change', 'show_merge_card'];
const HOSTED = [
  'check_change',
  'open_change',
  'github_read',
  'github_write',
  'read_workflow',
  'download_artifact',
];
/**
 * The hosted tools without check_change and open_change, for work that hands in no change of its
 * own.
 */
const READS_HOST = ['github_read', 'github_write', 'read_workflow', 'download_artifact'];

test('each kind of work is told only of what it hands in, with the tools for that', async (t) => {
  const { services, repo } = await mergingHome(t);
  const { tasks, forgeSignIns } = services;
  const part = { call: 1, hash: 'h', label: 'One' };
  const kinds: Readonly<
    Record<string, readonly [shape: WorkShape, tools: readonly string[], says: RegExp[]]>
  > = {
    change: [{}, [...HANDS_IN, ...HOSTED], [/Commit finished steps/, /push your branch/]],
    answer: [{ deliverable: 'answer' }, READS_HOST, []],
    review: [{ review_of: 'change' }, READS_HOST, []],
    operation: [{ deliverable: 'operation' }, READS_HOST, []],
    'in-folder': [{ in_folder: true }, READS_HOST, [/the project's own folder, where the user keeps it/]],
    part: [{ program_part: part }, HOSTED, [/Commit finished steps/]],
    reader: [{ deliverable: 'answer', unsafe_data_reader: true }, ['github_read', 'github_write'], []],
  };
  // The prompt is built from the very tools bound for the task, so both answers come from one
  // state. Tools outside the two lists are filtered out and don't affect the comparison.
  const told = (id: string) => {
    const task = tasks.graph.mustResolve(id);
    const tools = bindTools(CREWMATE_TOOLS, services.crewCallbacks(task));
    const names = tools.map(({ name }) => name);
    return {
      prompt: buildCrewmateSystemPrompt('pi', tools, task),
      tools: [...HANDS_IN, ...HOSTED].filter((name) => names.includes(name)),
    };
  };
  const all = [
    /Commit finished steps/,
    /push your branch/,
    /the project's own folder, where the user keeps it/,
  ];
  for (const [id, [shape, tools, says]] of Object.entries(kinds)) {
    tasks.create({ id, title: id, prompt: 'Do it.', repoId: repo.id, shape });
    const { prompt, tools: served } = told(id);
    // Sorted on both sides, so only which tools are served counts, not their order.
    assert.deepEqual([...served].sort(), [...tools].sort(), id);
    // Phrases that a row doesn't list must be absent: a part is told to commit its steps, but not
    // to push a branch. Matches come in the order of the list above, which the rows have to
    // follow.
    const said = all.filter((words) => words.test(prompt)).map(String);
    assert.deepEqual(said, says.map(String), id);
  }

  // Nothing of a code host where there is none.
  forgeSignIns.signOut('github.com');
  for (const [id, shape] of Object.entries({ alone: {}, stranger: kinds.reader?.[0] ?? {} })) {
    tasks.create({ id, title: id, prompt: 'Do it.', repoId: null, shape });
  }
  // With the empty shape that had all eight tools above, only the two for handing in are left.
  assert.deepEqual(told('alone').tools, HANDS_IN);
  assert.doesNotMatch(told('alone').prompt, /push your branch/);
  assert.deepEqual(told('stranger').tools, []);
});
