/** Lets a failure be heard that must not stop whoever met it. */
export function throwLater(error: unknown): void {
  queueMicrotask(() => {
    throw error;
  });
}
