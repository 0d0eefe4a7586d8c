import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import type { HostFrameLib } from '../../core/host.ts';

const PINS = 'lib.json';
const pinsSchema = z.record(z.string(), z.string());

/** The frame library among the built pages. */
export function readFrameLib(pages: string): HostFrameLib {
  const pins = pinsSchema.parse(JSON.parse(readFileSync(join(pages, PINS), 'utf8')));
  return { dir: join(pages, 'lib'), pins };
}

/** The same for a program that can do without it, where nobody has built the pages. */
export function frameLibIfBuilt(pages: string): HostFrameLib | undefined {
  return existsSync(join(pages, PINS)) ? readFrameLib(pages) : undefined;
}
