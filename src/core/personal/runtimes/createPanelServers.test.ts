/*
 * Starts a real core on a test folder, places a panel with a server module in the personal
 * workspace and calls its actions through the app's own dispatch. It follows one panel through its
 * life: a working call, an exit, the refusal until a retry, and a removal after which the same
 * name starts afresh. The order matters, as each step needs the state that the one before it left.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { makePages } from '../../../../scripts/pages.ts';
import { write } from '../../../../test/standins/gitRepos.ts';
import { testCore, testFolder, testHost } from '../../../../test/standins/testCore.ts';
import { readFrameLib } from '../../../main/frames/frameLib.ts';

/**
 * `look` reports what the process sees: the names in its environment, whether the home folder has
 * entries, and whether a value imported from the contracts module is there. `leave` ends the
 * process in the middle of a call.
 */
const SERVER = `import { readdirSync } from 'node:fs';
import { type ServerModule, taskMovesOf } from '@ambrovex/contracts';

export default {
  actions: {
    look: (_input, { log }) => {
      log('looked');
      return { names: Object.keys(process.env).sort(), home: readdirSync(process.env.HOME ?? '').length > 0, kit: typeof taskMovesOf };
    },
    leave: () => process.exit(3),
  },
} satisfies ServerModule;`;

test("a panel's server finds the person's programs and files, and runs again after a retry", async (t) => {
  const folder = testFolder(t);
  // Set in the app's process, so that the check of names below fails if the panel's server
  // inherits the whole environment.
  process.env.AMBROVEX_TEST_SECRET = 'secret';
  const frameLib = readFrameLib(await makePages());
  const core = await testCore(t, testHost(folder, { frameLib }));
  const { personalWorkspace, personalExtensions, paths } = core.services;
  await personalWorkspace.seed();
  const files = {
    'panel.tsx': 'export default () => null;',
    'server.ts': SERVER,
    'manifest.json': '{ "api": 2 }',
  };
  const place = async () => {
    for (const [name, text] of Object.entries(files)) {
      write(join(paths.personalWorkspaceDir, 'scout', name), text);
    }
    await personalExtensions.refresh();
  };
  await place();
  const call = (action: string) => core.dispatch('amx:plugins:invoke', [{ extensionId: 'scout', action }]);
  const looked = await call('look');
  assert.ok(looked.ok, JSON.stringify(looked));
  const { names, home, kit } = Object(looked.result);
  assert.deepEqual([home, kit], [true, 'function']);
  // Only names beyond the expected ones are left, so a computer that lacks some of them, such as
  // LANGUAGE, passes as well.
  assert.deepEqual(
    names.filter((name: string) => !/^(?:PATH|HOME|LANG|LANGUAGE|LC_\w+|AMBROVEX_AGENT)$/.test(name)),
    [],
  );

  const left = await call('leave');
  assert.match(left.ok ? '' : left.error, /ended on its own/);
  // A function, because the snapshot has to be read anew after the retry.
  const stopped = () => personalExtensions.snapshot.extensions[0]?.stopped;
  assert.equal(stopped()?.reason, 'exited');
  // After an exit the next call fails and asks for a retry instead of quietly starting the server
  // again.
  const held = await call('look');
  assert.match(held.ok ? '' : held.error, /Retry/);
  assert.equal(await personalExtensions.retry('scout'), true);
  assert.deepEqual([stopped(), (await call('look')).ok], [undefined, true]);

  // Stops the panel once more, so that the removal has a stop to forget.
  await call('leave');
  await personalExtensions.remove('scout');
  await place();
  assert.equal((await call('look')).ok, true, 'a new panel of that name is no stopped one');

  // Disposing waits for the log to be written; read any sooner, the file could lack the line.
  await core.dispose();
  assert.match(readFileSync(join(folder, 'panels.log'), 'utf8'), /Z personal scout: looked\n/);
});
