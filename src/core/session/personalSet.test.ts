/*
 * Checks how single files are read for the personal set and how the set as a whole is put together
 * and dated. Both tests work on real files in a temporary folder, with links that lead out of it.
 * The second keeps the clock, the permission and the saved version in plain variables and changes
 * them between reads, so the order of its steps matters.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { ownFile } from './ownFile.ts';
import { HomePersonalSet, type PersonalVersion } from './personalSet.ts';

function world(t: TestContext) {
  const folder = testFolder(t);
  const write = (path: string, text: string) => {
    const place = join(folder, path);
    mkdirSync(dirname(place), { recursive: true });
    writeFileSync(place, text);
    return place;
  };
  return { folder, write };
}

test('a listed file is read only while it is that file, inside its folder', async (t) => {
  const { folder, write } = world(t);
  write('secret', 'key');
  chmodSync(write('plugin/run', 'go'), 0o755);
  symlinkSync(join(folder, 'secret'), join(folder, 'plugin', 'link'));
  const plugin = join(folder, 'plugin');
  const { data, mode } = await ownFile(plugin, 'run', 2);
  assert.deepEqual([data.toString(), mode & 0o777], ['go', 0o755]);
  // The file has 2 bytes, so a listed size on either side of that is refused.
  for (const size of [1, 3]) await assert.rejects(ownFile(plugin, 'run', size), /no longer the file/);
  // The secret is 3 bytes long, so the size would fit and the place is the sole reason to refuse.
  for (const path of ['link', '../secret']) await assert.rejects(ownFile(plugin, path, 3), /leads out/);
});

test("the home's set holds what the person allows, and keeps its date while it stays the same", async (t) => {
  const { folder, write } = world(t);
  write('home/AGENTS.md', 'Use tabs.');
  write('home/.agents/skills/release/SKILL.md', 'Steps.');
  chmodSync(write('formatter/bin/run', 'go'), 0o755);
  write('leaky/readme', 'Hello.');
  // One link out of the folder drops the whole plugin, so its harmless readme must be missing from
  // the set as well.
  symlinkSync(write('secret', 'key'), join(folder, 'leaky', 'link'));
  const clock = { now: 5 };
  const state: { isOn: boolean; saved: PersonalVersion | null } = { isOn: false, saved: null };
  const told: string[] = [];
  const set = new HomePersonalSet({
    now: () => clock.now,
    home: join(folder, 'home'),
    plugins: () => ['formatter', 'leaky'].map((name) => ({ name, dir: join(folder, name) })),
    enabled: () => state.isOn,
    saved: {
      get: () => state.saved,
      set: (version) => {
        state.saved = version;
      },
    },
    log: (line) => void told.push(line),
  });
  // This read already saves a version, that of the empty set, dated 5. The next one differs from
  // it and so takes the date 7.
  assert.deepEqual((await set.read()).files, []);
  state.isOn = true;
  clock.now = 7;
  const { files, version, since } = await set.read();
  // Instructions come first, then skills, then plugins. A skill from .agents is put under .claude,
  // and the right to run a file is kept.
  assert.deepEqual(
    files.map(({ path, data, exec }) => [path, data.toString(), exec]),
    [
      ['AGENTS.md', 'Use tabs.', false],
      ['.claude/skills/release/SKILL.md', 'Steps.', false],
      ['.claude/plugins/formatter/bin/run', 'go', true],
    ],
  );
  assert.match(told.join('\n'), /leaky is left out: link leads out of its folder/);
  clock.now = 9;
  const again = await set.read();
  // The clock stands at 9, but the same fingerprint brings back the saved date.
  assert.deepEqual([again.version, again.since, since], [version, 7, 7]);
  write('home/AGENTS.md', 'Use spaces.');
  assert.equal((await set.read()).since, 9);
});
