import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';

/** An entry that holds for any display of this computer. */
const FAMILY_WILD = 0xffff;
const COOKIE_NAME = 'MIT-MAGIC-COOKIE-1';
const COOKIE_BYTES = 16;
/** Chosen by the start entry: the run draws on X, whatever display system its surroundings speak of. */
export const OWN_DISPLAY_SWITCH = '--ozone-platform=x11';

export interface OwnDisplay {
  readonly env: { readonly DISPLAY: string; readonly XAUTHORITY: string };
  readonly end: () => void;
}

/** An X authority file with one entry, which opens the display to whoever can read the file. */
export function xauthority(cookie: Uint8Array): Uint8Array {
  const counted = (field: Uint8Array) => [twoBytes(field.length), field];
  const nothing = new Uint8Array();
  return Buffer.concat([
    twoBytes(FAMILY_WILD),
    ...[nothing, nothing, Buffer.from(COOKIE_NAME), cookie].flatMap(counted),
  ]);
}

/**
 * Starts a display that nobody sees, for what a run without a screen has to draw. Nothing where no server program is
 * installed for it.
 */
export function startOwnDisplay(): Promise<OwnDisplay | undefined> {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-display-'));
  const authority = join(folder, 'Xauthority');
  writeFileSync(authority, xauthority(randomBytes(COOKIE_BYTES)), { mode: 0o600 });
  const words = ['-displayfd', '3', '-auth', authority, '-nolisten', 'tcp', '-screen', '0', '1280x840x24'];
  const server = spawn('Xvfb', words, { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] });
  const end = () => {
    server.kill();
    rmSync(folder, { recursive: true, force: true });
  };
  process.once('exit', end);
  return new Promise((resolve) => {
    const fail = () => {
      end();
      resolve(undefined);
    };
    server.on('error', fail).on('exit', fail);
    const told = server.stdio[3];
    if (!(told instanceof Readable)) return fail();
    told.once('data', (number) =>
      resolve({ env: { DISPLAY: `:${String(number).trim()}`, XAUTHORITY: authority }, end }),
    );
  });
}

function twoBytes(value: number): Uint8Array {
  return Uint8Array.of(value >> 8, value & 0xff);
}
