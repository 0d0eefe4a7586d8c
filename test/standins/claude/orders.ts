import { appendFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/** What a test can tell the stand-in client to do from its next start on. */
export interface Orders {
  readonly version?: string;
  /** Ends at its start with these words and the exit code 1. */
  readonly failsToStart?: string;
  /** Starts, and never says a word, not even its version. */
  readonly saysNothing?: boolean;
  /** Writes down what was said only as it ends, so that nothing is left of it when it is killed. */
  readonly writesAtEnd?: boolean;
  /** What it lists when a program asks for its models. */
  readonly models?: readonly { readonly value: string; readonly displayName: string }[];
  /** Never answers an interrupt. */
  readonly ignoresInterrupts?: boolean;
  /** Runs on after its input ended. */
  readonly ignoresEnd?: boolean;
  /** Goes on with the totals of a resumed conversation, as newer clients do. */
  readonly countsOn?: boolean;
  /** What "auth status" prints in place of the truth. */
  readonly status?: string;
  /** What "auth login" refuses with. */
  readonly refusesLogin?: string;
  /** "auth login" opens a browser, which runs on and keeps the client's output open. */
  readonly opensBrowser?: boolean;
  /** "auth login" prints a link and takes this code alone. */
  readonly loginCode?: string;
}

/** One start of the client, as it saw itself. */
export interface Launch {
  readonly pid: number;
  readonly args: readonly string[];
  readonly cwd: string;
  readonly env: Readonly<Record<string, string>>;
}

const ORDERS = 'orders.json';
const LAUNCHES = 'launches.jsonl';
const REQUESTS = 'requests.jsonl';
/** Names the process of the browser that a client opened. */
export const browserFile = (folder: string) => join(folder, 'browser');
export const ordersFile = (folder: string) => join(folder, ORDERS);

export function readOrders(folder: string): Orders {
  return JSON.parse(readFileSync(ordersFile(folder), 'utf8'));
}

export function noteLaunch(folder: string, launch: Launch): void {
  appendFileSync(join(folder, LAUNCHES), `${JSON.stringify(launch)}\n`);
}

export const readLaunches = (folder: string): readonly Launch[] => linesOf(join(folder, LAUNCHES));

/** A control request that the program which started the client sent it. */
export type Control = Readonly<Record<string, unknown>> & { readonly subtype: string };

export function noteControl(folder: string, request: Control): void {
  appendFileSync(join(folder, REQUESTS), `${JSON.stringify(request)}\n`);
}

export const readControls = (folder: string): readonly Control[] => linesOf(join(folder, REQUESTS));

function linesOf<Line>(path: string): readonly Line[] {
  try {
    return readFileSync(path, 'utf8')
      .split('\n')
      .flatMap((line): Line[] => (line === '' ? [] : [JSON.parse(line)]));
  } catch {
    return [];
  }
}
