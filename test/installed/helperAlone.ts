/*
 * The install helper is started by itself with a package path, and each case ends the talk with it
 * differently. A readable package gets "ready", after which the helper waits on its stdin for a
 * word; this code never sends the whole word, so nothing may be installed. The last checks look
 * for anything the helper left on the disk.
 */
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, rmSync, symlinkSync } from 'node:fs';
import { INSTALL_HELPER, INSTALLING_MARK } from '../../src/main/installed/places.ts';
import { INSTALL_EXIT, INSTALL_WORD, WHEN_ASKED } from '../../src/main/installed/protocol.ts';
import { ended } from './throwawayMachine.ts';

/** What the helper does once the password was given, whoever asked it and however they end. */
export async function helperAlone(next: string): Promise<void> {
  const ask = async (file: string) => {
    const helper = spawn(INSTALL_HELPER, [WHEN_ASKED, file], { stdio: ['pipe', 'pipe', 'inherit'] });
    const [said] = await once(helper.stdout, 'data');
    return { helper, said: String(said).trim() };
  };
  const putOff = await ask(next);
  assert.equal(putOff.said, 'ready');
  putOff.helper.stdin.end();
  assert.equal(await ended(putOff.helper), INSTALL_EXIT.notWanted, 'a crash, or Update later');

  const cutOff = await ask(next);
  // All but the last character is sent before the pipe closes, so a beginning of the word must
  // count as no word.
  cutOff.helper.stdin.end(INSTALL_WORD.slice(0, -1));
  assert.equal(
    await ended(cutOff.helper),
    INSTALL_EXIT.notWanted,
    'an app that ended in the middle of its word',
  );

  const link = '/run/link.deb';
  symlinkSync(next, link);
  // These are a link to a good package, a device that never ends, a folder and a path with nothing
  // there. Each has to be turned down before "ready".
  for (const file of [link, '/dev/zero', '/run', '/run/none'])
    assert.equal((await ask(file)).said, 'unreadable');
  rmSync(link);
  assert.equal(existsSync(INSTALLING_MARK), false);
  const left = execFileSync('find', ['/var/cache', '-name', 'ambrovex-update-*'], { encoding: 'utf8' });
  assert.equal(left, '', 'no copy stays behind');
}
