/*
 * Copies the files named in a report into a folder of the reporting task, and later copies that
 * folder into one of the receiving task. The two steps share no state in memory: what is on disk
 * under the reporting task's id is the record of what was kept, so a hand-over can come at any
 * later time. Names are relative to the folder a file was found in, and stay the same through both
 * copies.
 */
import { existsSync, realpathSync } from 'node:fs';
import { cp, mkdir, readdir } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { isClosedTask, type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import { errorCode } from '../../common/errorCode.ts';
import { keepContentFile } from '../../common/keepContentFile.ts';
import { placeIn, readNamedFile } from '../../common/namedFile.ts';
import { pathSegment } from '../../common/pathSegment.ts';
import {
  type AppPaths,
  crewmateEvidenceDir,
  crewmateHandoverDir,
  crewmateReportedDir,
  crewmateTempDir,
} from '../../common/paths.ts';
import { wayInto } from '../../common/pathWithin.ts';
import { isUnsafeDataReader } from '../../tasks/readerWords.ts';
import { workedIn } from '../../tasks/taskCopies.ts';
import type { TaskService } from '../../tasks/taskService.ts';

export interface ReportedFilesHost {
  readonly paths: AppPaths;
  readonly tasks: Pick<TaskService, 'capture'>;
}

/** Where a crewmate on another computer puts copies of what its calls name. */
const CALLED = /^called\/[^/]+\/\d+\//;
/** The most that goes with one report. */
const MOST_BYTES = 50 * 1024 * 1024;

/** Keeps the files that crewmates report as they were then, and hands them on to the crewmates of other tasks. */
export class ReportedFiles {
  readonly #host: ReportedFilesHost;

  constructor(host: ReportedFilesHost) {
    this.#host = host;
  }

  /** Keeps all of them or none. One of the same place takes an earlier one's. */
  async keep(task: TaskRecord, files: readonly string[]): Promise<void> {
    // Everything is read into memory before the first write, so a missing file or one over the
    // limit stops the report with nothing written. Keyed by name, so of two files with the same
    // name the later one stays.
    const kept = new Map<string, Buffer>();
    // The limit is shared by the whole report: after a file of 30 MB the next one may have 20 MB.
    // A file that is replaced by a later one of the same name has still used its part.
    let left = MOST_BYTES;
    for (const file of files) {
      const { name, data, isWhole } = this.#read(task, file, left);
      if (!isWhole) throw new Error('The files of a report may have 50 MB at most. Nothing was reported.');
      left -= data.length;
      kept.set(name, data);
    }
    const folder = crewmateReportedDir(this.#host.paths, task.id);
    for (const [name, data] of kept) await keepContentFile(join(folder, name), data);
  }

  /** Answers what the receiving crewmate is told of them. */
  async handFiles(from: TaskRecord, to: TaskRecord): Promise<string> {
    const { paths, tasks } = this.#host;
    const [source, receiver] = [taskHandle(from), taskHandle(to)];
    const refused = (why: string) => new Error(`${why}, so nothing was sent.`);
    // All refusals come before the first folder is made, so a refused hand-over leaves no trace
    // with the receiver.
    if (isClosedTask(to)) throw refused(`${receiver} is closed`);
    if (isUnsafeDataReader(to)) throw refused(`${receiver} reads what strangers wrote, and takes no files`);
    if (to.deviceId !== null) throw refused(`${receiver} is worked on at another computer`);
    const reported = crewmateReportedDir(paths, from.id);
    // A task that never reported a file has no such folder, and listing it would throw instead of
    // giving the refusal below.
    const names = existsSync(reported) ? await filesIn(reported) : [];
    if (names.length === 0) throw refused(`${source} has no reported files`);
    // Each source has its own folder at the receiver, so files of the same name from two tasks
    // don't overwrite each other.
    const folder = join(crewmateHandoverDir(paths, to.id), pathSegment(source.toLowerCase()));
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await cp(reported, folder, { recursive: true });
    // Recorded after the copy, so a copy that fails is not noted as a hand-over.
    tasks.capture.recordResultHandoff(from.id, to.id);
    return [`Files from ${source}, in ${folder}:`, ...names.map((name) => `- ${name}`)].join('\n');
  }

  /** Reads a file where its crewmate works, or among what it shows of its work. */
  #read(task: TaskRecord, file: string, limitBytes: number) {
    const { paths } = this.#host;
    const own = [crewmateEvidenceDir(paths, task.id), crewmateTempDir(paths, task.id)];
    // The working folders are tried before the evidence and temporary ones, and the first that has
    // the file wins. A task without a working folder still has the latter two.
    for (const folder of [workedIn(task) ?? [], own].flat()) {
      const place = placeOf(folder, file);
      if (place === undefined) continue;
      // The kept name loses the prefix of a called copy: `called/ab/3/out.txt` is kept as
      // `out.txt`. The read is held to the folder in which the place was found.
      return {
        name: place.way.replace(CALLED, ''),
        ...readNamedFile(place.path, { limitBytes, within: folder }),
      };
    }
    throw new Error(`There is no file ${file} in your folder. Nothing was reported.`);
  }
}

function placeOf(folder: string, file: string): { readonly path: string; readonly way: string } | undefined {
  try {
    const path = placeIn(folder, file);
    const way = path && wayInto(realpathSync(folder), path);
    return path && way ? { path, way } : undefined;
  } catch (error) {
    // A missing file or folder means "not here", so the caller goes on to the next folder. Other
    // errors are passed on, since they don't show that the file is absent.
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/**
 * The recursive listing also names directories and links, which the filter drops. Separators
 * become `/` on every platform, and sorting gives the receiver a steady order.
 */
async function filesIn(folder: string): Promise<readonly string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  return entries
    .filter((entry) => entry.isFile())
    .map(({ name, parentPath }) => relative(folder, join(parentPath, name)).replaceAll(sep, '/'))
    .sort();
}
