/*
 * Reads a pipeline with its jobs, the end of a job's log and a job's archive, and gives them in
 * the forms that the app shares between forges. Logs and archives first pass `jobOfRun`, so a job
 * of another pipeline is refused before they are asked for. An archive is read in ranges, either
 * through the GitLab client or straight from the storage that GitLab redirects to, and that
 * address has to pass `isArtifactStorage` before it is used.
 */
import { z } from 'zod';
import { ForgeError } from '../failures.ts';
import { type ArchiveRanges, leaveUnread, rangesFrom, requireTakeable } from '../files/archiveRanges.ts';
import { storageRanges } from '../files/storageRead.ts';
import type { ForgeWorkflows, WorkflowJob } from '../forge.ts';
import type { ForgeRequest } from '../forgeClient.ts';
import { PAGE_LENGTH } from '../pagedClient.ts';
import type { GitLabClient } from './gitlabClient.ts';
import { pipelineSchema } from './gitlabRecords.ts';

const LOG_MAX_BYTES = 8 * 1024 * 1024;
const LINE_MAX_LENGTH = 2_000;

const jobSchema = z.object({
  id: z.number(),
  name: z.string(),
  status: z.string(),
  pipeline: z.object({ id: z.number() }),
  artifacts_file: z.object({ filename: z.string(), size: z.number().nullish() }).nullish(),
});
const jobsSchema = z.array(jobSchema);
type Job = z.infer<typeof jobSchema>;

export interface WorkflowsOptions {
  readonly place: string;
  /** The project's path in the API. */
  readonly path: string;
  readonly fetch?: typeof fetch | undefined;
}

/** What GitLab's pipelines left. A run is a pipeline, and an artifact the archive of the job whose number it has. */
export function gitlabWorkflows(client: GitLabClient, options: WorkflowsOptions): ForgeWorkflows {
  const { place, path, fetch } = options;

  // The API finds a job by its number within the project, whatever pipeline it belongs to, so the
  // pair that the caller named has to be compared here.
  async function jobOfRun(runId: number, jobId: number): Promise<Job> {
    const job = await client.read({ path: `${path}/jobs/${jobId}` }, jobSchema);
    if (job.pipeline.id === runId) return job;
    throw new ForgeError('refused', `Job ${jobId} is not of pipeline ${runId}`);
  }

  /** Where the storage holds an archive; nothing where GitLab sends it itself. Signed as it is, no message names it. */
  async function storageAddress(request: ForgeRequest): Promise<URL | undefined> {
    // Two bytes are enough to learn whether GitLab sends the archive itself or points elsewhere.
    const answer = await client.open({ ...request, headers: { Range: 'bytes=0-1' } });
    await leaveUnread(answer);
    if (answer.ok) return undefined;
    // `URL.parse` gives null for a missing, relative or broken address instead of throwing, and
    // null ends in the refusal below.
    const address = URL.parse(answer.headers.get('location') ?? '');
    if (address !== null && isArtifactStorage(address)) return address;
    throw new ForgeError('refused', `${place} named an unsafe download address`);
  }

  async function archiveAt(request: ForgeRequest): Promise<ArchiveRanges> {
    const first = await storageAddress(request);
    if (first === undefined) return rangesFrom(place, (headers) => client.open({ ...request, headers }));
    // A signed address holds only for a while, so GitLab is asked again whenever `storageRanges`
    // wants one, and each new address is checked like the first. `first` steps in only if GitLab
    // names no storage that time.
    return storageRanges({ place, fetch, address: async () => (await storageAddress(request)) ?? first });
  }

  return {
    async run(runId) {
      const pipeline = await client.read({ path: `${path}/pipelines/${runId}` }, pipelineSchema);
      const jobs: WorkflowJob[] = [];
      for await (const page of client.pages(
        `${path}/pipelines/${runId}/jobs`,
        jobsSchema,
        (found) => found,
      )) {
        jobs.push(...page.map(jobOf));
        // A page that isn't full is the last. When the jobs fill a page exactly, one more request
        // finds that out.
        if (page.length < PAGE_LENGTH) break;
      }
      const { id, name, status: state, sha: headSha, web_url: link } = pipeline;
      // An empty name falls back to the number as a missing one does, which `??` wouldn't do.
      return { id, name: name || `Pipeline ${id}`, state, headSha, link: link ?? null, jobs };
    },

    async jobLog(runId, jobId, lines) {
      const job = await jobOfRun(runId, jobId);
      const trace = { path: `${path}/jobs/${jobId}/trace`, what: 'The log', maxBytes: LOG_MAX_BYTES };
      const answer = await client.send(trace);
      client.accept(trace, answer);
      // Trimmed first, so that the line break at the end doesn't count as a line: of "a\nb\nc\n"
      // the last two are b and c.
      const last = answer.text.trimEnd().split(/\r?\n/).slice(-lines);
      // Lengths are measured on the uncut lines. One of 2,500 characters is cut to 2,000 and sets
      // the mark; one of exactly 2,000 stays whole and doesn't.
      return {
        job: jobOf(job),
        log: last.map((line) => line.slice(0, LINE_MAX_LENGTH)).join('\n'),
        ...(last.some((line) => line.length > LINE_MAX_LENGTH) && { longLinesClipped: true }),
      };
    },

    async artifact(runId, jobId, taken) {
      const { name, artifacts_file: file } = await jobOfRun(runId, jobId);
      if (!file) throw new ForgeError('refused', `Job ${name} has no artifacts, or no longer`);
      // Settled from the size in the job's record, before the archive is asked for. A size that
      // GitLab leaves out counts as 0.
      requireTakeable(name, file.size ?? 0, taken);
      return { name, archive: await archiveAt({ path: `${path}/jobs/${jobId}/artifacts` }) };
    },
  };
}

/** The storage to which GitLab sends those who download artifacts: its own, Google's, Amazon's and Microsoft's. */
const STORAGE = [
  /^cdn\.artifacts\.gitlab-static\.net$/,
  /^(?:[\w.-]+\.)?storage\.googleapis\.com$/,
  /^(?:[\w.-]+\.)?s3\.[a-z]{2}(?:-[a-z]+)+-\d+\.amazonaws\.com$/,
  /^[\w.-]+\.s3-accelerate\.amazonaws\.com$/,
  /^[\w-]+\.blob\.core\.windows\.net$/,
];

/**
 * Decides whether archives may be fetched from an address that GitLab named. A name or password
 * within the address rules it out, even on a known host.
 */
export function isArtifactStorage({ protocol, hostname, username, password }: URL): boolean {
  if (protocol !== 'https:' || username !== '' || password !== '') return false;
  // Each pattern covers the whole host name, so bucket.s3.eu-west-1.amazonaws.com passes and
  // storage.googleapis.com.acme.test doesn't.
  return STORAGE.some((host) => host.test(hostname));
}

function jobOf({ id, name, status }: Job): WorkflowJob {
  return { id, name, state: status };
}
