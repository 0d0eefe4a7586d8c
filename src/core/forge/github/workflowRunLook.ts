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
  /** No run up to this id is told any more. */
  before: z.number(),
  /** The later ones that have ended and were seen. */
  ended: z.array(z.number()),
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
 * came before the rule began.
 */
export async function lookAtRuns(
  event: 'workflow_run_failed' | 'workflow_run_finished',
  filter: RunFilter,
  read: LookReader,
  mark: LookMark | undefined,
): Promise<RunLook> {
  const runs = await runsSince(read, filter.repository, mark?.before ?? Number.POSITIVE_INFINITY);
  const newest = Math.max(mark?.before ?? 0, ...runs.map(({ id }) => id));
  if (mark === undefined) return { told: [], mark: { before: newest, ended: [] } };
  const told: ToldRun[] = [];
  for (const run of runs.toReversed()) {
    if (!hasEnded(run) || mark.ended.includes(run.id) || !fits(run, filter)) continue;
    const words = await wordsOf(run, event, read);
    if (words !== undefined) told.push({ id: String(run.id), words });
  }
  return { told, mark: nextMark(runs, newest, mark, filter) };
}

/** The runs after one, the newest first; at least one page of them is read. */
async function runsSince(read: LookReader, repository: string, before: number): Promise<readonly Run[]> {
  // A run that begins between two pages moves the others on, and the next page tells one of them again.
  const runs = new Map<number, Run>();
  const path = `/repos/${repository}/actions/runs`;
  let pages = 0;
  for await (const { workflow_runs } of pagesOf(read, path, runsSchema)) {
    for (const run of workflow_runs) runs.set(run.id, run);
    pages += 1;
    if (pages === PAGES_READ || workflow_runs.some(({ id }) => id <= before)) break;
  }
  return [...runs.values()].filter(({ id }) => before === Number.POSITIVE_INFINITY || id > before);
}

/** A run of the rule's that still goes on keeps the mark before it, so that its end is told. */
function nextMark(runs: readonly Run[], newest: number, { ended }: LookMark, filter: RunFilter): LookMark {
  const going = runs.filter((run) => !hasEnded(run) && fits(run, filter)).map(({ id }) => id);
  const before = Math.min(newest, ...going.map((id) => id - 1));
  const seen = new Set([...ended, ...runs.filter(hasEnded).map(({ id }) => id)]);
  return { before, ended: [...seen].filter((id) => id > before) };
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
    const { status = 'nothing', body, nextPath } = answer;
    if (status === 'nothing' || status >= 300) throw new Error(`GitHub answered ${status} for ${path}.`);
    yield schema.parse(body);
    path = nextPath;
  }
}

function answerIn(text: string): Answer {
  try {
    return answerSchema.parse(JSON.parse(text));
  } catch {
    // Whoever reads for the looks says in words why it could not.
    throw new Error(text);
  }
}
