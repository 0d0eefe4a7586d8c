/*
 * Starts real cores on test folders and checks what a stop, a refused start or a sudden kill
 * leaves behind, and in what order pushes and answers come. Settings are changed and read back
 * through `dispatch`, and a later core on the same host shows what was saved. Tests that reach
 * into the database file do so while no core has it open. For the kill, a child process does the
 * writing, since the test's own process must live on to look at the result.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { damageRecord } from '../../test/standins/damagedRecord.ts';
import { testCore, testFolder, testHost } from '../../test/standins/testCore.ts';
import { currentLanguage } from '../shared/i18n/language.ts';
import type { CorePush } from './events.ts';
import { startCore } from './index.ts';
import { AppDatabase, DATABASE_FILE, DATABASE_VERSION, openDatabase } from './storage/database.ts';

test('what was changed is there after the next start, in the same process', async (t) => {
  const host = testHost(testFolder(t));
  const first = await testCore(t, host, { computerLanguage: 'ar' });
  assert.equal(currentLanguage(), 'en', 'a language that lacks words is not followed');
  assert.equal((await first.dispatch('amx:settings:keys:get', [])).saved.preset, 'vim');
  // The record is read first and spread into the change, so that only the theme and the language
  // differ from what was there.
  const look = await first.dispatch('amx:settings:appearance:get', []);
  await first.dispatch('amx:settings:appearance:set', [{ ...look, theme: 'light', language: 'ja' }]);
  assert.equal(currentLanguage(), 'ja');
  await first.dispatch('amx:settings:summary-point:set', [200_000]);
  // Two calls at once must both resolve: stopping twice is no error, while a dispatch after it is.
  await Promise.all([first.dispose(), first.dispose()]);
  await assert.rejects(first.dispatch('amx:settings:appearance:get', []), /has stopped/);

  const second = await testCore(t, host, { computerLanguage: 'ar' });
  assert.equal(currentLanguage(), 'ja', 'the saved choice wins over the computer');
  assert.equal((await second.dispatch('amx:settings:appearance:get', [])).theme, 'light');
  assert.equal((await second.dispatch('amx:settings:summary-point:get', [])).point, 200_000);
});

test('saved data of a newer version is refused, and nothing is made or left open', async (t) => {
  const folder = testFolder(t);
  openDatabase(folder).close();
  const db = new AppDatabase(join(folder, DATABASE_FILE));
  db.exec(`INSERT INTO schema_migrations (version) VALUES (${DATABASE_VERSION + 1})`);
  db.close();
  // Listed after the close, so that any file a refused start adds or leaves behind shows up as a
  // difference in names.
  const before = readdirSync(folder);
  const keychain = {
    // Being asked throws an assertion error, whose code isn't the one expected below.
    findGenericPassword: () => assert.fail('the keychain was asked'),
    readGenericPassword: () => assert.fail('the keychain was asked'),
  };
  await assert.rejects(startCore(testHost(folder, { keychain })), { code: 'unsupported-saved-data' });
  assert.deepEqual(readdirSync(folder), before);
});

test('damage that a start comes upon is told as such, and nothing stays open', async (t) => {
  const host = testHost(testFolder(t));
  const folder = host.app.userDataDir;
  await (await startCore(host)).dispose();
  for (const part of ['schema_migrations', 'inbox', 'cards_open']) {
    // Taken before the damage and written back at the end of the round, so that each start meets
    // one damaged part only.
    const whole = readFileSync(join(folder, DATABASE_FILE));
    damageRecord(folder, part);
    const start = startCore(host);
    // Should a start succeed against expectation, its core is still stopped; the expected
    // rejection is swallowed here.
    t.after(() => start.then((core) => core.dispose()).catch(() => {}));
    const refusal = { code: 'unsupported-saved-data', message: /steerwright\.db is damaged/ };
    await assert.rejects(start, refusal, part);
    writeFileSync(join(folder, DATABASE_FILE), whole);
  }
  await (await startCore(host)).dispose();
});

test('a process killed while it writes loses nothing that it had answered', async (t) => {
  const host = testHost(testFolder(t));
  for (let round = 0; round < 3; round += 1) {
    const { answered, tried } = await writeUntilKilled(host.app.userDataDir);
    const core = await startCore(host);
    const { washStrength } = await core.dispatch('amx:settings:appearance:get', []);
    const { collapsedPanels } = await core.dispatch('amx:settings:layout:get', []);
    await core.dispose();
    assert(answered > 0);
    // The kill can fall between saving and printing, so after a last printed 137 both 37 and 38
    // are right. Remainders run from 0 to 99, so -1 for a missing value never matches.
    assert([answered % 100, tried % 100].includes(washStrength ?? -1), `${washStrength} after ${answered}`);
    assert.equal(Object.keys(collapsedPanels).length, 3, 'a record is whole');
  }
});

/** Has a core in a process of its own change settings as fast as it can, and kills it without warning. */
async function writeUntilKilled(
  folder: string,
): Promise<{ readonly answered: number; readonly tried: number }> {
  // Code given by `-e` has no place of its own to resolve relative imports from, so the addresses
  // are resolved here and put in as quoted strings.
  const source = `
    const { startCore } = await import(${JSON.stringify(import.meta.resolve('./index.ts'))});
    const { testHost } = await import(${JSON.stringify(import.meta.resolve('../../test/standins/testCore.ts'))});
    const core = await startCore(testHost(${JSON.stringify(folder)}));
    for (let count = 1; ; count += 1) {
      const panels = { now: count % 2 === 0, activity: true, knowledge: count % 3 === 0 };
      await core.dispatch('amx:settings:layout:set', [{ collapsedPanels: panels }]);
      await core.dispatch('amx:settings:appearance:set', [{ theme: 'dark', washStrength: count % 100 }]);
      process.stdout.write(count + '\\n');
    }`;
  const child = spawn(process.execPath, ['--input-type=module', '-e', source], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  let printed = '';
  child.stdout.on('data', (text) => {
    printed += text;
    // Fifteen line ends split into sixteen pieces, so the kill comes after at least fifteen
    // answered rounds.
    if (printed.split('\n').length > 15) child.kill('SIGKILL');
  });
  // `close` waits for the output to end, unlike `exit`, so numbers still in the pipe count too.
  // With nothing printed, `answered` becomes 0 and the test fails.
  await new Promise((resolve) => child.on('close', resolve));
  const answered = Number(printed.trimEnd().split('\n').at(-1));
  return { answered, tried: answered + 1 };
}

test('an answer comes after the pushes that its change caused', async (t) => {
  const core = await testCore(t);
  const heard: (CorePush[0] | 'answer')[] = [];
  const hear = (...push: CorePush) => {
    if (push[0] !== 'amx:event' || push[1].type !== 'task_changed') heard.push(push[0]);
  };
  const stop = core.events.subscribe(hear);
  core.events.subscribe((...push) => hear(...push));
  await core.dispatch('amx:settings:dictation:set', [{ enabled: false, key: 'F8' }]);
  heard.push('answer');
  stop();
  await core.dispatch('amx:settings:dictation:set', [{ enabled: true, key: 'F8' }]);
  const change = ['amx:settings:dictation', 'amx:event'];
  // While both listeners are there each push is heard twice before the next one; after `stop` only
  // the second listener hears the change.
  assert.deepEqual(heard, [...change.flatMap((channel) => [channel, channel]), 'answer', ...change]);
});
