/*
 * Runs `askLoginPath` against real shells whose start-up files are written into temporary homes,
 * and compares the record it gives with the one each case expects. It avoids `captureLoginPath`,
 * which would keep the first answer for the whole process. Cases can therefore run side by side,
 * each with a home of its own. The parsing of marked output is checked separately on plain
 * strings, without a shell.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { askLoginPath, type LoginPathCapture, parseMarkedPath, type ShellMode } from './loginPath.ts';

const MARK = '__AMBROVEX_LOGIN_PATH__';
/** Only a shell that hangs takes so long, also on a busy computer. */
const LIMIT_MS = 30_000;
/**
 * The hanging case waits this limit out in full, yet the login shell beside it must still answer
 * within the same time.
 */
const SHORT_LIMIT_MS = 5_000;

const SHELLS = [
  { name: 'bash', program: '/bin/bash', interactive: '.bashrc', login: '.bash_profile' },
  { name: 'zsh', program: '/usr/bin/zsh', interactive: '.zshrc', login: '.zprofile' },
] as const;

interface Case {
  readonly files: Readonly<Record<ShellMode, string>>;
  readonly limitMs?: number;
  /**
   * `first` stands for the whole list, since the machine's own start-up files may add other
   * folders; it is left out where no shell gave a path.
   */
  readonly expected: Omit<LoginPathCapture, 'entries'> & { readonly first?: string };
}

/**
 * In the last case one login file yields two misses: the interactive shell becomes `true` and
 * exits with 0 but no marks, so "unparsable", while the plain one exits with 1, so "exit".
 */
const CASES: Readonly<Record<string, Case>> = {
  'a noisy interactive file': {
    files: {
      interactive: [
        `printf '\\033]0;title\\007'; echo "Last login: today"; echo Welcome`,
        'PATH="/tools/node/bin:$PATH"',
        `trap 'echo Goodbye' EXIT`,
      ].join('\n'),
      login: 'echo hello',
    },
    expected: { source: 'interactive', first: '/tools/node/bin' },
  },
  'a program that keeps the output open': {
    files: { interactive: '(sleep 60 & echo $! > ~/sleeper); PATH="/tools/bin:$PATH"', login: '' },
    expected: { source: 'interactive', first: '/tools/bin' },
  },
  'an interactive file that hangs': {
    limitMs: SHORT_LIMIT_MS,
    files: { interactive: 'exec sleep 60', login: 'PATH="/login/bin:$PATH"' },
    expected: { source: 'login', first: '/login/bin', interactiveMiss: 'timeout' },
  },
  'an interactive file that fails': {
    files: { interactive: 'exit 7', login: 'PATH="/login/bin:$PATH"' },
    expected: { source: 'login', first: '/login/bin', interactiveMiss: 'exit' },
  },
  'no answer from either': {
    files: { interactive: '', login: 'case $- in *i*) exec true;; esac\nexit 1' },
    expected: { source: 'process', interactiveMiss: 'unparsable', loginMiss: 'exit' },
  },
};

const home = mkdtempSync(join(tmpdir(), 'ambrovex-shells-'));
after(() => rmSync(home, { recursive: true, force: true }));

for (const shell of SHELLS) {
  // Either false or the reason to skip. With CI set the test isn't skipped, so a missing shell
  // fails it.
  const missing = !existsSync(shell.program) && `${shell.name} is not installed on this machine`;
  test(`${shell.name} gives the search path`, { skip: !process.env.CI && missing }, async (t) => {
    assert(!missing, `${missing}, and the automatic tests need it`);
    await Promise.all(
      Object.entries(CASES).map(([name, { files, limitMs = LIMIT_MS, expected }]) =>
        t.test(name, async () => {
          const folder = join(home, shell.name, name);
          mkdirSync(folder, { recursive: true });
          // A login bash reads the interactive file only when the login one asks for it, as Debian's does.
          const asksForBoth = `\ncase $- in *i*) . "$HOME/${shell.interactive}";; esac`;
          // An interactive zsh reads its `.zshrc` unasked, so only bash needs the extra line.
          writeFileSync(join(folder, shell.login), files.login + (shell.name === 'bash' ? asksForBoth : ''));
          writeFileSync(join(folder, shell.interactive), files.interactive);
          const { entries, ...capture } = await askLoginPath(
            { HOME: folder, PATH: '/usr/bin:/bin', SHELL: shell.program },
            limitMs,
          );
          const [first] = entries;
          // The key is left out when there is no folder, because a strict comparison tells a
          // missing key from an undefined one.
          assert.deepEqual(first === undefined ? capture : { ...capture, first }, expected);
          assert(first === undefined || entries.includes('/usr/bin'));
          const sleeper = join(folder, 'sleeper');
          // The lookup answers without ending what a start-up file left running, so the test stops
          // that `sleep` by the number it wrote down.
          if (existsSync(sleeper)) process.kill(Number(readFileSync(sleeper, 'utf8')));
        }),
      ),
    );
  });
}

test('only a marked path with an absolute folder counts', () => {
  const noisy = `\u001b]0;title\u0007Welcome\n${MARK}/a/bin:/b/bin${MARK}\nBye ${MARK}`;
  assert.deepEqual(parseMarkedPath(noisy), ['/a/bin', '/b/bin']);
  assert.deepEqual(parseMarkedPath(`${MARK}relative:/a/bin${MARK}`), ['/a/bin']);
  // In turn: no marks, no absolute folder between them, no closing mark, and no output.
  for (const output of ['/usr/bin:/bin', `${MARK}relative${MARK}`, `${MARK}/a/bin`, '']) {
    assert.equal(parseMarkedPath(output), undefined);
  }
});
