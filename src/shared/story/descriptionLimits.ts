import type { ForgeKind } from '../forge/forgeKinds.ts';

/** The most characters that each kind of host takes in a change's description and in a comment on it. */
const LIMITS: Readonly<Record<ForgeKind, { readonly body: number; readonly comment: number }>> = {
  github: { body: 65_536, comment: 65_536 },
  gitlab: { body: 1_048_576, comment: 1_000_000 },
  bitbucket: { body: 32_768, comment: 32_768 },
};

export function presentationBodyLimit(kind: ForgeKind): number {
  return LIMITS[kind].body;
}
