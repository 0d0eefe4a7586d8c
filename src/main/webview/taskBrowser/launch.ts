import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { readlink } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { setTimeout as after } from 'node:timers/promises';
import { promisify } from 'node:util';
import type { BrowserProxy } from '../../../shared/browser/engine.ts';
import { readingAnyFileName } from '../chromium/fileNames.ts';
import { prepareProfile } from '../chromium/profile.ts';

export interface TaskBrowserLaunch {
  readonly program: string;
  readonly profile: string;
  readonly env: NodeJS.ProcessEnv;
  readonly platform: NodeJS.Platform;
  readonly headless: boolean;
  /** Of pages in the profile itself. Those of a context have one of their own. */
  readonly proxy?: Pick<BrowserProxy, 'host' | 'port'> | undefined;
}

/** Pages may otherwise have addresses loaded ahead of time, which no command of the protocol can stop. */
const NO_PRELOADING = { net: { network_prediction_options: 2 } } as const;

/**
 * What the browser sends by itself, so that no page is asked about it: form filling tells its maker of each form, and the
 * others ask whatever address a page names.
 */
const UNASKED_FEATURES = [
  'AutofillServerCommunication',
  'FedCm',
  'WebPayments',
  'Reporting',
  'NetworkErrorLogging',
];
const UNASKED_PAGE_FEATURES = ['AdInterestGroupAPI', 'AttributionReporting'];
/** A page from the memory would come back without its frames. */
const DISABLED_FEATURES = [...UNASKED_FEATURES, 'BackForwardCache', 'DIPS', 'Translate'];

const VERSION_LIMIT_MS = 30_000;
const LEAVE_LIMIT_MS = 15_000;
const LOOK_EVERY_MS = 50;

/** Starts a browser without a page. It ends with this process, whose end of the pipe it reads. */
export async function launchTaskBrowser(launch: TaskBrowserLaunch): Promise<ChildProcess> {
  const { program, profile, platform, headless } = launch;
  const env = readingAnyFileName(launch.env);
  await leftBy(profile);
  prepareProfile(profile, NO_PRELOADING);
  const agent = headless ? await agentOf(program, env, platform) : undefined;
  const asRoot = process.getuid?.() === 0 && platform === 'linux';
  const child = spawn(program, taskBrowserSwitches({ ...launch, agent, asRoot }), {
    env,
    // In a process group of its own: a signal from a terminal would lose a sign-in that was just made.
    detached: true,
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  });
  // Whoever waits for the browser's first answer sees a failed start by the end of its pipe.
  child.on('error', () => {});
  return child;
}

export function taskBrowserSwitches({
  profile,
  headless,
  asRoot,
  agent,
  proxy,
}: Pick<TaskBrowserLaunch, 'profile' | 'headless' | 'proxy'> & {
  readonly asRoot: boolean;
  readonly agent?: string | undefined;
}): readonly string[] {
  return [
    '--remote-debugging-pipe',
    `--user-data-dir=${profile}`,
    '--no-startup-window',
    '--no-first-run',
    '--no-default-browser-check',
    '--password-store=basic',
    '--use-mock-keychain',
    '--hide-crash-restore-bubble',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-extensions',
    '--disable-sync',
    '--disable-quic',
    // Whatever doesn't go through the guard goes nowhere.
    '--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1',
    '--webrtc-ip-handling-policy=disable_non_proxied_udp',
    `--disable-blink-features=${['AutomationControlled', ...UNASKED_PAGE_FEATURES].join(',')}`,
    `--disable-features=${DISABLED_FEATURES.join(',')}`,
    ...(proxy ? [`--proxy-server=${proxy.host}:${proxy.port}`, '--proxy-bypass-list=<-loopback>'] : []),
    ...(headless ? ['--headless'] : []),
    ...(agent === undefined ? [] : [`--user-agent=${agent}`]),
    // Without it the browser warns of the switches above, in a bar across each window.
    '--test-type',
    ...(asRoot ? ['--no-sandbox'] : []),
  ];
}

/** The major version in what a browser says of itself: "Chrome/157.0.8103.51" or "Chromium 156.0.8078.159 built on …". */
export function chromeMajor(product: string): number | undefined {
  const [, major] = /\b(?:Chrome|Chromium|Edg|Edge)[/ ](\d+)\./.exec(product) ?? [];
  return major === undefined ? undefined : Number(major);
}

/** After a killed app its browser still writes what it holds, and two at once would spoil the profile. */
async function leftBy(profile: string): Promise<void> {
  const holder = await readlink(join(profile, 'SingletonLock')).catch(() => '');
  const [, host, pid] = /^(.*)-(\d+)$/.exec(holder) ?? [];
  if (host !== hostname()) return;
  const end = Date.now() + LEAVE_LIMIT_MS;
  while (isAlive(Number(pid)) && Date.now() < end) await after(LOOK_EVERY_MS);
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

const AGENT_SYSTEMS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'Macintosh; Intel Mac OS X 10_15_7',
  win32: 'Windows NT 10.0; Win64; x64',
};

/** What the browser would say of itself with a window. Without one it calls itself headless, and sites turn it away. */
async function agentOf(
  program: string,
  env: NodeJS.ProcessEnv,
  platform: NodeJS.Platform,
): Promise<string | undefined> {
  const { stdout } = await promisify(execFile)(program, ['--version'], { env, timeout: VERSION_LIMIT_MS });
  const major = chromeMajor(stdout);
  if (major === undefined) return undefined;
  const system = AGENT_SYSTEMS[platform] ?? 'X11; Linux x86_64';
  return `Mozilla/5.0 (${system}) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${major}.0.0.0 Safari/537.36`;
}
