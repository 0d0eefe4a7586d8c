import { runInNewContext } from 'node:vm';

/** A name is matched with this much work, or its rule is no rule: some patterns take for ever on one text. */
const MATCH_LIMIT_MS = 100;

/** Patterns are written by hand, and some are none only for the stricter kind. */
const MATCH = `(() => {
  for (const flags of ['u', '']) {
    try {
      return new RegExp(pattern, flags).test(text);
    } catch {}
  }
})()`;

/** Whether a name follows a pattern; nothing where the pattern can't be matched, or not in time. */
export function nameMatches(pattern: string, text: string): boolean | undefined {
  // On a busy computer time passes without any work on the match, so a match that did little of it is tried again.
  for (let timeout = MATCH_LIMIT_MS; ; timeout *= 2) {
    const before = process.threadCpuUsage();
    try {
      const matched: unknown = runInNewContext(MATCH, { pattern, text }, { timeout });
      return typeof matched === 'boolean' ? matched : undefined;
    } catch {
      const { user, system } = process.threadCpuUsage(before);
      if (user + system >= MATCH_LIMIT_MS * 1_000) return undefined;
    }
  }
}
