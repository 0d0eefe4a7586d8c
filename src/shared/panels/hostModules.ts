import { frameLibUrl } from '../plugins/frameAddresses.ts';

/**
 * The modules of the app that the code of panels imports: by the name under which it does, the file of the frame library
 * whose default export is the whole module.
 */
export const PERSONAL_HOST_MODULES = {
  react: 'react.mjs',
  'react/jsx-runtime': 'jsx-runtime.mjs',
  'react/jsx-dev-runtime': 'jsx-dev-runtime.mjs',
  '@ambrovex/ui': 'ui.mjs',
  '@ambrovex/contracts': 'contracts.mjs',
} as const;
export type HostModuleKey = keyof typeof PERSONAL_HOST_MODULES;

/** What a panel's document maps each name to. An address inside a script itself would not load. */
export function hostModuleImports(libHost: string): Readonly<Record<string, string>> {
  return Object.fromEntries(
    Object.entries(PERSONAL_HOST_MODULES).map(([name, file]) => [name, frameLibUrl(libHost, file)]),
  );
}
