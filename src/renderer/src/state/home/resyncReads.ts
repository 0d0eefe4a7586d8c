type Read = () => unknown;

const reads = new Set<Read>();

/** Runs a read again whenever the window may have missed what the home told, until the returned function is called. */
export function onResync(read: Read): () => void {
  const entry = () => read();
  reads.add(entry);
  return () => {
    reads.delete(entry);
  };
}

/** Runs every such read again, and waits for the last. One that fails doesn't stop the others. */
export async function resyncReads(): Promise<void> {
  await Promise.allSettled([...reads].map(async (read) => read()));
}
