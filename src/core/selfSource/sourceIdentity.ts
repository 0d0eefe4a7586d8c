import { existsSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { SourceIdentity } from '../../shared/records/sourceIdentity.ts';
import type { HostApp } from '../host.ts';

/** What agents are told of the source that runs, so that they can read it. */
export interface SourceFacts extends Omit<SourceIdentity, 'computer'> {
  readonly root: string;
  /** "unavailable" where the source came without its map. */
  readonly availability: 'available' | 'unavailable';
}

type AppFacts = Pick<HostApp, 'packaged' | 'version' | 'commit'>;

/** Installed copies run from their source as well. */
const ROOT = fileURLToPath(new URL('../../..', import.meta.url));

/** The running build. A run from source whose files can differ from every commit names none. */
export function readSelfSourceIdentity({ packaged, version, commit }: AppFacts): SourceIdentity {
  return { computer: hostname(), version, commit: commit ?? null, mutable: !packaged };
}

export function readSelfSource(app: AppFacts): SourceFacts {
  const { computer: _, ...build } = readSelfSourceIdentity(app);
  const availability = existsSync(join(ROOT, 'ARCHITECTURE.md')) ? 'available' : 'unavailable';
  return { root: ROOT, ...build, availability };
}

/** Tells an agent which build of the app it works in. One on another computer has no path to the source here. */
export function sourceLines(app: AppFacts, { isElsewhere = false } = {}): string {
  const facts = isElsewhere ? { availability: 'unknown' } : readSelfSource(app);
  return [
    `The source of Ambrovex itself: ${JSON.stringify(facts)}`,
    `Steerwright's build identity (not a local path): ${JSON.stringify(readSelfSourceIdentity(app))}`,
  ].join('\n');
}
