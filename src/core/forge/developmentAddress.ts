import { settingFrom } from '../../shared/common/environment.ts';

export type Environment = Readonly<Record<string, string | undefined>>;

/** Where a run from source was told to find a public host; a packaged app is never sent elsewhere. */
export function developmentAddress(packaged: boolean, env: Environment, name: string): string | undefined {
  const told = packaged ? undefined : settingFrom(env, name);
  return told ? told.replace(/\/$/, '') : undefined;
}
