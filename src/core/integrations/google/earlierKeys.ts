import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { jsonIn } from '../../../shared/common/jsonIn.ts';
import { googleKeyLabel } from '../../../shared/i18n/messages.ts';
import { errorCode } from '../../common/errorCode.ts';
import type { AppKeys } from '../../secrets/contract.ts';
import type { GoogleStores } from './googleStores.ts';

const keysSchema = z.object({ refresh_token: z.string() });

/** Earlier versions kept the sign-in's keys in a file. The lasting one moves into Secrets, and the file goes. */
export async function moveEarlierKeys({
  folder,
  stores,
  keys,
}: {
  readonly folder: string;
  readonly stores: GoogleStores;
  readonly keys: Pick<AppKeys, 'keepHidden'>;
}): Promise<void> {
  const path = join(folder, 'secrets', 'google', 'secrets.json');
  const text = readIfThere(path);
  if (text === undefined) return;
  const signIn = stores.signIn.read();
  // A record that can't be read may still need them.
  if (signIn === undefined && stores.signIn.isThere) return;
  if (signIn && signIn.key === undefined) {
    const lasting = keysSchema.safeParse(jsonIn(text)).data?.refresh_token;
    const key = lasting && (await keys.keepHidden(googleKeyLabel(), lasting, { keptFor: 'sign-in' }));
    if (!key) return;
    stores.signIn.write({ ...signIn, key });
  }
  rmSync(path, { force: true });
}

function readIfThere(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
