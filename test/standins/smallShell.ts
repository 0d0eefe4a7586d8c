import { execFileSync, spawn } from 'node:child_process';
import { mkdtempSync, openSync, readFileSync, readSync, rmSync, writeFileSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * Starts programs for a test and waits for them. A test's own process is large, and the system copies its tables of memory
 * for each program that it starts, which takes longer than git does: so a shell starts them, which is small.
 */
class SmallShell {
  #open: { readonly folder: string; readonly asks: number; readonly answers: number } | undefined;

  /** Answers what the program prints; throws with its code and its complaints when it fails. */
  run(command: readonly string[]): string {
    this.#open ??= begin();
    const { folder, asks, answers } = this.#open;
    const env = Object.entries(process.env).map(([name, value]) => `${name}=${value}`);
    writeFileSync(join(folder, 'command'), `exec env -i ${[...env, ...command].map(shellWord).join(' ')}\n`);
    writeSync(asks, '\n');
    const answer = Buffer.alloc(8);
    const status = Number(answer.toString('utf8', 0, readSync(answers, answer)));
    const [stdout, stderr] = ['out', 'complaints'].map((name) => readFileSync(join(folder, name), 'utf8'));
    if (status === 0) return stdout ?? '';
    throw Object.assign(new Error(`Command failed: ${command.join(' ')}\n${stderr}`), {
      status,
      stdout,
      stderr,
    });
  }
}

export const smallShell = new SmallShell();

function shellWord(word: string): string {
  return `'${word.replaceAll("'", "'\\''")}'`;
}

function begin() {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-shell-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  execFileSync('mkfifo', [join(folder, 'asks'), join(folder, 'answers')]);
  // It ends with this process, whose end closes what it reads.
  const loop = 'while read -r _; do sh ./command </dev/null >out 2>complaints; echo $?; done <asks >answers';
  spawn('sh', ['-c', loop], { cwd: folder, stdio: 'ignore' }).unref();
  return {
    folder,
    asks: openSync(join(folder, 'asks'), 'w'),
    answers: openSync(join(folder, 'answers'), 'r'),
  };
}
