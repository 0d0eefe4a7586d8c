/*
 * Answers a crewmate's request with text: a run with its jobs, the end of a job's log, a listing
 * of an artifact, or the place where files from it were saved. Both public methods go through
 * #from, which finds the task, its project and the forge, and turns forge failures into sentences.
 * Code below it therefore throws a ForgeError for what the crewmate should read, while other
 * errors reach the caller. Archives go to the working copy or, for a task on another computer, to
 * the evidence folder; single files go to the evidence folder.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { errorWords } from '../../../shared/common/errorWords.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import { pathWithin } from '../../common/pathWithin.ts';
import { ForgeError } from '../../forge/failures.ts';
import type { ArchiveRanges } from '../../forge/files/archiveRanges.ts';
import {
  archiveFailure,
  keptFileName,
  ZIP_FILE_CHUNK_BYTES,
  ZippedArtifact,
} from '../../forge/files/zippedArtifact.ts';
import type { Forge, ForgeArtifact, ForgeWorkflows, WorkflowRun } from '../../forge/forge.ts';
import { writeEvidenceFile } from '../../tasks/evidenceFile.ts';
import { copyFolderOf } from '../../tasks/taskCopies.ts';
import { signInWords } from '../signInWords.ts';
import type { ChecksHost } from './checksHost.ts';

export interface WorkflowEvidenceOptions extends Pick<ChecksHost, 'forgeOf' | 'repoOf' | 'tasks'> {
  /** Where a task keeps what it shows of its work. */
  readonly evidenceDir: (taskId: string) => string;
  /** Hears of each run that a crewmate read. */
  readonly runRead: (taskId: string, run: WorkflowRun) => void;
}

export interface WorkflowRequest {
  readonly runId: number;
  readonly jobId?: number | undefined;
  readonly limit?: number | undefined;
}

/**
 * At most one of list, files and file may be asked for. With none of them the whole archive is
 * saved.
 */
export interface ArtifactRequest {
  readonly runId: number;
  readonly artifactId: number;
  readonly list?: boolean | undefined;
  readonly files?: readonly string[] | undefined;
  readonly file?: string | undefined;
}

/** Where archives go in the task's working copy. */
const ARTIFACTS_FOLDER = '.ambrovex-artifacts';
const LOG_LINES = 200;

/** Reads for crewmates what the project's workflows left on its code host. */
export class WorkflowEvidenceService {
  readonly #options: WorkflowEvidenceOptions;

  constructor(options: WorkflowEvidenceOptions) {
    this.#options = options;
  }

