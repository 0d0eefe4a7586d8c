import { readFileSync } from 'node:fs';

/**
 * Tells once when another build has taken the place of the installed one, by the stamp that each installation writes last.
 * While an update is at work there is none. Answers what ends the watch.
 */
export function watchInstalledBuild(path: string, everyMs: number, replaced: () => void): () => void {
  const first = buildIn(path);
  const timer = setInterval(() => {
    const now = buildIn(path);
    if (now === undefined || now === first) return;
    clearInterval(timer);
    replaced();
  }, everyMs);
  return () => clearInterval(timer);
}

function buildIn(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return undefined;
  }
}
