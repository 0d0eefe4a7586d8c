import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import type { HostFrameLib } from '../../core/host.ts';

const pinsSchema = z.record(z.string(), z.string());

/** The frame library among the built pages. */
export function readFrameLib(pages: string): HostFrameLib {
  const pins = pinsSchema.parse(JSON.parse(readFileSync(join(pages, 'lib.json'), 'utf8')));
  return { dir: join(pages, 'lib'), pins };
}
