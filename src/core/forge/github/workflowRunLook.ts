import { z } from 'zod';

/** Reads one path of GitHub's API, following a project that moved, and answers JSON with status, body and next page. */
export type LookReader = (path: string) => Promise<string>;

export interface RunFilter {
  /** Owner and name. */
  readonly repository: string;
  /** A workflow's name, or its file's. */
  readonly workflow?: string | undefined;
  readonly branch?: string | undefined;
}

/** How far the looks for one rule have seen. */
export const lookMarkSchema = z.object({
  /** The newest run that was there. */
  newest: z.number(),
  /** The rule's runs up to that one which had not ended; who was asked about longest ago comes first. */
  going: z.array(z.number()),
});
export type LookMark = z.infer<typeof lookMarkSchema>;

/** A run that ended, in words that quote strangers. */
export interface ToldRun {
  readonly id: string;
  readonly words: string;
}

export interface RunLook {
  /** What is new, the oldest first. */
  readonly told: readonly ToldRun[];
  /** To be saved together with what was told. */
  readonly mark: LookMark;
}

/** A run's record is long, and an answer is read only so far. */
const PAGE_LENGTH = 20;
/** A look that finds more than this since the last one passes over the oldest. */
const PAGES_READ = 10;
/** A run can wait for an approval for weeks. So many of those that the pages don't tell are asked about one by one. */
const ASKED_ABOUT = 5;
const MOST_GOING = 100;
const FAILED = ['failure', 'timed_out', 'startup_failure'];

const answerSchema = z.object({
  status: z.number().optional(),
  body: z.unknown(),
  nextPath: z.string().optional(),
});
type Answer = z.infer<typeof answerSchema>;
const projectSchema = z.object({ id: z.number(), full_name: z.string() });
const runSchema = z.object({
  id: z.number(),
  name: z.string().nullish(),
  path: z.string(),
  repository: projectSchema,
  /** Nothing where the fork is gone. */
  head_repository: projectSchema.nullish(),
  head_branch: z.string().nullable(),
  head_sha: z.string(),
  event: z.string(),
  status: z.string().nullable(),
  conclusion: z.string().nullable(),
  run_attempt: z.number().default(1),
});
type Run = z.infer<typeof runSchema>;
const runsSchema = z.object({ workflow_runs: z.array(runSchema) });
const endSchema = z.object({ name: z.string(), conclusion: z.string().nullish() });
const jobsSchema = z.object({ jobs: z.array(endSchema.extend({ steps: z.array(endSchema).default([]) })) });
type Job = z.infer<typeof jobsSchema>['jobs'][number];

/**
 * Tells the runs that ended since the last look, each once. The first look, without a mark, tells none: what is there
 * came before the rule began. With `underWay`, later ones tell how those end that go on then.
 */
export async function lookAtRuns(
  event: 'workflow_run_failed' | 'workflow_run_finished',
  filter: RunFilter,
  read: LookReader,
  mark: LookMark | undefined,
  underWay = false,
): Promise<RunLook> {
  const seen = await runsSince(read, filter.repository, mark?.newest ?? Number.POSITIVE_INFINITY);
  const newest = Math.max(mark?.newest ?? 0, ...seen.keys());
  if (mark === undefined) {
    const going = underWay ? [...seen.values()].filter((run) => !hasEnded(run) && fits(run, filter)) : [];
    return { told: [], mark: { newest, going: going.map(({ id }) => id) } };
  }
  const untold = mark.going.filter((id) => !seen.has(id));
  for (const id of untold.slice(0, ASKED_ABOUT)) {
    const run = await runOf(read, filter.repository, id);
    if (run) seen.set(id, run);
  }
  const told: ToldRun[] = [];
  const going = untold.slice(ASKED_ABOUT);
  for (const run of [...seen.values()].toSorted((one, other) => one.id - other.id)) {
    if ((run.id <= mark.newest && !mark.going.includes(run.id)) || !fits(run, filter)) continue;
    const words = hasEnded(run) ? await wordsOf(run, event, read) : undefined;
    if (words !== undefined) told.push({ id: String(run.id), words });
    if (!hasEnded(run)) going.push(run.id);
  }
  return { told, mark: { newest, going: going.slice(-MOST_GOING) } };
}

