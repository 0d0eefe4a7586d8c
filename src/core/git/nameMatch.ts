import { runInNewContext } from 'node:vm';

/** A name is matched within this, or its rule is no rule: some patterns take for ever on one text. */
const MATCH_LIMIT_MS = 100;

/** Whether a name follows a pattern; nothing where the pattern can't be matched, or not in time. */
export function nameMatches(pattern: string, text: string): boolean | undefined {
  try {
    const matched: unknown = runInNewContext(
      'new RegExp(pattern, "u").test(text)',
      { pattern, text },
      { timeout: MATCH_LIMIT_MS },
    );
    return matched === true;
  } catch {
    return undefined;
  }
}
