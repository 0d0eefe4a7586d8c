// Writes src/shared/plugins/frameBridge.ts, the script that runs first in every frame's document, and recordScript.ts
// beside it, which draws the body of a task's record: each as one text, with its digest. Also stagePart.ts and
// mapPartScript.ts, which draw the stage and maps in cards. Run it after each change in what they are made from; tests tell when that was forgotten.

import { createHash } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';

const ROOT = join(import.meta.dirname, '..');
const PLUGINS = join(ROOT, 'src/shared/plugins');

export interface FrameScript {
  readonly script: string;
  readonly digest: string;
}

export function makeFrameBridge(): Promise<FrameScript> {
  return makeScript('src/renderer/src/frameRealm/bridge/index.ts');
}

export function makeRecordScript(): Promise<FrameScript> {
  return makeScript('src/renderer/src/records/frame/index.ts');
}

/** Draws the steerwright and its crew in the app's own cards. */
export function makeStagePart(): Promise<FrameScript> {
  return makeScript('src/renderer/src/crew/cardStage/index.ts');
}

/** Draws the maps of cards. */
export function makeMapPart(): Promise<FrameScript> {
  return makeScript('src/renderer/src/cards/mapPart/index.ts');
}

async function makeScript(entry: string): Promise<FrameScript> {
  const { outputFiles } = await build({
    entryPoints: [join(ROOT, entry)],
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
  if (!output) throw new Error(`The bundler made nothing of ${entry}.`);
  // It stands inside a script element, which nothing in it may end.
  const script = output.text.trim().replaceAll('</', '<\\/').replaceAll('<!--', '<\\!--');
  return { script, digest: `sha256-${createHash('sha256').update(script).digest('base64')}` };
}

function writePart(part: {
  readonly file: string;
  readonly from: string;
  readonly does: string;
  readonly name: string;
  readonly script: string;
}): void {
  writeFileSync(
    join(PLUGINS, part.file),
    `// Made by scripts/frameBridge.ts from ${part.from}; changes here are lost.

/** ${part.does} */
export const ${part.name}: string =
  // biome-ignore format: one text, to the letter
  // biome-ignore lint/suspicious/noTemplateCurlyInString: it is code
  ${JSON.stringify(part.script)};
`,
  );
}

if (import.meta.main) {
  const bridge = await makeFrameBridge();
  writeFileSync(
    join(PLUGINS, 'frameBridge.ts'),
    `// Made by scripts/frameBridge.ts from src/renderer/src/frameRealm/bridge; changes here are lost.

/** Runs first in every frame's document and gives it \`window.amx\`, its one way to the app. */
export const FRAME_BRIDGE_SCRIPT: string =
  // biome-ignore format: one text, to the letter
  // biome-ignore lint/suspicious/noTemplateCurlyInString: it is code
  ${JSON.stringify(bridge.script)};

/** The script's digest, by which policies allow it. */
export const FRAME_BRIDGE_SHA256 = '${bridge.digest}';
`,
  );
  const record = await makeRecordScript();
  writeFileSync(
    join(PLUGINS, 'recordScript.ts'),
    `// Made by scripts/frameBridge.ts from src/renderer/src/records/frame; changes here are lost.

/** Draws the body of a task's record in its frame. */
export const RECORD_SCRIPT: string =
  // biome-ignore format: one text, to the letter
  // biome-ignore lint/suspicious/noTemplateCurlyInString: it is code
  ${JSON.stringify(record.script)};

/** The script's digest, by which policies allow it. */
export const RECORD_SCRIPT_SHA256 = '${record.digest}';
`,
  );
  writePart({
    file: 'stagePart.ts',
    from: 'src/renderer/src/crew/cardStage',
    does: "Draws the steerwright and its crew live on the marks of a card's body.",
    name: 'STAGE_PART_SCRIPT',
    ...(await makeStagePart()),
  });
  writePart({
    file: 'mapPartScript.ts',
    from: 'src/renderer/src/cards/mapPart',
    does: "Draws the maps of a card's body, and lets a reader walk through them.",
    name: 'MAP_PART_SCRIPT',
    ...(await makeMapPart()),
  });
}