/** The newest runs, by id, back to one that was there before; at least one page of them is read. */
async function runsSince(read: LookReader, repository: string, before: number): Promise<Map<number, Run>> {
  // A run that begins between two pages moves the others on, and the next page tells one of them again.
  const runs = new Map<number, Run>();
  let pages = 0;
  for await (const { workflow_runs } of pagesOf(read, runsPath(repository), runsSchema)) {
    for (const run of workflow_runs) runs.set(run.id, run);
    pages += 1;
    if (pages === PAGES_READ || workflow_runs.some(({ id }) => id <= before)) break;
  }
  return runs;
}

/** Nothing for a run that was deleted. */
async function runOf(read: LookReader, repository: string, id: number): Promise<Run | undefined> {
  const path = `${runsPath(repository)}/${id}`;
  const answer = answerIn(await read(path));
  return answer.status === 404 ? undefined : runSchema.parse(bodyOf(answer, path));
}

function runsPath(repository: string): string {
  return `/repos/${repository}/actions/runs`;
}

function hasEnded({ status }: Run): boolean {
  return status === 'completed';
}

function fits(run: Run, { workflow, branch }: RunFilter): boolean {
  if (run.head_repository?.id !== run.repository.id) return false;
  if (branch !== undefined && run.head_branch !== branch) return false;
  // A path can name the version that the workflow was read at.
  const file = run.path.replace(/@.*/, '');
  return workflow === undefined || [run.name, file, file.split('/').at(-1)].includes(workflow);
}

/** Nothing for a run that the event doesn't tell. */
async function wordsOf(run: Run, event: string, read: LookReader): Promise<string | undefined> {
  const conclusion = run.conclusion ?? 'unknown';
  const canFail = FAILED.includes(conclusion) || conclusion === 'cancelled';
  if (!canFail && event === 'workflow_run_failed') return undefined;
  const failed = canFail ? await failedJobs(run, read) : [];
  // A newer run takes the place of an older one; a workflow ends its own jobs only after one of them failed.
  if (conclusion === 'cancelled' && failed.length === 0 && event === 'workflow_run_failed') return undefined;
  const { id, name, path, repository, head_branch, head_sha, run_attempt } = run;
  const jobs = failed.length === 0 ? '' : ` Failed jobs: ${failed.map(jobWords).join(', ')}.`;
  return (
    `Run ${id} of workflow "${name ?? path}" (${path}) in ${repository.full_name} on branch ${head_branch ?? 'none'}, ` +
    `from ${run.event}: ended ${conclusion}, attempt ${run_attempt}, at version ${head_sha}.${jobs}`
  );
}

async function failedJobs({ id, repository }: Run, read: LookReader): Promise<readonly Job[]> {
  const failed: Job[] = [];
  const path = `/repos/${repository.full_name}/actions/runs/${id}/jobs`;
  for await (const { jobs } of pagesOf(read, path, jobsSchema)) {
    failed.push(...jobs.filter(({ conclusion }) => FAILED.includes(conclusion ?? '')));
  }
  return failed;
}

function jobWords({ name, steps }: Job): string {
  const step = steps.find(({ conclusion }) => FAILED.includes(conclusion ?? ''));
  return step === undefined ? name : `${name} at step "${step.name}"`;
}

async function* pagesOf<Page>(read: LookReader, list: string, schema: z.ZodType<Page>): AsyncGenerator<Page> {
  let path: string | undefined = `${list}?per_page=${PAGE_LENGTH}`;
  while (path !== undefined) {
    const answer: Answer = answerIn(await read(path));
    yield schema.parse(bodyOf(answer, path));
    path = answer.nextPath;
  }
}

function bodyOf({ status, body }: Answer, path: string): unknown {
  if (status === undefined || status >= 300) {
    throw new Error(`GitHub answered ${status ?? 'nothing'} for ${path}.`);
  }
  return body;
}

function answerIn(text: string): Answer {
  try {
    return answerSchema.parse(JSON.parse(text));
  } catch {
    // Whoever reads for the looks says in words why it could not.
    throw new Error(text);
  }
}
