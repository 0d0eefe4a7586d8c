import { z } from 'zod';
import { type Attachments, attachmentRefSchema } from '../../attachments/attachments.ts';
import type { PromptPicture } from '../../session/contract.ts';
import type { InboxRow } from '../../storage/inbox/inboxRow.ts';

const withPictures = z.object({ attachments: z.array(attachmentRefSchema) });

/** The pictures that go beside the rows' words. One that can't be had any more holds up no words. */
export async function picturesOf(
  rows: readonly InboxRow[],
  { loadImages }: Pick<Attachments, 'loadImages'>,
): Promise<readonly PromptPicture[]> {
  const refs = rows.flatMap(({ facts }) => withPictures.safeParse(facts).data?.attachments ?? []);
  const loaded = await Promise.all(
    refs.map((ref) =>
      loadImages([ref]).catch((error: unknown) => {
        console.error('[crew] A picture for a crewmate is gone:', error);
        return [];
      }),
    ),
  );
  return loaded.flat();
}
