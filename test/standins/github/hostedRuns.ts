import type { IncomingMessage } from 'node:http';
import type { Answer } from '../hosts/answer.ts';
import type { HostedProject } from './hostedProject.ts';

/** Where GitHub sends those who fetch a log or an archive. */
export const STORAGE = 'results.blob.core.windows.net';

export interface HostedJob {
  readonly id: number;
  readonly name: string;
  /** Nothing while it runs. */
  conclusion?: 'success' | 'failure' | 'cancelled';
  readonly log: string;
  /** The step at which it failed. */
  readonly failedStep?: string;
}

export interface HostedArtifact {
  readonly id: number;
  readonly name: string;
  readonly archive: Buffer;
  expired?: boolean;
  /** What its record says, where that is not the archive's own size. */
  saidSize?: number;
}

/** A run of a workflow, with what it left. */
export interface HostedRun {
  readonly id: number;
  readonly name: string;
  readonly headSha: string;
  readonly branch?: string;
  /** The project whose commit it ran for, where that is a fork. */
  readonly from?: HostedProject;
  conclusion?: HostedJob['conclusion'] | 'action_required' | 'startup_failure';
  readonly jobs: readonly HostedJob[];
  readonly artifacts: readonly HostedArtifact[];
}

export function runAnswer(project: HostedProject, run: HostedRun) {
  return {
    id: run.id,
    name: run.name,
    event: 'push',
    workflow_id: 1,
    check_suite_id: run.id,
    head_sha: run.headSha,
    head_branch: run.branch ?? 'main',
    path: `.github/workflows/${run.name.toLowerCase()}.yml`,
    run_attempt: 1,
    ...endOf(run),
    html_url: `https://github.com/${project.fullName}/actions/runs/${run.id}`,
    repository: namedProject(project),
    head_repository: namedProject(run.from ?? project),
  };
}

export function jobAnswer(run: HostedRun, job: HostedJob) {
  const { failedStep } = job;
  const steps = [
    { name: 'Set up job', number: 1, ...endOf({ conclusion: 'success' }) },
    ...(failedStep ? [{ name: failedStep, number: 2, ...endOf({ conclusion: 'failure' }) }] : []),
  ];
  return { id: job.id, run_id: run.id, name: job.name, head_sha: run.headSha, steps, ...endOf(job) };
}

function namedProject({ id, fullName }: HostedProject) {
  return { id, full_name: fullName };
}

export function artifactAnswer(run: HostedRun, artifact: HostedArtifact) {
  return {
    id: artifact.id,
    name: artifact.name,
    size_in_bytes: artifact.saidSize ?? artifact.archive.length,
    expired: artifact.expired ?? false,
    workflow_run: { id: run.id, head_sha: run.headSha },
  };
}

/** A signed address, which lives for a short time. */
export function storedAt(kind: 'logs' | 'artifacts', id: number): Answer {
  return { status: 302, headers: { location: `https://${STORAGE}/${kind}/${id}?sig=signed` } };
}

/** What the storage holds at a signed address. */
export function stored(
  projects: readonly HostedProject[],
  { pathname, search }: URL,
  headers: IncomingMessage['headers'],
): Answer {
  const [, kind, id] = /^\/(logs|artifacts)\/(\d+)\?sig=signed$/.exec(pathname + search) ?? [];
  const runs = projects.flatMap((project) => project.runs);
  const bytes =
    kind === 'logs'
      ? runs.flatMap(({ jobs }) => jobs).find((job) => String(job.id) === id)?.log
      : runs.flatMap(({ artifacts }) => artifacts).find((artifact) => String(artifact.id) === id)?.archive;
  if (bytes === undefined || headers.authorization !== undefined) return { status: 403 };
  return { status: 200, bytes: Buffer.from(bytes) };
}

function endOf({ conclusion }: Pick<HostedRun, 'conclusion'>) {
  return { status: conclusion === undefined ? 'in_progress' : 'completed', conclusion: conclusion ?? null };
}
