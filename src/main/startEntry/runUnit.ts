import { OWN_IDENTITY } from '../../shared/codeNames.ts';
import { OWN_DISPLAY_SWITCH } from '../run/ownDisplay.ts';

/** Tells a run which start entry started it. */
export const RUN_AGENT_ENV = 'AMBROVEX_RUN_AGENT';

/** What a unit of systemd says of the command run. */
export interface RunUnit {
  /** What starts this copy of the app. */
  readonly words: readonly string[];
  readonly switches: readonly string[];
  readonly env: Readonly<Record<string, string>>;
  readonly settings?: string | undefined;
}

const SETTINGS = '--settings';
const EXEC = 'ExecStart=';
const SETTINGS_REFUSED_EXIT = 78;

/**
 * The text of the unit. systemd starts the run again when it fails or asks for that, but not one that was stopped, nor one
 * whose settings file can't be used.
 */
export function bootUnit({ words, switches, env, settings }: RunUnit): string {
  const named = settings === undefined ? [] : [SETTINGS, settings];
  const command = [...words, OWN_DISPLAY_SWITCH, ...switches, 'run', ...named];
  return [
    '[Unit]',
    `Description=${OWN_IDENTITY.name}, without a window`,
    '',
    '[Service]',
    EXEC + command.map(unitWord).join(' '),
    'Restart=on-failure',
    `RestartPreventExitStatus=${SETTINGS_REFUSED_EXIT}`,
    ...Object.entries(env).map(([name, value]) => `Environment="${escaped(`${name}=${value}`)}"`),
    '',
    '[Install]',
    'WantedBy=default.target',
    '',
  ].join('\n');
}

/** A word of a command as systemd reads it back. */
export function unitWord(word: string): string {
  return `"${escaped(word).replaceAll('$', '$$$$')}"`;
}

/** The settings file that a unit names. */
export function settingsIn(unit: string): string | undefined {
  const line = unit.split('\n').find((one) => one.startsWith(EXEC)) ?? '';
  const words = [...line.matchAll(/"((?:[^"\\]|\\.)*)"/g)].map(([, word = '']) =>
    word.replaceAll('$$', '$').replace(/\\(.)/g, '$1').replaceAll('%%', '%'),
  );
  return words.at(-2) === SETTINGS ? words.at(-1) : undefined;
}

function escaped(text: string): string {
  return text.replaceAll('\\', '\\\\').replaceAll('"', '\\"').replaceAll('%', '%%');
}
