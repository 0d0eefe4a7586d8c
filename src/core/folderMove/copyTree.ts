import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { readLines } from '../common/lineReader.ts';
import { makeOwnerOnlyFolder } from '../common/ownerOnlyFile.ts';
import { readdir } from '../common/plainFs.ts';

export interface CopyOptions {
  readonly platform: NodeJS.Platform;
  /** Called for each file and folder; a clone shares the disk's space with what it was made of. */
  readonly done?: (cloned: boolean) => void;
  /** What lies at the top of the folder and isn't copied. */
  readonly without?: (name: string) => boolean;
  readonly signal?: AbortSignal | undefined;
}

/**
 * Copies what a folder holds into a new one, with exact times, which Node.js can't set. The system's own command does
 * that, and sees an app's archive as the file that it is. It rejects with the command's words, and with the code ENOSPC
 * where the disk is full.
 */
export async function copyTree(from: string, to: string, options: CopyOptions): Promise<void> {
  const { platform, done = () => {}, without = () => false, signal } = options;
  const names = (await readdir(from)).filter((name) => !without(name));
  makeOwnerOnlyFolder(to);
  if (names.length === 0) return;
  const clones = platform === 'darwin';
  const how = clones ? ['-Rpcv'] : ['-av'];
  const copier = spawn('/bin/cp', [...how, '--', ...names.map((name) => join(from, name)), to], {
    env: { LC_ALL: 'C' },
    stdio: ['ignore', 'pipe', 'pipe'],
    signal,
    killSignal: 'SIGKILL',
  });
  // One line for each, whatever its name holds.
  copier.stdout.on('data', (lines: Buffer) => {
    for (let end = lines.indexOf('\n'); end !== -1; end = lines.indexOf('\n', end + 1)) done(clones);
  });
  const complaints: string[] = [];
  readLines(copier.stderr, (line) => complaints.push(line));
  const { promise, resolve, reject } = Promise.withResolvers<number | null>();
  copier.on('error', (error) => reject(signal?.aborted ? signal.reason : error));
  copier.on('close', resolve);
  const code = await promise;
  signal?.throwIfAborted();
  if (code === 0) return;
  const words = complaints.join('\n').trim() || `The copy ended with code ${code}.`;
  throw Object.assign(new Error(words), /No space left/.test(words) && { code: 'ENOSPC' });
}
