import { AMBROVEX_ENV_DTS } from '../../../shared/panels/ambrovexEnv.ts';
import { PERSONAL_AGENTS_MD } from './agentsText.ts';
import { AUTHORING_SKILLS } from './authoringSkills.ts';

/** A file of the workspace that the app keeps as it is here. */
export interface ManagedFile {
  readonly path: string;
  readonly content: string;
}

/** Tells editors what the app's own compiler does, which never reads it. */
export const PERSONAL_TSCONFIG_JSON = `${JSON.stringify(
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

export const MANAGED_FILES: readonly ManagedFile[] = [
  { path: 'tsconfig.json', content: PERSONAL_TSCONFIG_JSON },
  { path: 'ambrovex-env.d.ts', content: AMBROVEX_ENV_DTS },
  { path: 'AGENTS.md', content: PERSONAL_AGENTS_MD },
  // Here every coding client that the crew works with finds them.
  ...AUTHORING_SKILLS.map(({ id, text }) => ({ path: `.claude/skills/${id}/SKILL.md`, content: text })),
];

/** What earlier versions of the app kept here. */
export const RETIRED_FILES = ['steerwright-env.d.ts'] as const;
