import { createHash } from 'node:crypto';
import { type ForgeFailure, ForgeWriteError } from './failures.ts';
import type { StoryAttachment } from './forge.ts';

/** Refuses a picture or recording whose bytes aren't those that were prepared. */
export function requireAsPrepared({ name, bytes, sha256 }: StoryAttachment): void {
  if (createHash('sha256').update(bytes).digest('hex') === sha256) return;
  throw notUploaded('refused', `${name} changed since it was prepared`);
}

/** An upload that certainly didn't happen. */
export function notUploaded(failure: ForgeFailure, words: string, cause?: unknown): ForgeWriteError {
  return new ForgeWriteError('failed', failure, words, { cause });
}
