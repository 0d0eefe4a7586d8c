import { join } from 'node:path';
import { writeOwnerOnlyFile } from '../../common/ownerOnlyFile.ts';

/** The file in the starter's folder that asks it for an update. */
export const UPDATE_REQUEST = 'update.json';

/** In the starter's folder of a window that shows a run's steerwright: it starts anew by itself once the run is another version. */
export const FOLLOWS_RUN = 'follows-run';

/** Has the starter bring the checkout from one commit to another, once the app has ended. */
export function askStarter(folder: string, from: string, to: string): void {
  writeOwnerOnlyFile(join(folder, UPDATE_REQUEST), `${JSON.stringify({ from, to })}\n`);
}
