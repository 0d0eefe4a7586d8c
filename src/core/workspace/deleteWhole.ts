import { removeAll } from '../common/removeWhole.ts';
import { atUtilityQos } from '../common/utilityPriority.ts';
import { bareEnv } from '../processes/bareEnv.ts';
import { runProgram } from '../processes/runProgram.ts';

/** Deletes a tree, however many files it has, without holding up this process. */
export async function deleteWhole(folder: string): Promise<void> {
  if (process.platform !== 'win32') {
    await runProgram({ ...atUtilityQos('/bin/rm', ['-rf', '--', folder]), env: bareEnv() });
  }
  // What a build left read-only is still there.
  if (!(await removeAll(folder))) throw new Error(`Something in ${folder} can't be deleted`);
}
