import { closeSync, fsyncSync, openSync, rmSync, writeFileSync } from 'node:fs';
import { join, parse } from 'node:path';
import { errorCode } from '../../../core/common/errorCode.ts';
import { readNamedFile } from '../../../core/common/namedFile.ts';
import type { SecretRecoveryFiles } from '../../../core/host.ts';
import {
  chooseSecretsArchive,
  chooseSecretsArchivePlace,
  chooseSecretsKey,
  chooseSecretsKeyPlace,
} from '../../../shared/i18n/messages.ts';
import type { WebView } from '../../webview/webview.ts';

const ARCHIVE_BYTES = 512 * 1024 * 1024;
const KEY_BYTES = 4096;

/** Asks the person for the places of the two files that bring their secrets back. */
export function secretRecoveryFiles(
  webView: Pick<WebView, 'chooseFiles' | 'chooseSavePath'>,
  now: () => Date = () => new Date(),
): SecretRecoveryFiles {
  const choose = async (title: string) =>
    (await webView.chooseFiles({ kind: 'file', title }))?.[0] ?? undefined;
  return {
    save: async (archive, key) => {
      const day = now().toISOString().slice(0, 10);
      const places = [
        { title: chooseSecretsArchivePlace(), name: `ambrovex-secrets-${day}.archive` },
        { title: chooseSecretsKeyPlace(), name: `ambrovex-secrets-${day}.key` },
      ];
      const chosen: string[] = [];
      // Nothing is written before both have a place.
      for (const place of places) {
        const path = await webView.chooseSavePath(place);
        if (path === null) return undefined;
        chosen.push(path);
      }
      const [archivePath = '', keyPath = ''] = chosen;
      if (!writeBeside(archivePath, archive)) return 'failed';
      return writeBeside(keyPath, key) ? 'saved' : 'archive-only';
    },
    read: async () => {
      const archivePath = await choose(chooseSecretsArchive());
      const keyPath = archivePath === undefined ? undefined : await choose(chooseSecretsKey());
      if (archivePath === undefined || keyPath === undefined) return;
      return {
        archive: readNamedFile(archivePath, { limitBytes: ARCHIVE_BYTES }).data,
        key: readNamedFile(keyPath, { limitBytes: KEY_BYTES }).data,
      };
    },
  };
}

/**
 * Writes a file that only this account can read. One that stands there keeps its place, and the new one gets a number: an
 * archive and a key of an earlier copy still open each other.
 */
function writeBeside(path: string, bytes: Uint8Array): boolean {
  const { dir, name, ext } = parse(path);
  for (let count = 1; ; count += 1) {
    const place = count === 1 ? path : join(dir, `${name}-${count}${ext}`);
    let file: number;
    try {
      file = openSync(place, 'wx', 0o600);
    } catch (error) {
      if (errorCode(error) === 'EEXIST') continue;
      return false;
    }
    try {
      writeFileSync(file, bytes);
      fsyncSync(file);
      return true;
    } catch {
      rmSync(place, { force: true });
      return false;
    } finally {
      closeSync(file);
    }
  }
}
