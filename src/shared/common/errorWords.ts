/** What a caught value says: the message of an error, or whatever else was thrown, as text. */
export function errorWords(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
