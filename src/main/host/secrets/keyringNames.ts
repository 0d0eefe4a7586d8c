import { createHash } from 'node:crypto';
import { realpathSync } from 'node:fs';
import { userInfo } from 'node:os';
import { join, resolve } from 'node:path';
import { readMoveRecord } from '../../../core/folderMove/moveRecord.ts';
import type { CustodyChoice, HostApp } from '../../../core/host.ts';
import { type BuildFlavor, OWN_IDENTITY, USER_DATA_FOLDERS } from '../../../shared/codeNames.ts';
import { appDataFolder } from '../../launch/dataFolder.ts';

const STORES = { secrets: 'Secrets', 'standby-lock': 'Standby Lock' } as const satisfies Readonly<
  Record<CustodyChoice['store'], string>
>;
const DIGEST_CHARS = 16;

/**
 * Names a store of the app's in the system's keyring. Only the person's own data folder has the plain name: a trial run on
 * another one must never read, replace or remove the key of their secrets. Work that was moved there from the earlier
 * edition's folder keeps its keys under the name that they have, while the plain ones stay those of what was set aside.
 */
export function keyringStoreName(
  store: CustodyChoice['store'],
  { flavor, userDataDir }: Pick<HostApp, 'flavor' | 'userDataDir'>,
  own = ownDataFolder(flavor),
): string {
  const plain = plainStoreName(store, flavor);
  const isOwn = realFolder(userDataDir) === realFolder(own);
  const folder = isOwn ? readMoveRecord(userDataDir)?.from : realFolder(userDataDir);
  if (folder === undefined) return plain;
  return `${plain} ${createHash('sha256').update(folder).digest('hex').slice(0, DIGEST_CHARS)}`;
}

/** All that the keyring holds for a data folder. A fresh start of the person's own one would find the plain names again. */
export function keyringStoresOf(
  app: Pick<HostApp, 'flavor' | 'userDataDir'>,
  own = ownDataFolder(app.flavor),
): readonly string[] {
  const isOwn = realFolder(app.userDataDir) === realFolder(own);
  const names = (['secrets', 'standby-lock'] as const).flatMap((store) => [
    keyringStoreName(store, app, own),
    ...(isOwn ? [plainStoreName(store, app.flavor)] : []),
  ]);
  return [...new Set(names)];
}

function plainStoreName(store: CustodyChoice['store'], flavor: BuildFlavor): string {
  return `${OWN_IDENTITY.name} ${STORES[store]}${flavor === 'dev' ? ' (development)' : ''}`;
}

/** Where the system says that this account lives: whoever starts a trial run can set the environment. */
function ownDataFolder(flavor: BuildFlavor): string {
  return join(appDataFolder(process.platform, {}, userInfo().homedir), USER_DATA_FOLDERS.amx[flavor]);
}

function realFolder(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return resolve(path);
  }
}
