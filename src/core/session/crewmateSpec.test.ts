/*
 * Checks how the two halves of a crewmate's spec are joined. The first test sends the said half
 * through JSON and its schema before the join, as if it had crossed to another computer. The
 * second keeps one spec and changes the captain's choice between two calls of its `compaction`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { z } from 'zod';
import { type SaidCrewmate, saidCrewmateSchema } from '../../shared/records/saidCrewmate.ts';
import type { SummaryPoint } from '../../shared/records/summaryPoint.ts';
import { boundTool } from '../tools/boundTool.ts';
import { type CrewmateHere, crewmateSpecOf } from './crewmateSpec.ts';

const words = { label: '', description: '', parameters: z.object({}), run: async () => '' };
const here: CrewmateHere = {
  binding: { backend: 'claude', accountId: 'here' },
  cwd: '/copy',
  shell: { env: {}, path: [] },
  commands: { run: () => assert.fail() },
  sessionsDir: '/sessions',
  answersDir: '/answers',
  tools: ['report', 'tasks'].map((name) => boundTool({ ...words, name })),
  instructions: "The person's own words.",
};
const said: SaidCrewmate = {
  backend: 'claude',
  model: { provider: 'anthropic', id: 'sonnet' },
  thinking: { level: 'high' },
  instructions: 'Work.',
  tools: ['report'],
  summaryPoint: 200_000,
};

test('a crewmate is told the same wherever its conversation is held, and has there what was said and no more', () => {
  const crossed = saidCrewmateSchema.parse(JSON.parse(JSON.stringify(said)));
  assert.deepEqual(crossed, said);
  const spec = crewmateSpecOf('t1', crossed, here);
  assert.equal(spec.instructions.base, "Work.\n\nThe person's own words.");
  assert.deepEqual(
    spec.tools.map(({ name }) => name),
    ['report'],
  );
  // `here` has no `summaryPoint`, so the 200_000 that was said decides.
  assert.deepEqual(spec.compaction?.(), { maxContextTokens: 200_000 });
});

test("at home the captain's newest choice of a summary point holds from the next prompt on", () => {
  let point: SummaryPoint = 'model';
  const { compaction } = crewmateSpecOf('t1', said, { ...here, summaryPoint: () => point });
  assert.deepEqual(compaction?.(), {});
  // The spec isn't built again: `compaction` asks `here.summaryPoint` at each call, so the same
  // function gives {} for 'model' and then a limit of 100_000. The 200_000 in `said` doesn't count
  // here.
  point = 100_000;
  assert.deepEqual(compaction?.(), { maxContextTokens: 100_000 });
});
