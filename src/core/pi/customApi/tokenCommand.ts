import { hostEnv } from '../../processes/hostEnv.ts';
import { runProgram } from '../../processes/runProgram.ts';
import { CustomApiTokenError } from './customApiError.ts';
import { isHeaderValue, LONGEST_KEY } from './literalKey.ts';

const COMMAND_LIMIT_MS = 60_000;

/** A program that the captain approved, whose only output is the token of the moment. */
export interface TokenCommand {
  /** Run as a whole by the shell. */
  readonly command: string;
  readonly refreshSeconds: number;
}

/** The tokens of one transport. */
export interface CustomApiTokens {
  /** Whoever asks while the command runs shares its outcome. */
  current(): Promise<string>;
  /** The server took this one no more: nobody uses it again. */
  drop(token: string): void;
  isHeld(text: string): boolean;
}

export function createCustomApiTokens(
  { command, refreshSeconds }: TokenCommand,
  { now, closing }: { readonly now: () => number; readonly closing: AbortSignal },
): CustomApiTokens {
  let held: { readonly token: string; readonly at: number } | undefined;
  let running: Promise<string> | undefined;
  const obtain = async () => {
    const token = await printedToken(command, closing);
    held = { token, at: now() };
    return token;
  };
  return {
    async current() {
      if (held && now() - held.at < refreshSeconds * 1_000) return held.token;
      running ??= obtain().finally(() => {
        running = undefined;
      });
      return running;
    },
    drop(token) {
      if (held?.token === token) held = undefined;
    },
    isHeld: (text) => held?.token === text,
  };
}

/** What a failed run printed is neither told nor kept. */
async function printedToken(command: string, signal: AbortSignal): Promise<string> {
  const [program, ...args] =
    process.platform === 'win32' ? ['cmd.exe', '/d', '/s', '/c', command] : ['/bin/sh', '-c', command];
  try {
    const run = { program, args, env: hostEnv(), limitMs: COMMAND_LIMIT_MS, outputLimit: 4 * LONGEST_KEY };
    const { code, stdout } = await runProgram({ ...run, signal });
    const token = stdout.replace(/\r?\n$/, '');
    if (code === 0 && isHeaderValue(token)) return token;
  } catch {
    // It could not be started, or was ended.
  }
  throw new CustomApiTokenError();
}
