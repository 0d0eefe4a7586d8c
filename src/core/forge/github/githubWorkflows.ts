/*
 * Reads workflow runs, job logs and artifacts through GitHub's API. Records come as JSON from the
 * client, while logs and archives take a second step: the API answers with a redirect, and the
 * address in it is checked before the storage readers get it. Jobs and artifacts are looked up by
 * their own ids, so each is first matched against the run that the caller named.
 */
import { z } from 'zod';
import { ForgeError } from '../failures.ts';
import { requireTakeable } from '../files/archiveRanges.ts';
import { readStorageTail, storageRanges } from '../files/storageRead.ts';
import type { ForgeWorkflows, WorkflowJob } from '../forge.ts';
import type { ForgeRequest } from '../forgeClient.ts';
import type { GitHubClient } from './githubClient.ts';

const LOG_MAX_BYTES = 1024 * 1024;

const runSchema = z.object({
  id: z.number(),
  name: z.string().nullish(),
  status: z.string().nullable(),
  conclusion: z.string().nullable(),
  head_sha: z.string(),
  html_url: z.string().nullish(),
});
const jobSchema = z.object({
  id: z.number(),
  run_id: z.number(),
  name: z.string(),
  status: z.string(),
  conclusion: z.string().nullable(),
});
const jobsSchema = z.object({ total_count: z.number(), jobs: z.array(jobSchema) });
const artifactSchema = z.object({
  id: z.number(),
  name: z.string(),
  expired: z.boolean(),
  size_in_bytes: z.number(),
  workflow_run: z.object({ id: z.number().optional() }).nullish(),
});

export interface WorkflowsOptions {
  readonly place: string;
  /** The project's path in the API. */
  readonly path: string;
  /** Whether logs and archives may be fetched from an address that GitHub names. */
  readonly trustsStorage: (address: URL) => boolean;
  readonly fetch?: typeof fetch | undefined;
}

/** What GitHub's workflows left: runs with their jobs, logs, and artifacts in parts. */
export function githubWorkflows(client: GitHubClient, options: WorkflowsOptions): ForgeWorkflows {
  const { place, path, trustsStorage, fetch } = options;
  const actions = `${path}/actions`;

  /** Where GitHub's storage holds what the path stands for. The address is signed, so no message names it. */
  async function storageAddress(request: ForgeRequest): Promise<URL> {
    // The redirect itself is the answer wanted here, so any status but 302 goes to the client's
    // `accept`. A missing `location` becomes an empty string, which `URL.parse` turns into null
    // instead of throwing, so it ends in the same refusal as an address that isn't trusted.
    const answer = await client.send(request);
    if (answer.status !== 302) client.accept(request, answer);
    const address = URL.parse(answer.headers.get('location') ?? '');
    if (address !== null && trustsStorage(address)) return address;
    throw new ForgeError('refused', `${place} named an unsafe download address`);
  }

  // The address is handed over as a function: nothing is asked until the reader calls it, and each
  // call asks GitHub for a new one.
  const storage = (asked: string) => ({ place, fetch, address: () => storageAddress({ path: asked }) });

  return {
    async run(runId) {
      const run = await client.read({ path: `${actions}/runs/${runId}` }, runSchema);
      const jobs: WorkflowJob[] = [];
      const pages = client.pages(`${actions}/runs/${runId}/jobs`, jobsSchema, (page) => page.jobs);
      for await (const page of pages) {
        jobs.push(...page.jobs.map(jobOf));
        // Ends the loop once the total is reached, without asking for a further page. With a total
        // of 130 and pages of 100, it stops after the second.
        if (jobs.length >= page.total_count) break;
      }
      const { id, name, head_sha: headSha, html_url: link } = run;
      return { id, name: name ?? `Run ${id}`, state: stateOf(run), headSha, link: link ?? null, jobs };
    },

    async jobLog(runId, jobId, lines) {
      const job = await client.read({ path: `${actions}/jobs/${jobId}` }, jobSchema);
      // The path of a job doesn't name its run, so without this check a job of another run would
      // be shown as one of this run.
      if (job.run_id !== runId) throw new ForgeError('refused', `Job ${jobId} is not of run ${runId}`);
      const log = await readStorageTail(storage(`${actions}/jobs/${jobId}/logs`), LOG_MAX_BYTES);
      // The trailing line break goes first, or the last line kept would be an empty one. With
      // `lines` 2, `a\r\nb\nc\n` becomes `b\nc`.
      return { job: jobOf(job), log: log.trimEnd().split(/\r?\n/).slice(-lines).join('\n') };
    },

    async artifact(runId, artifactId, taken) {
      const record = `${actions}/artifacts/${artifactId}`;
      const {
        name,
        expired,
        size_in_bytes: size,
        workflow_run: run,
      } = await client.read({ path: record }, artifactSchema);
      // An artifact whose record names no run is refused as well, since undefined equals no run
      // id.
      if (run?.id !== runId) throw new ForgeError('refused', `Artifact ${artifactId} is not of run ${runId}`);
      if (expired) throw new ForgeError('refused', `Artifact ${name} has expired`);
      // Run, expiry and size are all settled from the record before the storage is asked for the
      // archive.
      requireTakeable(name, size, taken);
      return { name, archive: await storageRanges(storage(`${record}/zip`)) };
    },
  };
}

/**
 * GitHub keeps logs and artifacts at Azure's blob storage and under names of its own, an Enterprise Server at its own
 * address.
 */
export function isStorageOf(host: string, { protocol, hostname }: URL): boolean {
  if (protocol !== 'https:') return false;
  // The dot before each domain is part of the match: `objects.githubusercontent.com` passes,
  // `notgithubusercontent.com` doesn't. The server's own host must match exactly, without
  // subdomains.
  return hostname === host || /\.(?:blob\.core\.windows\.net|githubusercontent\.com)$/.test(hostname);
}

function jobOf(job: z.infer<typeof jobSchema>): WorkflowJob {
  return { id: job.id, name: job.name, state: stateOf(job) };
}

function stateOf({
  status,
  conclusion,
}: {
  readonly status: string | null;
  readonly conclusion: string | null;
}) {
  // The conclusion says more once there is one: `completed` with `failure` gives `failure`. While
  // a run goes on its conclusion is null, and the status, such as `in_progress`, stands in.
  return conclusion ?? status ?? 'unknown';
}
