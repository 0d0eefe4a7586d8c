import { withoutLargeMaps } from '../../../shared/cardMarkup/mapPart.ts';
import type { Card } from '../../../shared/cards/card.ts';
import type { CardMessage } from '../../../shared/cards/thread.ts';
import type { AskRecord } from '../../../shared/records/ask.ts';
import { isClosedTask, type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import { openPullLabel } from '../../../shared/records/taskDelivery.ts';
import type { SpawnIntent } from '../../../shared/records/taskIntent.ts';
import { effectiveTaskPolicies } from '../../../shared/records/taskPolicies.ts';
import { reportFactsSchema } from '../../../shared/records/taskReport.ts';
import { alreadyAllowedWords } from '../../../shared/words/allowances.ts';
import type { KnownWork } from '../../knowledge/knownFor.ts';
import type { TaskRepo } from '../../tasks/policies.ts';
import { toldToAgents } from '../../tasks/readerWords.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { isInPlace, isPanelWork } from '../../tasks/workInPlace.ts';
import { keptRefFor } from '../../workspace/workspace.ts';
import { deliverableOf } from '../starting/workShape.ts';
import { type BasisReport, renderBasisSection } from './basisSection.ts';
import { type BriefedWork, joinBrief } from './briefSections.ts';
import { renderProvenanceSection, withoutOriginReadLine, withWorkLines } from './followupBrief.ts';
import {
  type BriefedReview,
  renderEscalationBrief,
  renderIntentBrief,
  renderReviewBrief,
} from './intentBrief.ts';
import { renderSideEffectSection } from './sideEffectSection.ts';

export interface TaskBriefSources {
  readonly tasks: Pick<
    TaskService,
    'allowances' | 'capture' | 'get' | 'graph' | 'resolve' | 'timeline' | 'turns'
  >;
  readonly repos: { get(repoId: string): TaskRepo | undefined };
  readonly cards: {
    newestAnswerForTask(taskId: string): Card | undefined;
    messages(cardId: string): readonly CardMessage[];
  };
  /** The files that a card shows, where they are kept. */
  readonly mediaOf: (card: Card) => {
    readonly pictures: readonly string[];
    readonly recordings: readonly string[];
  };
  /** What is kept beyond tasks and concerns this work: how the captain wants it done, and what is known. */
  readonly knownFor?: ((work: KnownWork) => string | undefined) | undefined;
  /** Where the texts lie that were pasted into a message. */
  readonly filesOf: (message: AskRecord) => readonly string[];
  /** What areas beside the crew have to say of a task. */
  readonly addedOf?: (taskId: string) => readonly (string | undefined)[];
}

/** Work as a filing or its record describes it. */
export interface DescribedWork extends Pick<TaskRecord, 'shape' | 'repoId'> {
  /** Absent while the work is being filed. */
  readonly id?: string;
  readonly intent: SpawnIntent | null;
  /** The saved brief, which stands for work that was filed without an intent. */
  readonly prompt?: string;
}

/** What a crewmate may show of a change that nobody but the steerwright asked for. */
const FLEET_STARTED_CHANGE_WORDS =
  "The user did not ask for this change: it is a step of your steerwright's. Put up its merge card all the same, and say there in one sentence why it was made. Show them nothing else of it.";

/** The whole brief of a task, from everything that is known of it at this moment. */
export function taskBrief(work: DescribedWork, sources: TaskBriefSources, review?: BriefedReview): string {
  const { shape, repoId } = work;
  const { delivery, rigor } = effectiveTaskPolicies(
    work,
    repoId === null ? undefined : sources.repos.get(repoId),
  );
  const ending = {
    delivery: delivery.value,
    rigor: rigor.value,
    deliverable: deliverableOf(work),
    isInPlace: isInPlace(work),
    isProgramPart: shape?.program_part !== undefined,
    ...(work.id !== undefined && isPanelWork(work) && { panelsFor: work.id }),
  };
  return joinBrief(
    [
      opening(work, ending, sources, review),
      shape?.internal_step && ending.deliverable === 'change' && FLEET_STARTED_CHANGE_WORDS,
      shape?.result_schema === undefined ? undefined : resultShape(shape.result_schema),
      shape?.branch_from && startPoint(shape.branch_from, sources),
      shape?.program_part && work.id !== undefined && finishedParts(work.id, shape.branch_from, sources),
      ...(work.id === undefined ? [] : [messageFiles(work.id, sources), replacedWork(work.id, sources)]),
      ...((work.id !== undefined && sources.addedOf?.(work.id)) || []),
      shape?.escalate_from && earlierChange(shape.escalate_from, sources),
      allowedBefore(work, sources),
      shape?.basis_verified && shape.basis && basisSection(shape.basis, sources),
      shape?.review_of && reviewedPlan(shape.review_of, sources),
      shape?.side_effect && work.id !== undefined && sideEffectSection(work.id, sources),
      // As things stand when the work starts, so no brief is saved with it.
      work.id !== undefined && sources.knownFor?.(knownWork(work)),
    ].map((part) => part || undefined),
  );
}

function knownWork({ repoId, intent, prompt = '', shape }: DescribedWork): KnownWork {
  const words = intent === null ? prompt : `${intent.userWords}\n${intent.goal}`;
  return { repoId, words, isReader: shape?.unsafe_data_reader === true };
}

function opening(
  work: DescribedWork,
  ending: BriefedWork,
  sources: TaskBriefSources,
  review: BriefedReview | undefined,
): string {
  const { id, intent, shape, prompt = '' } = work;
  if (intent === null) return id === undefined ? prompt : followupOpening(id, prompt, ending, sources);
  if (review) return renderReviewBrief(intent, ending, review);
  if (shape?.escalation) {
    const { attempt, from, floor: tier } = shape.escalation;
    return renderEscalationBrief(intent, ending, { attempt, from, tier });
  }
  return renderIntentBrief(intent, ending);
}

/** A follow-up that changes something is handed what its origin found, in place of the line that points there. */
function followupOpening(
  id: string,
  prompt: string,
  ending: BriefedWork,
  { tasks }: TaskBriefSources,
): string {
  const [origin] = tasks.graph.discoveredOrigins(id);
  const report = origin && reportsOf(origin, tasks).at(-1)?.text;
  const brief = withWorkLines(prompt, ending);
  if (origin === undefined || report === undefined || ending.deliverable === 'answer') return brief;
  const key = taskHandle(origin);
  const provenance = renderProvenanceSection({ key, title: origin.title, report });
  return joinBrief([withoutOriginReadLine(brief, key), provenance]);
}

function resultShape(schema: unknown): string {
  return `Result shape: your report carries a typed result, the result field of the report tool\n${JSON.stringify(schema)}`;
}

function startPoint(reference: string, { tasks }: TaskBriefSources): string | undefined {
  const source = tasks.resolve(reference);
  if (source === undefined) return undefined;
  const branch = source.branch === '' ? '' : ` (${source.branch})`;
  return `Your working copy starts at ${taskHandle(source)} "${source.title}"'s last commit${branch}, not at the default branch. Its changes are there already: build on them, and keep its commits.`;
}

/** A part can bring together what others of its program changed. Their branches are gone, and their work is kept. */
function finishedParts(
  id: string,
  startsFrom: string | undefined,
  { tasks }: TaskBriefSources,
): string | undefined {
  const parts = tasks.graph
    .blockers(id)
    .filter((part) => part.shape?.program_part && part.status === 'done' && taskHandle(part) !== startsFrom);
  if (parts.length === 0) return undefined;
  return [
    'These parts of the program are finished. Where your goal builds on what they changed, merge that with `git merge` and the reference; one whose reference is missing changed nothing:',
    ...parts.map((part) => `- ${taskHandle(part)} "${part.title}": ${keptRefFor(part.id)}`),
  ].join('\n');
}

function messageFiles(id: string, { tasks, filesOf }: TaskBriefSources): string | undefined {
  const message = tasks.capture.messageBehind(id);
  const files = message ? filesOf(message) : [];
  if (files.length === 0) return undefined;
  return [
    "The files that came with the user's message; open them:",
    ...files.map((file) => `- ${file}`),
  ].join('\n');
}

/** What a dropped task had reported, for the one that does its work again. */
function replacedWork(id: string, { tasks }: TaskBriefSources): string | undefined {
  const replaced = tasks.graph.linksTo(id, 'replaced-by').flatMap(({ fromId }) => tasks.get(fromId) ?? []);
  return joinBrief(
    replaced.map((task) => {
      const reports = reportsOf(task, tasks).map(({ text }) => text);
      const told =
        reports.length === 0 ? ['It had reported nothing.'] : ['What it had reported:', ...reports];
      return [`This task starts ${taskHandle(task)} "${task.title}" again.`, ...told].join('\n');
    }),
  );
}

/** What the captain allowed to this work, and to what it takes over. */
function allowedBefore({ id, shape }: DescribedWork, { tasks }: TaskBriefSources): string | undefined {
  const task = id ?? tasks.resolve(shape?.escalate_from ?? '')?.id;
  return task === undefined ? undefined : alreadyAllowedWords(tasks.allowances.alreadyAllowed({ id: task }));
}

/** A change that the last attempt left open. */
function earlierChange(reference: string, { tasks }: TaskBriefSources): string | undefined {
  const attempt = tasks.resolve(reference);
  return attempt && openPull(attempt);
}

function openPull(attempt: TaskRecord): string | undefined {
  const change = openPullLabel(attempt.delivery);
  if (change === undefined) return undefined;
  const { prUrl } = attempt.delivery ?? {};
  const address = prUrl === undefined ? '' : ` at ${prUrl}`;
  return `The pull request ${change} on branch ${attempt.branch} is still open${address}, from ${taskHandle(attempt)}. You can build on top of it or overwrite it.`;
}

/** A review judges work by the plan that it was built on, and by what the captain said to that. */
function reviewedPlan(reference: string, sources: TaskBriefSources): string | undefined {
  const { shape } = sources.tasks.resolve(reference) ?? {};
  return shape?.basis_verified && shape.basis ? basisSection(shape.basis, sources) : undefined;
}

function basisSection(reference: string, sources: TaskBriefSources): string | undefined {
  const { tasks, cards, mediaOf } = sources;
  const basis = tasks.resolve(reference);
  if (basis === undefined) return undefined;
  const card = cards.newestAnswerForTask(basis.id);
  return renderBasisSection({
    id: basis.id,
    key: taskHandle(basis),
    title: basis.title,
    userWords: basis.intent?.userWords ?? '',
    reports: reportsOf(basis, tasks),
    ...(card && {
      card: {
        body: toldToAgents(basis, withoutLargeMaps(card.body), card.createdAt),
        ...mediaOf(card),
        thread: cards.messages(card.id).map(({ who, text, contributor, at }) => ({
          who: contributor?.label ?? who,
          text: who === 'captain' ? text : toldToAgents(basis, text, at),
        })),
      },
    }),
  });
}

function sideEffectSection(id: string, { tasks, repos }: TaskBriefSources): string | undefined {
  const waits = tasks.graph.blockers(id);
  if (waits.length === 0) return undefined;
  return renderSideEffectSection(
    waits.map((wait) => ({
      key: taskHandle(wait),
      title: wait.title,
      isClosed: isClosedTask(wait),
      closedReason: wait.closedReason,
      delivery: effectiveTaskPolicies(wait, wait.repoId === null ? undefined : repos.get(wait.repoId))
        .delivery.value,
      outcome: wait.outcome,
      outcomeSummary: wait.outcomeSummary,
      shape: wait.shape,
      result: tasks.turns.latestResult(wait.id)?.value,
    })),
  );
}

/** All that a task reported, the oldest first; a question that was answered in words has only its answer. */
function reportsOf(task: TaskRecord, tasks: TaskBriefSources['tasks']): readonly BasisReport[] {
  const timeline = tasks.timeline(task.id);
  const reports = timeline
    .filter(({ kind }) => kind === 'report')
    .map(({ id: eventId, text, data }) => {
      const result = reportFactsSchema.safeParse(data).data?.result;
      return { eventId, text, ...(result !== undefined && { result }) };
    });
  const last = timeline.at(-1);
  if (reports.length > 0 || task.outcome === null || last === undefined) return reports;
  return [{ eventId: last.id, text: task.outcome }];
}
