import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { readInstallerSignature } from './gitInstallerCheck.ts';

test("an installer's path reaches the signature check as it is, and no part of a command", async (t) => {
  const folder = testFolder(t);
  const shell = join(folder, 'powershell');
  const installer = `C:\\Users\\Kim's; Remove-Item x\\Git "new".exe`;
  const signature = (script: string) => {
    writeFileSync(shell, `#!${process.execPath}\n${script}`, { mode: 0o755 });
    return readInstallerSignature(installer, { PATH: '' }, shell);
  };
  const echo = `console.log(JSON.stringify({ status: String(process.argv.at(-1).includes('Remove-Item')),
    subject: process.env.AMBROVEX_GIT_SETUP }));`;
  assert.deepEqual(await signature(echo), { status: 'false', subject: installer });
  assert.deepEqual(await signature(`console.log('{"status":null}')`), { status: '', subject: '' });
  assert.equal(await signature(`console.log('no JSON')`), undefined);
  assert.equal(await readInstallerSignature(installer, {}, join(folder, 'none')), undefined);
});
