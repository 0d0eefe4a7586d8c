import { createHash } from 'node:crypto';
import { canonicalJson } from '../../shared/common/canonicalJson.ts';

/** A digest of what a value says as JSON, in whatever order. Digests are saved, so the form never changes. */
export function digestOf(value: unknown): string {
  return createHash('sha256').update(canonicalJson(value)).digest('hex');
}
