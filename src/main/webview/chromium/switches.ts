import { OWN_IDENTITY } from '../../../shared/codeNames.ts';

export interface SwitchOptions {
  readonly profile: string;
  readonly headless: boolean;
  /** As root the browser's sandbox can't start, and the browser refuses to run without being told so. */
  readonly asRoot: boolean;
  /** The person's own switches for the engine, such as one that names the display system. */
  readonly extra: readonly string[];
}

/** Reads and appends switches, the later of one name standing for all. */
interface CommandLine {
  getSwitchValue(name: string): string;
  appendSwitch(name: string, value: string): void;
}

/** What has no colour of its own yet is dark: otherwise a window is white until its page is drawn. */
export const DARK_SWITCH = '--force-dark-mode';

/**
 * Each sandboxed document gets a process of its own, and a frame can't take the keyboard by itself. The browser
 * keeps only the last switch of this name.
 */
const ENABLED_FEATURES = [
  'IsolateSandboxedIframes:grouping/per-document',
  'BlockingFocusWithoutUserActivation',
];

/** Switches the bounce-tracking store off and keeps what was switched off before. */
export function disableChromiumFeatures(commandLine: CommandLine): void {
  appendToSwitch(commandLine, 'disable-features', 'DIPS', ',');
}

/** The first error that a page makes would have all of its script parsed again, for the places that the error names. */
function keepSourcePositions(commandLine: CommandLine): void {
  appendToSwitch(commandLine, 'js-flags', '--no-enable-lazy-source-positions', ' ');
}

/** The browser keeps only the last switch of a name: this one holds what the others did. */
function appendToSwitch(commandLine: CommandLine, name: string, value: string, between: string): void {
  const before = commandLine.getSwitchValue(name);
  commandLine.appendSwitch(name, before ? `${before}${between}${value}` : value);
}

export function browserSwitches({ profile, headless, asRoot, extra }: SwitchOptions): readonly string[] {
  const switches = [...extra];
  const commandLine: CommandLine = {
    getSwitchValue: (name) =>
      switches.findLast((each) => each.startsWith(`--${name}=`))?.slice(name.length + 3) ?? '',
    appendSwitch: (name, value) => switches.push(`--${name}=${value}`),
  };
  disableChromiumFeatures(commandLine);
  keepSourcePositions(commandLine);
  return [
    '--remote-debugging-pipe',
    `--user-data-dir=${profile}`,
    `--class=${OWN_IDENTITY.name}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--password-store=basic',
    '--use-mock-keychain',
    '--hide-crash-restore-bubble',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-extensions',
    '--disable-sync',
    // The program answers whatever pages ask for: nothing that runs in them reaches the network past it.
    '--host-resolver-rules=MAP * ~NOTFOUND',
    ...(headless ? ['--headless'] : []),
    // Without it the browser warns of the rules above, in a bar across each window.
    '--test-type',
    ...(asRoot ? ['--no-sandbox'] : []),
    ...switches,
    `--enable-features=${ENABLED_FEATURES.join(',')}`,
  ];
}
