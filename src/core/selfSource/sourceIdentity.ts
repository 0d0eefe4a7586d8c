import { hostname } from 'node:os';
import type { SourceIdentity } from '../../shared/records/sourceIdentity.ts';
import type { HostApp } from '../host.ts';

/** The running build. A run from source names no commit, since its files can differ from every one. */
export function readSelfSourceIdentity({
  packaged,
  version,
}: Pick<HostApp, 'packaged' | 'version'>): SourceIdentity {
  return { computer: hostname(), version, commit: null, mutable: !packaged };
}
