// The program's entry. What the launch is decides which part of the program is loaded.

import { installMainProcessErrorHandlers } from './processErrors.ts';

installMainProcessErrorHandlers();
// Whoever read what this program prints may be gone. To log that would fail in the same way, again and again.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
const { launch } = await import('./launch/launch.ts');
const { handToStarter } = await import('./starter.ts');
const exitCode = await launch().catch(async (error) => {
  console.error('[ambrovex] the start failed:', error);
  const { startFailure } = await import('./startFailure.ts');
  console.error(startFailure(error));
  return 1;
});
handToStarter(process.argv.slice(2));
// What others left open, such as a person's shell that still starts, must not hold up the end.
process.exit(exitCode);
