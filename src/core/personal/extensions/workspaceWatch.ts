import { type FSWatcher, watch } from 'node:fs';

/** What is saved together, as by an editor or a checkout, is told once. */
const SETTLE_MS = 80;

/** Tells when something in the workspace changed that can belong to a panel. Answers what ends it. */
export function watchWorkspace(dir: string, changed: () => void): () => void {
  let due: NodeJS.Timeout | undefined;
  const soon = () => {
    clearTimeout(due);
    due = setTimeout(changed, SETTLE_MS);
  };
  const fail = (error: unknown) => {
    console.error("[personal] Changes of the captain's panels are no longer noticed:", error);
  };
  let watcher: FSWatcher | undefined;
  try {
    // Git changes its own folder with each commit and each look at the files.
    watcher = watch(dir, { recursive: true, ignore: ['.git', '.git/**'] }, soon);
    watcher.on('error', fail);
  } catch (error) {
    // A system watches only so many files, and the panels are there all the same.
    fail(error);
  }
  return () => {
    clearTimeout(due);
    watcher?.close();
  };
}
