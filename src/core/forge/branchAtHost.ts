import { ForgeError } from './failures.ts';
import type { Forge } from './forge.ts';

/** The version of a pushed branch, or nothing where its host has no such branch, in whichever way it says so. */
export async function branchAtHost(
  forge: Pick<Forge, 'branchHead'>,
  branch: string,
): Promise<string | undefined> {
  try {
    return await forge.branchHead(branch);
  } catch (error) {
    if (error instanceof ForgeError && ['not-found', 'refused'].includes(error.failure)) return undefined;
    throw error;
  }
}
