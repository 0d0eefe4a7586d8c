/*
 * Records this launch, and logs a failure instead of letting it stop the start.
 */
import type { ReleaseNotes } from './releaseNotes.ts';

export function startReleaseNotes({ releaseNotes }: { readonly releaseNotes: ReleaseNotes }): void {
  try {
    releaseNotes.reconcile();
  } catch (error) {
    console.error('[release-tracking] this launch could not be recorded:', error);
  }
}
