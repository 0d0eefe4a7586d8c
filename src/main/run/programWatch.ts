import { statSync } from 'node:fs';

/**
 * Tells once when another file has taken the place of the installed program. While an update moves it there, the place
 * may be empty for a moment. Answers what ends the watch.
 */
export function watchProgramFile(path: string, everyMs: number, replaced: () => void): () => void {
  const first = identityOf(path);
  const timer = setInterval(() => {
    const now = identityOf(path);
    if (now === undefined || now === first) return;
    clearInterval(timer);
    replaced();
  }, everyMs);
  return () => clearInterval(timer);
}

function identityOf(path: string): string | undefined {
  const file = statSync(path, { bigint: true, throwIfNoEntry: false });
  return file && `${file.dev}:${file.ino}`;
}
