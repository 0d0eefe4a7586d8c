// Writes src/shared/plugins/frameBridge.ts: the script that runs first in every frame's document, as one text, and its
// digest. Run it after each change in src/renderer/src/frameRealm/bridge; a test tells when that was forgotten.

import { createHash } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';

const ROOT = join(import.meta.dirname, '..');
const MODULE = join(ROOT, 'src/shared/plugins/frameBridge.ts');

export interface FrameBridge {
  readonly script: string;
  readonly digest: string;
}

export async function makeFrameBridge(): Promise<FrameBridge> {
  const { outputFiles } = await build({
    entryPoints: [join(ROOT, 'src/renderer/src/frameRealm/bridge/index.ts')],
    absWorkingDir: ROOT,
    bundle: true,
    write: false,
    format: 'iife',
    target: 'chrome130',
    minify: true,
    charset: 'ascii',
    legalComments: 'none',
    logLevel: 'warning',
  });
  const [output] = outputFiles;
  if (!output) throw new Error('The bundler made no frame bridge.');
  // It stands inside a script element, which nothing in it may end.
  const script = output.text.trim().replaceAll('</', '<\\/').replaceAll('<!--', '<\\!--');
  return { script, digest: `sha256-${createHash('sha256').update(script).digest('base64')}` };
}

if (import.meta.main) {
  const { script, digest } = await makeFrameBridge();
  writeFileSync(
    MODULE,
    `// Made by scripts/frameBridge.ts from src/renderer/src/frameRealm/bridge; changes here are lost.

/** Runs first in every frame's document and gives it \`window.amx\`, its one way to the app. */
export const FRAME_BRIDGE_SCRIPT: string =
  // biome-ignore format: one text, to the letter
  // biome-ignore lint/suspicious/noTemplateCurlyInString: it is code
  ${JSON.stringify(script)};

/** The script's digest, by which policies allow it. */
export const FRAME_BRIDGE_SHA256 = '${digest}';
`,
  );
}
