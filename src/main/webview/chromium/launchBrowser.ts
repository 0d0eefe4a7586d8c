import { type ChildProcess, spawn } from 'node:child_process';
import type { WindowSize } from '../webview.ts';
import { readingAnyFileName } from './fileNames.ts';
import { findBrowser } from './find.ts';
import { placeOf, prepareProfile } from './profile.ts';
import { browserSwitches, DARK_SWITCH } from './switches.ts';

export interface LaunchOptions {
  readonly profile: string;
  readonly env: NodeJS.ProcessEnv;
  readonly platform: NodeJS.Platform;
  readonly switches: readonly string[];
  readonly headless: boolean;
}

/** A browser's process, with its first window on the way. */
export interface LaunchedBrowser {
  readonly program: string;
  readonly switches: readonly string[];
  readonly child: ChildProcess;
  /** Of the empty document that the window begins with. */
  readonly address: string;
  /** The names of the windows whose size and place the browser remembers. */
  readonly placedWindows: ReadonlySet<string>;
}

/**
 * Starts the browser's process with an empty window at a `blankAddress`, or answers null where none is installed. The size
 * is for a window that the person has not sized yet. It loads next to nothing, so that a program can call it before it
 * loads itself.
 */
export function launchBrowser(
  options: LaunchOptions,
  address: string,
  size?: WindowSize,
): LaunchedBrowser | null {
  const { env, platform, profile, headless, switches: extra } = options;
  const program = findBrowser(env, platform);
  if (!program) return null;
  const placedWindows = prepareProfile(profile);
  const asRoot = process.getuid?.() === 0 && platform === 'linux';
  const switches = browserSwitches({ profile, headless, asRoot, extra });
  // Sized later, the window would jump before the person's eyes.
  const sized =
    size && !placedWindows.has(placeOf(address)) ? [`--window-size=${size.width},${size.height}`] : [];
  // In a process group of its own, since Ctrl-C in a terminal is for this process to act on.
  const child = spawn(program, [...switches, ...sized, `--app=${address}`], {
    env: readingAnyFileName(env),
    detached: true,
    windowsHide: false,
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
  });
  // Whoever takes the browser over sees a failed start by its missing process number.
  child.on('error', () => {});
  return { program, switches, child, address, placedWindows };
}

/** What a window is filled with before its page: the ground of the theme that it begins in. */
const GROUNDS = { dark: '#05070d', light: '#eef1f7' } as const;

/**
 * What a window holds before its page: its title, on the ground of its theme. The browser remembers the window's size and
 * place by this up to the `?`, so the ground stands behind that, and encoded, as the browser tells it.
 */
export function blankAddress(
  title: string,
  kind: 'window' | 'box',
  switches: readonly string[] = [],
): string {
  const ground = switches.includes(DARK_SWITCH) ? GROUNDS.dark : GROUNDS.light;
  const body = encodeURIComponent(`--><body bgcolor=${ground}>`);
  return `data:text/html,<title>${encodeURIComponent(title)}</title>${kind === 'box' ? '<form>' : ''}<!--?${body}`;
}
