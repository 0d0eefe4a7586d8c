import { hostname } from 'node:os';
import type { SourceIdentity } from '../../shared/records/sourceIdentity.ts';
import type { HostApp } from '../host.ts';

/** The running build. A run from source whose files can differ from every commit names none. */
export function readSelfSourceIdentity({
  packaged,
  version,
  commit,
}: Pick<HostApp, 'packaged' | 'version' | 'commit'>): SourceIdentity {
  return { computer: hostname(), version, commit: commit ?? null, mutable: !packaged };
}
