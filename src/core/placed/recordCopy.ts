import { createHash } from 'node:crypto';
import { constants } from 'node:fs';
import { type FileHandle, lstat, mkdir, open, readdir } from 'node:fs/promises';
import { dirname, join, relative, sep } from 'node:path';
import { COPIED_END_BYTES, PLACED_COPY_CHUNK_BYTES } from '../../shared/link/placedWork.ts';
import type { CopiedFolder, WorkOrderResponse } from '../../shared/link/workOrders.ts';
import {
  type AppPaths,
  crewmateCardPicturesDir,
  crewmateEvidenceDir,
  crewmateSessionsDir,
} from '../common/paths.ts';
import { pathWithin } from '../common/pathWithin.ts';
import { QueuesOfOne } from '../common/queueOfOne.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import type { WorkComputers } from './workComputers.ts';

export interface RecordCopyHost {
  readonly paths: AppPaths;
  readonly computers: Pick<WorkComputers, 'ask'>;
}

type Copied = WorkOrderResponse<'amx:session:copy'>['files'][number];

interface CopiedFile {
  readonly name: string;
  readonly offset: number;
  readonly endDigest?: string;
}

/** The most that one folder of a task brings home. */
const MOST_BYTES = 2 * 1024 ** 3;
/** What a client of that computer makes anew for each conversation, and no record. */
const SKIPPED = 'project-skills';
/** Never through a link, and never a pipe that nobody writes to. */
const OPENING = constants.O_RDWR | constants.O_CREAT | constants.O_NOFOLLOW | constants.O_NONBLOCK;

const PLACES: Readonly<Record<CopiedFolder, (paths: AppPaths, taskId: string) => string>> = {
  sessions: crewmateSessionsDir,
  evidence: crewmateEvidenceDir,
  cards: crewmateCardPicturesDir,
};

/**
 * The home's copies of what a task's computer keeps of it: its conversations, and what its cards and reports show. Only what a copy lacks
 * crosses. That computer names the files, so an answer with a name that leads out of the folder is refused whole.
 */
export class RecordCopy {
  readonly #host: RecordCopyHost;
  readonly #queues = new QueuesOfOne<string>();

  constructor(host: RecordCopyHost) {
    this.#host = host;
  }

  /** Settles once the copy has all that the folder had when it was asked. */
  bring(deviceId: string, task: string, folder: CopiedFolder): Promise<void> {
    const { paths, computers } = this.#host;
    const place = PLACES[folder](paths, task);
    return this.#queues.run(`${folder} ${task}`, async () => {
      await mkdir(place, { recursive: true, mode: 0o700 });
      for (;;) {
        const from = await copyIn(place);
        const { files, more } = await computers.ask(deviceId, 'amx:session:copy', { task, folder, from });
        await write(place, files, from);
        if (!more || !files.some(({ data }) => data !== '')) return;
      }
    });
  }
}

async function write(place: string, files: readonly Copied[], from: readonly CopiedFile[]): Promise<void> {
  const had = new Map(from.map(({ name, offset }) => [name, offset]));
  const sent = files.reduce((sum, { data }) => sum + Buffer.byteLength(data, 'base64'), 0);
  if (sent > PLACED_COPY_CHUNK_BYTES) throw new Error('More was sent than fits into one piece.');
  const total = from.reduce((sum, { offset }) => sum + offset, sent);
  for (const { name, offset } of files) {
    if (offset !== 0 && offset !== had.get(name))
      throw new Error(`${name} doesn't go on where its copy ends.`);
    if (await leadsOut(place, name)) throw new Error(`${name} leads out of the folder of its task.`);
  }
  if (total > MOST_BYTES) throw new Error('The files of the task are too large to be copied.');
  for (const { name, offset, data } of files) {
    const path = join(place, name);
    await mkdir(dirname(path), { recursive: true, mode: 0o700 });
    const file = await open(path, OPENING, 0o600);
    try {
      if (!(await file.stat()).isFile()) throw new Error(`${name} is no plain file here.`);
      await file.truncate(offset);
      await file.write(Buffer.from(data, 'base64'), 0, null, offset);
    } finally {
      await file.close();
    }
  }
}

/** Whether a link on the way would put the file elsewhere. What is still missing of the way is made as plain folders. */
async function leadsOut(place: string, name: string): Promise<boolean> {
  const path = join(place, name);
  const found = await unlessMissing(lstat(path));
  if (found?.isSymbolicLink()) return true;
  for (let folder = path; folder !== place; folder = dirname(folder)) {
    if ((await unlessMissing(lstat(folder))) === undefined) continue;
    return (await pathWithin(place, folder)) === undefined;
  }
  return false;
}

/** What the copy has, each file with where it ends and what its end says. */
async function copyIn(place: string): Promise<CopiedFile[]> {
  const entries = await readdir(place, { recursive: true, withFileTypes: true });
  const names = entries
    .filter((entry) => entry.isFile())
    .map(({ name, parentPath }) => relative(place, join(parentPath, name)).replaceAll(sep, '/'))
    .filter((name) => !name.startsWith(`${SKIPPED}/`));
  return Promise.all(names.map(async (name) => copiedFile(place, name)));
}

async function copiedFile(place: string, name: string): Promise<CopiedFile> {
  const file = await open(join(place, name), constants.O_RDONLY | constants.O_NOFOLLOW);
  try {
    const { size } = await file.stat();
    return size === 0 ? { name, offset: 0 } : { name, offset: size, endDigest: await endDigest(file, size) };
  } finally {
    await file.close();
  }
}

async function endDigest(file: FileHandle, size: number): Promise<string> {
  const end = Buffer.alloc(Math.min(size, COPIED_END_BYTES));
  await file.read(end, 0, end.length, size - end.length);
  return createHash('sha256').update(end).digest('hex');
}