  read(taskId: string, { runId, jobId, limit = LOG_LINES }: WorkflowRequest): Promise<string> {
    return this.#from(taskId, async (workflows) => {
      if (jobId === undefined) {
        const run = await workflows.run(runId);
        // Only a reading of the whole run is reported; asking for a job's log is not.
        this.#options.runRead(taskId, run);
        return runText(run);
      }
      const { job, log, longLinesClipped } = await workflows.jobLog(runId, jobId, limit);
      const clipped = longLinesClipped ? ' Some of its lines are longer than they stand here.' : '';
      return `${job.name} — ${job.state}\nThe end of its log, at most ${limit} lines.${clipped}\n${log}`;
    });
  }

  download(taskId: string, request: ArtifactRequest): Promise<string> {
    return this.#from(taskId, async (workflows, task) => {
      const { runId, artifactId, list = false, files, file } = request;
      // A list of false counts as not asked, as undefined does, so { list: false, file } is a
      // single request. An empty files array does count as asked.
      if ([list || undefined, files, file].filter((asked) => asked !== undefined).length > 1) {
        throw refusal('ask for one of list, files and file');
      }
      // Called for its refusal alone: a task without a usable working copy is told so before
      // anything is fetched.
      if (!list) this.#folderFor(task);
      const isWhole = !list && files === undefined && file === undefined;
      // A whole archive is copied through as it is, without opening the zip; the other requests
      // need its directory and read parts.
      const artifact = await workflows.artifact(runId, artifactId, isWhole ? 'whole' : 'parts');
      try {
        if (isWhole)
          return await this.#saveArchive(task, artifact, artifactId, () => partsOf(artifact.archive));
        const zipped = await ZippedArtifact.open(artifact.archive);
        if (list) return listText(artifact, zipped, request);
        if (file !== undefined) return await this.#saveFile(taskId, zipped, file);
        const chosen = zipped.select(files ?? []);
        return await this.#saveArchive(task, artifact, artifactId, () => zipped.archiveOf(chosen));
      } catch (error) {
        throw archiveFailure(error, list ? 'list' : 'files');
      }
    });
  }

  /** Answers with the host's workflows, or in words why there is nothing to read. */
  async #from(
    taskId: string,
    read: (workflows: ForgeWorkflows, task: TaskRecord) => Promise<string>,
  ): Promise<string> {
    const { tasks, repoOf, forgeOf } = this.#options;
    const task = tasks.get(taskId);
    // What is missing here is answered in words rather than thrown, so callers get a string in
    // these cases too.
    if (task === undefined) return `Task ${taskId} is no longer available.`;
    const repo = repoOf(task);
    const forge: Forge | undefined = repo && forgeOf(repo);
    if (forge?.workflows === undefined) {
      return `${repo?.name ?? 'This task'} has no workflow log or artifact reader: its code host offers none.`;
    }
    try {
      return await read(forge.workflows, task);
    } catch (error) {
      if (!(error instanceof ForgeError)) throw error;
      if (error.failure === 'sign-in') return signInWords(forge);
      // The message may end in a full stop of its own, which is cut so that the sentence ends with
      // one.
      return `Cannot read workflow evidence: ${error.message.replace(/\.$/, '')}.`;
    }
  }

  async #saveFile(taskId: string, zipped: ZippedArtifact, path: string): Promise<string> {
    // The name must match exactly, so report/ finds nothing even where report/index.html exists.
    const entry = zipped.files.find(({ name }) => name === path);
    if (entry === undefined) throw refusal(`no file of the artifact is ${path}; list it with list true`);
    const folder = this.#options.evidenceDir(taskId);
    const saved = await writeEvidenceFile(
      folder,
      keptFileName(entry),
      begunLate(() => zipped.read(entry)),
    );
    return `Saved ${path} (${entry.size} bytes) as ${saved}`;
  }

  async #saveArchive(
    task: TaskRecord,
    { name }: ForgeArtifact,
    artifactId: number,
    bytes: () => AsyncIterable<Uint8Array>,
  ): Promise<string> {
    // The folder is looked up again here, because the call in download kept no result.
    const copy = this.#folderFor(task);
    const folder = join(copy, ARTIFACTS_FOLDER);
    await mkdir(folder, { recursive: true });
    // The check follows mkdir and precedes the first file written: a link in the folder's place
    // could otherwise lead the files out of the working copy.
    if ((await pathWithin(copy, ARTIFACTS_FOLDER)) === undefined) {
      throw refusal(`${ARTIFACTS_FOLDER} leads out of the working copy`);
    }
    // What was downloaded is no part of the work.
    await writeFile(join(folder, '.gitignore'), '*\n');
    // The artifact id is part of the name, so two artifacts with the same name can be told apart:
    // report with id 1 is asked for as report-1.zip.
    const saved = await writeEvidenceFile(folder, `${name}-${artifactId}.zip`, begunLate(bytes));
    // Beside the working copy the whole path is needed to find it.
    return JSON.stringify({ path: task.deviceId === null ? relative(copy, saved) : saved });
  }

  /** Where its crewmate finds what is saved: the evidence of one on another computer is brought there. */
  #folderFor(task: TaskRecord): string {
    return task.deviceId === null ? requireCopy(task) : this.#options.evidenceDir(task.id);
  }
}

function runText({ id, name, state, headSha, link, jobs }: WorkflowRun): string {
  const lines = jobs.map((job) => `${job.name} — ${job.state} (job ${job.id})`);
  const head = [`Run ${id} "${name}" — ${state}`, `head ${headSha}`, ...(link ? [link] : [])];
  return [...head, ...(lines.length > 0 ? lines : ['It has no jobs yet.'])].join('\n');
}

function listText(
  { name }: ForgeArtifact,
  { files }: ZippedArtifact,
  { runId, artifactId }: ArtifactRequest,
): string {
  const size = files.reduce((sum, file) => sum + file.size, 0);
  return [
    `Artifact ${artifactId} "${name}" of run ${runId}`,
    `${files.length} files with ${size} bytes`,
    'Take some of them with files, or a single one into your evidence with file.',
    'Each line has a size in bytes and a path:',
    ...files.map((file) => `- ${file.size} ${file.name}`),
  ].join('\n');
}

/** Reads nothing before somebody takes it: a stream that breaks off unheard would end the app. */
async function* begunLate(
  begin: () => AsyncIterable<Uint8Array> | Promise<AsyncIterable<Uint8Array>>,
): AsyncGenerator<Uint8Array> {
  // The body of a generator runs at the first next(), so begin is called only when the writer
  // starts to take bytes.
  yield* await begin();
}

/**
 * Each range begins where the last one ended, and its end is not included: with chunks of 4, an
 * archive of 10 bytes is read as 0 to 4, 4 to 8 and 8 to 10. An empty archive gives no chunk.
 */
async function* partsOf(archive: ArchiveRanges): AsyncGenerator<Buffer> {
  for (let at = 0; at < archive.size; at += ZIP_FILE_CHUNK_BYTES) {
    yield await archive.bytes(at, Math.min(at + ZIP_FILE_CHUNK_BYTES, archive.size));
  }
}

function requireCopy(task: TaskRecord): string {
  try {
    return copyFolderOf(task);
  } catch (error) {
    // As a ForgeError the reason reaches the crewmate in words; #from would throw a plain error
    // on.
    throw refusal(errorWords(error));
  }
}

function refusal(words: string): ForgeError {
  return new ForgeError('refused', words, { beforeSend: true });
}
