import { z } from 'zod';
import type { ForgeCheckState } from '../../../shared/forge/forgeKinds.ts';
import { checkTimes } from '../checkTimes.ts';
import type { ForgeCheck, ForgeChecks } from '../forge.ts';
import type { GitHubClient } from './githubClient.ts';

/** More checks than this on one version are read no further. */
const MAX_CHECKS = 1_000;

const repositorySchema = z.object({ id: z.number().optional(), full_name: z.string().optional() });

const checkRunSchema = z.object({
  name: z.string(),
  status: z.string(),
  conclusion: z.string().nullable(),
  html_url: z.string().nullish(),
  started_at: z.string().nullish(),
  completed_at: z.string().nullish(),
  output: z.object({ title: z.string().nullish() }).nullish(),
  check_suite: z.object({ id: z.number() }).nullish(),
});
type CheckRun = z.infer<typeof checkRunSchema>;
const checkRunsSchema = z.object({ total_count: z.number(), check_runs: z.array(checkRunSchema) });

const statusSchema = z.object({
  id: z.number(),
  context: z.string(),
  state: z.string(),
  description: z.string().nullish(),
  target_url: z.string().nullish(),
  created_at: z.string().nullish(),
  updated_at: z.string().nullish(),
});
const statusesSchema = z.object({ total_count: z.number(), statuses: z.array(statusSchema) });

const workflowRunSchema = z.object({
  name: z.string().nullish(),
  event: z.string(),
  workflow_id: z.number(),
  status: z.string().nullable(),
  conclusion: z.string().nullable(),
  html_url: z.string().nullish(),
  check_suite_id: z.number().optional(),
  repository: repositorySchema.nullish(),
  head_repository: repositorySchema.nullish(),
});
type WorkflowRun = z.infer<typeof workflowRunSchema>;
const workflowRunsSchema = z.object({ total_count: z.number(), workflow_runs: z.array(workflowRunSchema) });

const STATES: Readonly<Record<string, ForgeCheckState>> = {
  success: 'success',
  neutral: 'neutral',
  skipped: 'skipped',
  cancelled: 'cancelled',
  // Nobody reported its end.
  stale: 'cancelled',
  pending: 'pending',
};

/** A repository as a run names it. */
export type RunRepository = z.infer<typeof repositorySchema>;

/** Whether a run belongs to the repository that was asked for; nothing when neither ids nor names can tell. */
export function repositoryMatch(
  run: RunRepository | null | undefined,
  asked: RunRepository,
): boolean | undefined {
  if (run?.id !== undefined && asked.id !== undefined) return run.id === asked.id;
  if (run?.full_name === undefined || asked.full_name === undefined) return undefined;
  return run.full_name.toLowerCase() === asked.full_name.toLowerCase();
}

/**
 * Every check on a version, in GitHub's order: those that apps and workflows report, then the statuses. Without a source,
 * the version is one of the project's own, whatever that is called now.
 */
export async function readGitHubChecks(
  client: GitHubClient,
  path: string,
  version: string,
  source?: string,
): Promise<ForgeChecks> {
  const commit = `${path}/commits/${version}`;
  const checks = await readAll(client, `${commit}/check-runs`, checkRunsSchema, (page) => page.check_runs);
  const statuses = await readAll(client, `${commit}/status`, statusesSchema, (page) => page.statuses);
  const runs = await readAll(
    client,
    `${path}/actions/runs?head_sha=${version}`,
    workflowRunsSchema,
    (page) => page.workflow_runs,
  );
  const own = runs.items.filter(({ head_repository: head, repository }) => {
    return repositoryMatch(head, source === undefined ? (repository ?? {}) : { full_name: source }) !== false;
  });
  return {
    items: [
      ...checks.items.map(checkOf),
      ...newestOfEach(own).flatMap((run) => beyondItsJobs(run, checks.items)),
      ...statuses.items.map((status) => ({
        name: status.context,
        state: stateOf(status.state),
        ...checkTimes(stateOf(status.state), status.created_at, status.updated_at),
        statusId: status.id,
        ...(status.description && { detail: status.description }),
        ...(status.target_url && { link: status.target_url }),
      })),
    ],
    complete: checks.complete && statuses.complete && runs.complete,
  };
}

async function readAll<Page extends { readonly total_count: number }, Item>(
  client: GitHubClient,
  path: string,
  schema: z.ZodType<Page>,
  itemsOf: (page: Page) => readonly Item[],
): Promise<{ readonly items: readonly Item[]; readonly complete: boolean }> {
  const items: Item[] = [];
  for await (const page of client.pages(path, schema, itemsOf)) {
    items.push(...itemsOf(page));
    if (items.length >= page.total_count) return { items, complete: true };
    if (items.length >= MAX_CHECKS) return { items, complete: false };
  }
  return { items, complete: true };
}

function checkOf(check: CheckRun): ForgeCheck {
  const { name, status, conclusion, html_url, output } = check;
  const state = status === 'completed' ? stateOf(conclusion) : 'pending';
  return {
    name,
    state,
    ...checkTimes(state, check.started_at, check.completed_at),
    ...(output?.title && { detail: output.title }),
    ...(html_url && { link: html_url }),
  };
}

/**
 * What a workflow run says that its jobs don't: jobs that wait for others aren't there yet, and a run that never began,
 * or that waits for a person's leave, has none.
 */
function beyondItsJobs(run: WorkflowRun, checks: readonly CheckRun[]): readonly ForgeCheck[] {
  const jobs = checks.filter(({ check_suite }) => check_suite && check_suite.id === run.check_suite_id);
  const check = { name: run.name ?? 'Workflow', ...(run.html_url && { link: run.html_url }) };
  if (run.status !== 'completed') {
    return jobs.some(({ status }) => status !== 'completed') ? [] : [{ ...check, state: 'pending' }];
  }
  if (jobs.length > 0) return [];
  if (run.conclusion === 'action_required') return [{ ...check, state: 'pending', manual: true }];
  return [{ ...check, state: stateOf(run.conclusion) }];
}

/** GitHub lists the newest run first; an older one of the same workflow and event no longer counts. */
function newestOfEach(runs: readonly WorkflowRun[]): readonly WorkflowRun[] {
  const newest = new Map<string, WorkflowRun>();
  for (const run of runs) {
    const key = `${run.workflow_id} ${run.event}`;
    if (!newest.has(key)) newest.set(key, run);
  }
  return [...newest.values()];
}

/** Any other end, such as "timed_out" or "error", is a failure. */
function stateOf(word: string | null): ForgeCheckState {
  return STATES[word ?? ''] ?? 'failure';
}
