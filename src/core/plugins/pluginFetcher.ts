import { mkdir, readdir, readFile, realpath, stat, writeFile } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import { excerpt } from '../../shared/common/cutText.ts';
import { errorCode } from '../common/errorCode.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import { STALLS, WITHOUT_HOOKS } from '../git/appGit.ts';
import { git, withoutSignIns } from '../git/gitProcess.ts';
import { hostEnv } from '../processes/hostEnv.ts';
import { FailedProgramError, outputOf } from '../processes/runProgram.ts';
import {
  type FetchedFile,
  fromHome,
  PLUGIN_BYTES_CAP,
  PLUGIN_FILE_CAP,
  type PluginPlace,
  PluginSourceError,
  tooBig,
} from './pluginSource.ts';
import { takeFolder } from './takeFolder.ts';

export interface PluginFetchRequest extends PluginPlace {
  /** A folder of this fetch alone, which is made for it. The files land in its folder `files`. */
  readonly workDir: string;
  /** Calls the fetch off. */
  readonly signal?: AbortSignal | undefined;
}

type Fetching = Pick<PluginFetchRequest, 'signal' | 'workDir'>;

/** How long another computer may take to hand over what is at most a few megabytes. */
const FETCH_LIMIT_MS = 5 * 60_000;
/** What an archive adds to its files: headers, filling and long names. */
const ARCHIVE_OVERHEAD = (PLUGIN_FILE_CAP + 1) * 4_096;
const WORDS_MAX_CHARS = 500;
/** A name with a version or without. Whatever npm would take for a folder, an address or a file is none. */
const PACKAGE_NAME = /^(?:@\w[\w.~-]*\/)?\w[\w.~-]*(?:@[\w~^<>=*][\w.~^<>=*+| -]*)?$/;

/** Fetches what somebody else made, as plain files, and runs nothing of it. */
export class PluginFetcher {
  /** Answers the files, or throws `PluginSourceError`. */
  async fetch({ source, spec: typed, workDir, signal }: PluginFetchRequest): Promise<readonly FetchedFile[]> {
    const spec = typed.trim();
    if (spec === '') throw new PluginSourceError('Name where it comes from.');
    if (spec.startsWith('-')) throw new PluginSourceError(`"${spec}" is not a place it can come from.`);
    const files = join(workDir, 'files');
    await mkdir(files, { recursive: true });
    try {
      return await takeFolder(await FETCH[source](spec, { workDir, signal }), files);
    } catch (error) {
      signal?.throwIfAborted();
      throw error;
    }
  }
}

/** For each kind of source, what brings it into a folder and answers which. */
const FETCH: Readonly<Record<PluginPlace['source'], (spec: string, how: Fetching) => Promise<string>>> = {
  path: namedFolder,
  git: clonedRepository,
  npm: unpackedPackage,
};

async function namedFolder(spec: string): Promise<string> {
  const path = fromHome(spec);
  if (!isAbsolute(path)) {
    throw new PluginSourceError(`"${spec}" is no whole path. Give it from its root, or from ~.`);
  }
  const folder = await unlessMissing(realpath(path));
  if (folder === undefined || !(await stat(folder)).isDirectory()) {
    throw new PluginSourceError(`There is no folder at "${spec}".`);
  }
  return folder;
}

async function clonedRepository(address: string, { workDir, signal }: Fetching): Promise<string> {
  const folder = join(workDir, 'repository');
  const shallow = ['--depth=1', '--no-tags', '--no-recurse-submodules', '--no-local', '--template='];
  const args = [
    ...WITHOUT_HOOKS,
    ...STALLS,
    '-c',
    'protocol.ext.allow=never',
    'clone',
    '--quiet',
    ...shallow,
    '--',
    address,
    folder,
  ];
  // What a host keeps apart as large files is no panel's.
  const env = { GIT_LFS_SKIP_SMUDGE: '1' };
  await fetched(git(workDir, args, { env, limitMs: FETCH_LIMIT_MS, ...(signal && { signal }) }));
  return folder;
}

async function unpackedPackage(name: string, how: Fetching): Promise<string> {
  if (!PACKAGE_NAME.test(name)) throw new PluginSourceError(`"${name}" is no name of a package.`);
  const { workDir } = how;
  const [packed, folder] = [join(workDir, 'packed'), join(workDir, 'package')];
  await Promise.all([mkdir(packed), mkdir(folder)]);
  const pack = [
    'pack',
    '--ignore-scripts',
    '--no-update-notifier',
    '--loglevel=error',
    `--pack-destination=${packed}`,
  ];
  await fetched(run('npm', [...pack, '--', name], how));
  const [archive] = await readdir(packed);
  if (archive === undefined) throw new PluginSourceError(`npm brought no package for "${name}".`);
  const plain = join(packed, 'package.tar');
  await writeFile(plain, await uncompressed(join(packed, archive)));
  await fetched(
    run('tar', ['-x', '--no-same-owner', '--strip-components=1', '-f', plain, '-C', folder], how),
  );
  return folder;
}

/** An archive may grow a thousandfold: what is too big is given up before it has. */
async function uncompressed(archive: string): Promise<Uint8Array> {
  if ((await stat(archive)).size > PLUGIN_BYTES_CAP) throw tooBig();
  const maxOutputLength = PLUGIN_BYTES_CAP + ARCHIVE_OVERHEAD;
  try {
    return await promisify(gunzip)(await readFile(archive), { maxOutputLength });
  } catch (error) {
    throw errorCode(error) === 'ERR_BUFFER_TOO_LARGE' ? tooBig() : error;
  }
}

async function run(
  program: string,
  args: readonly string[],
  { workDir: cwd, signal }: Fetching,
): Promise<void> {
  try {
    await outputOf({
      ...{ program, args, cwd, env: hostEnv(), limitMs: FETCH_LIMIT_MS },
      ...(signal && { signal }),
    });
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    throw new Error(`${program} is not installed on this computer.`, { cause: error });
  }
}

/** Why a program brought nothing is for the captain to read. */
async function fetched(fetching: Promise<unknown>): Promise<void> {
  try {
    await fetching;
  } catch (error) {
    if (!(error instanceof Error)) throw error;
    const words = error instanceof FailedProgramError ? error.answer.stderr : error.message;
    const plain = withoutSignIns(words.trim()).replaceAll(/^(?:fatal|error): |^npm error /gm, '');
    throw new PluginSourceError(`It could not be fetched: ${excerpt(plain, WORDS_MAX_CHARS)}`, {
      cause: error,
    });
  }
}
