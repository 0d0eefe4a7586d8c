import assert from 'node:assert/strict';
import type { ForgeApi } from '../../src/core/forge/api/forgeApi.ts';
import { guardWrite, isWork } from '../../src/core/forge/api/writeGuard.ts';

/** Method, path and body of a crewmate's raw write; the path goes on from the project's own. */
export type RawWrite = readonly [method: string, rest: string, body?: object];

/** Which raw writes to a project, whose default branch is "main", are refused before they leave. */
export async function checkRawWrites(
  api: Pick<ForgeApi, 'route' | 'writes'>,
  project: string,
  writes: {
    readonly refused: readonly RawWrite[];
    readonly sent: readonly RawWrite[];
    /** Those that wait for the captain. */
    readonly captains: readonly RawWrite[];
  },
): Promise<void> {
  const guard = {
    grammar: api.writes,
    defaultBranch: async () => 'main',
    holdWords: 'Only the card passes it.',
  };
  const write = async ([method, rest, body = {}]: RawWrite) => {
    const text = JSON.stringify(body);
    await guardWrite(api.route(method, project + rest, text.length), text, guard);
  };
  for (const call of writes.refused) {
    const message = /requires the merge card\..* cannot send it\. Only the card/;
    await assert.rejects(
      write(call),
      { failure: 'refused', beforeSend: true, message },
      JSON.stringify(call),
    );
  }
  const works = ([method, rest, body = {}]: RawWrite) => {
    const text = JSON.stringify(body);
    return isWork(api.route(method, project + rest, text.length), text, api.writes);
  };
  for (const call of writes.sent) {
    await write(call);
    assert.ok(works(call), JSON.stringify(call));
  }
  for (const call of writes.captains) assert.ok(!works(call), JSON.stringify(call));
}
