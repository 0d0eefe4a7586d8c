/** The command `run` with the words after it; answers the process's exit code. */
export async function runCommand(_words: readonly string[]): Promise<number> {
  console.error('The command run is not built yet.');
  return 1;
}
