import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { AMBROVEX_ENV_DTS } from '../../../shared/panels/ambrovexEnv.ts';

/** A file of the workspace that the app keeps as it is here. */
export interface ManagedFile {
  readonly path: string;
  readonly content: string;
}

/** What the agents read who build panels lies as it stands in a folder of the app. */
const TEXTS = fileURLToPath(new URL('../../../../resources/personal', import.meta.url));
const text = (path: string) => readFileSync(join(TEXTS, path), 'utf8');

/** Tells editors what the app's own compiler does, which never reads it. */
const PERSONAL_TSCONFIG_JSON = `${JSON.stringify(
  {
    compilerOptions: {
      target: 'ES2022',
      module: 'ESNext',
      moduleResolution: 'Bundler',
      jsx: 'react-jsx',
      strict: true,
      noEmit: true,
      skipLibCheck: true,
      types: [],
    },
    include: ['**/*.ts', '**/*.tsx', 'ambrovex-env.d.ts'],
  },
  null,
  2,
)}\n`;

export const PERSONAL_AGENTS_MD = text('AGENTS.md');
export const AUTHORING_SKILL_IDS = ['personal-panel', 'personal-runbook'] as const;

export const MANAGED_FILES: readonly ManagedFile[] = [
  { path: 'tsconfig.json', content: PERSONAL_TSCONFIG_JSON },
  { path: 'ambrovex-env.d.ts', content: AMBROVEX_ENV_DTS },
  { path: 'AGENTS.md', content: PERSONAL_AGENTS_MD },
  // Here every coding client that the crew works with finds them.
  ...AUTHORING_SKILL_IDS.map((id) => ({
    path: `.claude/skills/${id}/SKILL.md`,
    content: text(`skills/${id}.md`),
  })),
  { path: '.claude/skills/personal-panel/lesson.md', content: text('skills/lesson-panel.md') },
];

/** What earlier versions of the app kept here. */
export const RETIRED_FILES = ['steerwright-env.d.ts'] as const;
