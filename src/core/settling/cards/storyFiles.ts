/*
 * Checks that each picture and media file named in a card's body is in the task's media folder,
 * and puts a lost one back. The name leads to a view in the task's story records, the view's
 * upload digest to a file in the same folder with the same bytes, and those are kept again under
 * the lost name. Where no such file is found, an error refuses the card.
 */
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import {
  CARD_MEDIA_HOST,
  CARD_PICTURE_HOST,
  cardFileNames,
  parseCardMediaFileName,
  parseCardPictureFileName,
} from '../../../shared/cardMarkup/servedFiles.ts';
import { storyRevision } from '../../../shared/records/changeStory.ts';
import { keepContentFile } from '../../common/keepContentFile.ts';
import { unlessMissing } from '../../common/unlessMissing.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import { sha256Of } from '../story/stagedStory.ts';

type Host = Pick<SettleServiceHost, 'mediaDir' | 'tasks'>;

/** Makes sure that everything is there that a story shows on its card. What was lost comes back from a copy of the same. */
export async function keepStoryFiles(host: Host, taskId: string, body: string): Promise<void> {
  const folder = host.mediaDir(taskId);
  const names = [
    ...cardFileNames(body, CARD_PICTURE_HOST).filter(parseCardPictureFileName),
    ...cardFileNames(body, CARD_MEDIA_HOST).filter(parseCardMediaFileName),
  ];
  for (const name of names) {
    if (await unlessMissing(stat(join(folder, name)))) continue;
    const view = viewsOf(host, taskId).find(({ asset }) => asset === name);
    // A view without an upload digest has nothing to be matched by, so its file counts as gone.
    const bytes = view?.uploadSha256 === undefined ? undefined : await sameIn(folder, view.uploadSha256);
    if (bytes === undefined) {
      throw new Error(
        `Card refused: the app's copy of ${view?.file ?? 'a picture of the story'} is gone. Prepare the story anew with prepare_change.`,
      );
    }
    await keepContentFile(join(folder, name), bytes);
  }
}

async function sameIn(folder: string, digest: string): Promise<Buffer | undefined> {
  // A folder that isn't there is read as an empty one. Files are read and hashed one by one, up to
  // the first match.
  for (const name of (await unlessMissing(readdir(folder))) ?? []) {
    const bytes = await unlessMissing(readFile(join(folder, name)));
    if (bytes && sha256Of(bytes) === digest) return bytes;
  }
  return undefined;
}

function viewsOf({ tasks }: Host, taskId: string) {
  const { presentation, presentations = {} } = tasks.get(taskId)?.delivery ?? {};
  return [presentation, ...Object.values(presentations)].flatMap((ledger) =>
    (ledger?.revisions ?? []).flatMap(({ revision }) => storyRevision(ledger, revision)?.views ?? []),
  );
}
