const FULL_ID = /^(?:[\da-f]{40}|[\da-f]{64})$/;

/** Whether a text is a whole commit id, as git writes it. */
export function isFullCommitId(text: string): boolean {
  return FULL_ID.test(text);
}
