// `ambrovex-load-axi`: has a heavy run wait until this computer has room for it.

import { spawn } from 'node:child_process';
import { constants } from 'node:os';
import { setTimeout as wait } from 'node:timers/promises';
import type { ChannelReply } from '../shared/axi/channel.ts';
import { LOAD_COMMAND, type LoadAnswer, type LoadDemand, loadDemandSchema } from '../shared/records/load.ts';
import { askChannel } from './channelClient.ts';
import {
  InvalidUseError,
  type Printed,
  printAnswer,
  printError,
  readWords,
  runCommand,
} from './commandLine.ts';

const USAGE = `${LOAD_COMMAND} --cpu <processors> --memory <such as 4GB or 500MB> -- <program> [arguments]`;
const BYTES = { MB: 1024 ** 2, GB: 1024 ** 3 } as const;
const NOT_ANSWERED = 'The load request has not answered. No wrapped command started.';

await runCommand(USAGE, async () => {
  const words = readWords(process.argv.slice(2), ['cpu', 'memory']);
  const [program, ...args] = [...words.plain, ...words.rest];
  if (program === undefined) throw new InvalidUseError('Which program is to run?');
  const run = await admitted(demandIn(words.flag('cpu'), words.flag('memory')));
  return 'exitCode' in run ? run : { text: '', exitCode: await runWithin(run, program, args) };
});

function demandIn(cpu: string | undefined, memory: string | undefined): LoadDemand {
  const [, count, unit] = /^(\d+(?:\.\d+)?)(MB|GB)$/i.exec(memory ?? '') ?? [];
  const bytes = Number(count) * BYTES[unit?.toUpperCase() === 'GB' ? 'GB' : 'MB'];
  const { data } = loadDemandSchema.safeParse({ cpu: Number(cpu), memoryBytes: Math.ceil(bytes) });
  if (!data) throw new InvalidUseError('--cpu and --memory say what the run needs');
  return data;
}

/** Answers once the run may start, or what to print instead. What is told meanwhile stays out of the run's own output. */
async function admitted(demand: LoadDemand): Promise<LoadAnswer | Printed> {
  let run = await asked('load.claim', { pid: process.pid, demand });
  let told: string | undefined;
  while ('id' in run && run.state === 'waiting') {
    if (run.words !== told) process.stderr.write(printAnswer({ data: { waiting: run.words } }).text);
    told = run.words;
    await wait(run.againMs);
    run = await asked('load.read', { id: run.id });
  }
  return run;
}

/** The shell's time doesn't count here: a run that waits goes on as a background job. */
async function asked(op: string, input: Readonly<Record<string, unknown>>): Promise<LoadAnswer | Printed> {
  const { AMBROVEX_SHELL_STARTED_MS: _, ...env } = process.env;
  const reply: ChannelReply<{ data?: LoadAnswer; text?: string; refused?: 'refused' | 'invalid' }> =
    await askChannel('load', op, input, env);
  if (reply.kind === 'failed') return printError(reply.text, reply.code);
  if (reply.kind !== 'answer') return printError(NOT_ANSWERED, 'BUSY');
  const { data, ...refusal } = reply.answer;
  return data ?? printAnswer({ text: 'The load request was refused.', refused: 'refused', ...refusal });
}

/** Ends as the program does, whatever the line says of one that was quicker than its receipt. */
async function runWithin({ id }: LoadAnswer, program: string, args: readonly string[]): Promise<number> {
  const child = spawn(program, args, { stdio: 'inherit', env: { ...process.env, AMBROVEX_LOAD: id } });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => child.kill(signal));
  const { promise, resolve } = Promise.withResolvers<number>();
  child.on('error', (error) => {
    process.stderr.write(printError(`${program} did not start: ${error.message}`, 'FAILED').text);
    resolve(127);
  });
  child.on('exit', (code, signal) => resolve(code ?? 128 + (signal ? constants.signals[signal] : 0)));
  // Within another run it is that one's place, which its own program answers for.
  const isOuter = process.env.AMBROVEX_LOAD !== id;
  if (isOuter && child.pid !== undefined) await asked('load.receipt', { id, pid: child.pid });
  return promise;
}
