// The program's entry: its first word chooses what this process is, and only that part is loaded.

const [word, ...rest] = process.argv.slice(2);

if (word === 'run') {
  const { runCommand } = await import('./run.ts');
  // What others left open, such as a person's shell that still starts, must not hold up the end.
  process.exit(await runCommand(rest));
} else {
  const { programOnlyRuns } = await import('../shared/i18n/messages.ts');
  console.error(programOnlyRuns());
  process.exitCode = 1;
}
