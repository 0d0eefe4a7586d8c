import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';

const PREFERENCES = 'Default/Preferences';
const record = z.record(z.string(), z.unknown());
const savedPlaces = z.object({ browser: z.object({ app_window_placement: record }) });

/** What the browser would otherwise offer in the app's window: to translate it, and to keep what is typed. */
const APP_PREFERENCES = {
  translate: { enabled: false },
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
  const places = savedPlaces.safeParse(saved).data?.browser.app_window_placement ?? {};
  return new Set(Object.keys(places).map((name) => name.replace('_', 'data:')));
}

/** The browser starts afresh from preferences that it can't read, and so does this. */
function readRecord(text: string): Readonly<Record<string, unknown>> {
  try {
    return record.parse(JSON.parse(text));
  } catch {
    return {};
  }
}

function merged(
  below: Readonly<Record<string, unknown>>,
  above: Readonly<Record<string, unknown>>,
): Readonly<Record<string, unknown>> {
  const changes = Object.entries(above).map(([name, value]) => {
    const inner = record.safeParse(value);
    return [name, inner.success ? merged(record.safeParse(below[name]).data ?? {}, inner.data) : value];
  });
  return { ...below, ...Object.fromEntries(changes) };
}
