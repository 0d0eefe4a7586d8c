import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '../../../shared/common/isRecord.ts';
import { jsonIn } from '../../../shared/common/jsonIn.ts';

const PREFERENCES = 'Default/Preferences';
type Preferences = Readonly<Record<string, unknown>>;

/** What the browser would otherwise offer in the app's window: to translate or print it, and to keep what is typed. */
const APP_PREFERENCES = {
  translate: { enabled: false },
  printing: { enabled: false },
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  profile: { password_manager_enabled: false, exit_type: 'Normal' },
  // Calls between browsers would go past the program, which answers everything else that pages ask for.
  webrtc: { ip_handling_policy: 'disable_non_proxied_udp' },
} as const;

/**
 * Makes the browser's profile ready for a start. Only for a caller that holds the app's own lock: the locks that
 * an earlier browser left are taken away, since one that names another computer would stop the start with a
 * question. Gives the addresses of the windows whose size and place the browser remembers. Done at once: whoever
 * starts the browser loads the rest of the program meanwhile.
 */
export function prepareProfile(folder: string): Set<string> {
  mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 });
  const locks = readdirSync(folder).filter((name) => name.startsWith('Singleton'));
  for (const name of locks) rmSync(join(folder, name), { force: true });
  const path = join(folder, PREFERENCES);
  const saved = readRecord(existsSync(path) ? readFileSync(path, 'utf8') : '');
  writeFileSync(path, JSON.stringify(merged(saved, APP_PREFERENCES)), { mode: 0o600 });
  const places = recordIn(recordIn(saved, 'browser'), 'app_window_placement');
  return new Set(Object.keys(places).map(addressNamed));
}

/** The blank address of a window by the browser's name for it, in which earlier versions found no host. */
function addressNamed(name: string): string {
  return `data://${name.replace(/^_\/\//, '').replace(/_(\/?)$/, '$1')}?,`;
}

/** The browser starts afresh from preferences that it can't read, and so does this. */
function readRecord(text: string): Preferences {
  const value = jsonIn(text);
  return isRecord(value) ? value : {};
}

function merged(below: Preferences, above: Preferences): Preferences {
  const changes = Object.entries(above).map(([name, value]) => [
    name,
    isRecord(value) ? merged(recordIn(below, name), value) : value,
  ]);
  return { ...below, ...Object.fromEntries(changes) };
}

function recordIn(preferences: Preferences, name: string): Preferences {
  const value = preferences[name];
  return isRecord(value) ? value : {};
}
