import type { BuildOptions, BuildResult } from 'esbuild';

const HAS_ENDED = /\bservice (?:was stopped|is no longer running)/;
/** Counts the compiler's processes: each serves all builds until it ends. */
let processes = 0;

/**
 * Compiles in the compiler's own process. One that has ended, as when memory ran out, is started again, or nothing could be
 * compiled until the next launch.
 */
export async function runCompiler(options: BuildOptions): Promise<BuildResult> {
  // A home without panels needs no compiler.
  const { build, stop } = await import('esbuild');
  const asked = processes;
  try {
    return await build(options);
  } catch (error) {
    if (!(error instanceof Error && HAS_ENDED.test(error.message))) throw error;
    if (asked === processes) {
      processes += 1;
      await stop();
    }
    return build(options);
  }
}
