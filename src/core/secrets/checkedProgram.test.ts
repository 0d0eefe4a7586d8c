/*
 * Runs checkProgram on real scripts and binaries and pins two of its results: which commands count
 * as repeatable, and which bytes command() starts once the files behind a name have changed. A
 * case checks first, may then change files, and only afterwards asks for the command and disposes.
 * The last test follows commandLine through quoting and the drawing of invisible characters.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { copyFileSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { checkProgram } from './checkedProgram.ts';
import { commandLine } from './commandLine.ts';
import { UseInvalidatedError } from './secretRequests.ts';

test('only a run whose words say all that it does can be allowed for good', async (t) => {
  const folder = testFolder(t);
  // The folder comes before the computer's own PATH, so git, make and npm mean the stubs below.
  const searchPath = [folder, dirname(process.execPath), process.env.PATH].join(delimiter);
  const write = (name: string, text: string) => writeFileSync(join(folder, name), text, { mode: 0o700 });
  write('deploy.js', 'console.log(1)');
  write('deploy', '#!/bin/sh\nexit 0\n');
  // The shim has a "#!" line of its own, so a script behind it has an interpreter that is itself a
  // script, and repeats is false.
  write('shim', '#!/bin/sh\nexec sh "$@"\n');
  write('behind-shim', '#!/usr/bin/env shim\n');
  for (const name of ['git', 'make', 'npm']) write(name, '#!/bin/sh\n');
  // These are binaries without a "#!" line, so their names and arguments decide the result.
  for (const name of ['perl5.36.0', 'rules']) copyFileSync('/bin/true', join(folder, name));
  // This folder isn't on the search path, so a copied program from it can't show that its name is
  // true.
  mkdirSync(join(folder, 'own'));
  copyFileSync('/bin/true', join(folder, 'own/build'));
  write('own/behind-build', `#!${join(folder, 'own/build')}\n`);
  const cases: readonly (readonly [string, boolean])[] = [
    ['./deploy now', true],
    ['true', true],
    ['node deploy.js --all', true],
    // Another file than the checked one decides what these do.
    ['node --require ./other.js deploy.js', false],
    ['node -e 1', false],
    ['sh -c ./deploy', false],
    ['npm run deploy', false],
    ['make deploy', false],
    ['git push', false],
    ['env ./deploy', false],
    ['./behind-shim', false],
    ['perl5.36.0 -e 1', false],
    ['rules --all', true],
    ...['deploy.js', '-fdeploy.js', '--from=deploy.js', '@deploy.js', 'body=@deploy.js'].map(
      (file) => [`rules ${file}`, false] as const,
    ),
    // Nobody knows what a program is that a crewmate put there.
    ['own/build deploy', false],
    ['own/behind-build', false],
  ];
  for (const [words, repeats] of cases) {
    // The name begins a file name, so slashes have to go: "./deploy now" becomes "--deploy-now".
    const search = { searchPath, copies: join(folder, 'copies'), name: words.replace(/\W/g, '-') };
    const checked = await checkProgram(words.split(' '), folder, search);
    // A program that isn't found gives undefined, which fails a case that expects false too.
    assert.equal(checked?.repeats, repeats, words);
    await checked?.dispose();
  }
});

test('what was checked runs, whatever stands under its name by then', async (t) => {
  const folder = testFolder(t);
  const write = (name: string, word: string) =>
    writeFileSync(join(folder, name), `#!/bin/sh\necho ${word}\n`, { mode: 0o700 });
  write('one', 'checked');
  write('two', 'swapped');
  const link = join(folder, 'deploy');
  const said = async (swap: () => void) => {
    rmSync(link, { force: true });
    symlinkSync('one', link);
    write('one', 'checked');
    // The name "a" makes the program's copy "a-program", which the last step of this test
    // replaces.
    const search = { searchPath: '', copies: join(folder, 'copies'), name: 'a' };
    const checked = await checkProgram(['./deploy'], folder, search);
    // The swap has to fall between the check and command(), which picks the file to start.
    swap();
    const { file, args } = (await checked?.command()) ?? { file: '', args: [] };
    const words = execFileSync(file, args, { encoding: 'utf8', cwd: folder }).trim();
    await checked?.dispose();
    return words;
  };
  const swaps: readonly (() => void)[] = [
    () => {
      rmSync(link);
      symlinkSync('two', link);
    },
    () => write('one', 'swapped'),
    () => rmSync(join(folder, 'one')),
  ];
  for (const swap of swaps) assert.equal(await said(swap), 'checked');
  // The copy lies where any program of this account can write.
  const both = () => {
    // With the file and its copy both changed, nothing holds the checked bytes any more, so
    // command() has to throw before anything runs.
    write('one', 'swapped');
    rmSync(join(folder, 'copies', 'a-program'));
    write('copies/a-program', 'swapped');
  };
  await assert.rejects(said(both), UseInvalidatedError);
});

test('a card shows a command as it is, also what has no shape', () => {
  // The newline is 0x0a, drawn as 0x2400 + 0x0a, which is ␊. U+202E isn't below 0x20, so it is
  // spelled out as its code.
  assert.equal(commandLine(['rm', 'a\nb', 'x\u202egnp']), "rm 'a␊b' 'x\\u{202e}gnp'");
});
