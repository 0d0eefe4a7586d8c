import { z } from 'zod';
import type { ForgeCheckState } from '../../../shared/forge/forgeKinds.ts';
import { checkTimes } from '../checkTimes.ts';
import type { ForgeCheck, ForgeChecks } from '../forge.ts';
import { PAGE_LENGTH } from '../pagedClient.ts';
import type { GitLabClient } from './gitlabClient.ts';
import { type GitLabPipeline, pipelineSchema } from './gitlabRecords.ts';

/** Lists longer than this are read no further. */
const MAX_ITEMS = 1_000;

const pipelinesSchema = z.array(pipelineSchema);
const jobSchema = z.object({
  name: z.string(),
  status: z.string(),
  allow_failure: z.boolean().optional(),
  web_url: z.string().nullish(),
  started_at: z.string().nullish(),
  finished_at: z.string().nullish(),
});
const jobsSchema = z.array(jobSchema);
type Job = z.infer<typeof jobSchema>;

/** Any word that isn't here is of something that goes on. */
const STATES: Readonly<Record<string, ForgeCheckState>> = {
  success: 'success',
  failed: 'failure',
  canceled: 'cancelled',
  skipped: 'skipped',
  manual: 'neutral',
};

export interface CheckedVersion {
  /** The project's path in the API. */
  readonly path: string;
  readonly version: string;
  /** The merge request that the version belongs to; only a pushed branch has none. */
  readonly number?: number | undefined;
}

/** The checks of a version: the jobs of the pipeline that GitLab judges it by, and what that says beyond them. */
export async function readGitLabChecks(client: GitLabClient, checked: CheckedVersion): Promise<ForgeChecks> {
  const { path, version, number } = checked;
  const list =
    number === undefined ? `${path}/pipelines?sha=${version}` : `${path}/merge_requests/${number}/pipelines`;
  let pipeline = await headPipeline(client, checked);
  if (pipeline === undefined) {
    const pipelines = await readAll(client, list, pipelinesSchema);
    pipeline = judgingPipeline(pipelines.items.filter(({ sha }) => sha === version));
    if (pipeline === undefined) return { items: [], complete: pipelines.complete };
  }
  // The pipeline of a fork's change lives in the fork.
  const jobsPath = `/projects/${pipeline.project_id}/pipelines/${pipeline.id}/jobs`;
  const jobs = await readAll(client, jobsPath, jobsSchema);
  return {
    items: [...jobs.items.map(checkOf), ...beyondItsJobs(pipeline, jobs.items)],
    complete: jobs.complete,
  };
}

/** GitLab lists the newest first, and lets one for the merge request itself count before one for its branch. */
function judgingPipeline(pipelines: readonly GitLabPipeline[]): GitLabPipeline | undefined {
  return pipelines.find(({ source }) => source === 'merge_request_event') ?? pipelines[0];
}

/**
 * The pipeline that GitLab itself judges the merge request by. It can run on what the merge would make: its commit is
 * another then, and one of the branch that passed says nothing beside it.
 */
async function headPipeline(
  client: GitLabClient,
  { path, version, number }: CheckedVersion,
): Promise<GitLabPipeline | undefined> {
  if (number === undefined) return undefined;
  const request = await client.mergeRequest({ path: `${path}/merge_requests/${number}` });
  return request.sha === version ? (request.head_pipeline ?? undefined) : undefined;
}

async function readAll<Item>(
  client: GitLabClient,
  path: string,
  schema: z.ZodType<Item[]>,
): Promise<{ readonly items: readonly Item[]; readonly complete: boolean }> {
  const items: Item[] = [];
  for await (const page of client.pages(path, schema, (found) => found)) {
    items.push(...page);
    if (page.length < PAGE_LENGTH) break;
    if (items.length >= MAX_ITEMS) return { items, complete: false };
  }
  return { items, complete: true };
}

function checkOf(job: Job): ForgeCheck {
  const { name, status, allow_failure: mayFail, web_url: link } = job;
  const state = STATES[status] ?? 'pending';
  const holdsNothing = mayFail && state !== 'pending' && state !== 'success' && state !== 'skipped';
  return {
    name,
    state,
    ...checkTimes(state, job.started_at, job.finished_at),
    ...(status === 'manual' && { manual: true }),
    ...(holdsNothing && { failureAllowed: true, status }),
    ...(link && { link }),
  };
}

/**
 * What a pipeline says that its jobs don't: a failed pipeline that it started isn't among them, nor are the checks of
 * other systems, and one whose description can't be read has no jobs at all.
 */
function beyondItsJobs(
  { status, web_url: link }: GitLabPipeline,
  jobs: readonly Job[],
): readonly ForgeCheck[] {
  const state = STATES[status] ?? 'pending';
  const isSaid = jobs.some((job) => {
    const ofJob = STATES[job.status] ?? 'pending';
    return ofJob === state && (ofJob === 'pending' || !job.allow_failure);
  });
  if (state === 'success' || isSaid) return [];
  return [{ name: 'Pipeline', state, ...(status === 'manual' && { manual: true }), ...(link && { link }) }];
}
