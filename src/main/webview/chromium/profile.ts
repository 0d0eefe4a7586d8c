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
 * question. Gives the names of the windows whose size and place the browser remembers. Done at once: whoever
 * starts the browser loads the rest of the program meanwhile. `own` are more preferences of the caller's.
 */
export function prepareProfile(folder: string, own: Preferences = {}): Set<string> {
  mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 });
  const locks = readdirSync(folder).filter((name) => name.startsWith('Singleton'));
  for (const name of locks) rmSync(join(folder, name), { force: true });
  const path = join(folder, PREFERENCES);
  const saved = readRecord(existsSync(path) ? readFileSync(path, 'utf8') : '');
  const places = withEarlierPlaces(recordIn(recordIn(saved, 'browser'), 'app_window_placement'));
  const preferences = { ...APP_PREFERENCES, ...own, browser: { app_window_placement: places } };
  writeFileSync(path, JSON.stringify(merged(saved, preferences)), { mode: 0o600 });
  return new Set(Object.keys(places));
}

/** The browser's own name for a window that began with this blank address. */
export function placeOf(address: string): string {
  return address.replace(/^data:/, '_').replace(/\?.*$/, '');
}

/** Where windows stood that earlier versions began with another address, unless they have a place since. */
function withEarlierPlaces(places: Preferences): Preferences {
  const earlier = Object.entries(places).flatMap(([name, place]) => {
    const [, title] = /^(?:_\/\/)?([^/]+?)_?$/.exec(name) ?? [];
    return title === undefined ? [] : [[`_text/html,<title>${title}</title><!--`, place]];
  });
  return { ...Object.fromEntries(earlier), ...places };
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
