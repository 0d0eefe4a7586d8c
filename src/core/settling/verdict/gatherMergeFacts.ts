import { errorWords } from '../../../shared/common/errorWords.ts';
import { forgeOf, isSameProject } from '../../../shared/forge/forgeOf.ts';
import type { CheckReading } from '../../../shared/records/changeChecks.ts';
import { standingOverride } from '../../../shared/records/holdOverride.ts';
import { candidateHead, type MergeAuthorization } from '../../../shared/records/mergeApproval.ts';
import { isClosedTask, type MergeActor, type TaskRecord } from '../../../shared/records/task.ts';
import type { Forge, ForgeChange } from '../../forge/forge.ts';
import { requireNamedTitle } from '../../forge/namedTitle.ts';
import type { SettleRefusal } from '../../tasks/refusals.ts';
import { askingCard } from '../closing/askingCard.ts';
import { waitingGuidance } from '../closing/waitingGuidance.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import { type MergeFacts, type MergeReason, type MergeRoad, mergeVerdict } from './mergeVerdict.ts';

export type VerdictHost = Pick<
  SettleServiceHost,
  'cards' | 'forgeOf' | 'inbox' | 'namingRule' | 'now' | 'repoOf' | 'stories' | 'tasks'
>;

/** How long a merge whose answer was lost may stay open on its host before the captain is asked again. */
export const OUTCOME_BOUND_MS = 10 * 60_000;

/** A merge as one of its roads asks about it. */
export interface MergeAsk {
  readonly road: MergeRoad;
  readonly by?: MergeActor | undefined;
  readonly approval?: MergeAuthorization | undefined;
  /** A pull request that was prepared for the task goes in, and not its own change. */
  readonly isReviewed?: boolean | undefined;
  /** The version that was agreed to, where no approval names it. */
  readonly agreed?: string | undefined;
  /** Open parts stay planned, or the task goes on. */
  readonly leavesParts?: boolean | undefined;
  /** What the captain has said since then counts, unless the crewmate has taken it in. */
  readonly unheardSince?: number | undefined;
  /** What was read of the change, by whoever asks. The record is read here, at every look anew. */
  readonly seen?: SeenChange | undefined;
}

export interface SeenChange {
  readonly head?: string | undefined;
  readonly checks?: {
    readonly reading: CheckReading | undefined;
    /** Failures that its crewmate explained, or that the captain passed. */
    readonly known: readonly string[];
  };
  readonly title?: string;
  /** The task's own change where its code host shows it; another one carries no story. */
  readonly told?: { readonly change: ForgeChange; readonly forge: Forge } | undefined;
}

/** Whether the task's change may go in now: every reason against it, the weightiest first. It waits for nothing. */
export function verdictOn(host: VerdictHost, taskId: string, ask: MergeAsk): readonly MergeReason[] {
  return mergeVerdict(gatherMergeFacts(host, host.tasks.graph.mustResolve(taskId), ask));
}

export function gatherMergeFacts(host: VerdictHost, task: TaskRecord, ask: MergeAsk): MergeFacts {
  const { cards, tasks } = host;
  const { approval, road, by = approval && actorOf(approval), seen = {} } = ask;
  const { delivery, shape } = task;
  const policies = tasks.policiesOf(task);
  const agreed = approval ? candidateHead(approval) : ask.agreed;
  const version = seen.head ?? agreed ?? delivery?.headSha;
  const leavesParts = ask.leavesParts || approval?.proceedWithOpen || approval?.continues;
  return {
    ...{ road, by, approval, agreed, head: seen.head },
    isReviewed: ask.isReviewed === true || approval?.review !== undefined,
    front: delivery?.mergeAuthorization,
    sent: sentBefore(host, task),
    isClosed: isClosedTask(task),
    deliverable: shape?.deliverable ?? 'change',
    delivery: policies.delivery.value,
    autonomy: policies.autonomy.value,
    rigor: policies.rigor.value,
    isAtTarget: approval === undefined || isAtTarget(host, task, approval),
    isCardUp: approval === undefined || cards.has(approval.card.id),
    passed: delivery?.override && (standingOverride(delivery, version)?.holds ?? []),
    hasNewerWords: approval ? isHeldByWords(approval) : hasUnheard(host, task, ask.unheardSince),
    parts: by === undefined || leavesParts ? undefined : openParts(host, task),
    waits: tasks.graph.blockerRefusal(task.id),
    question: askingCard(cards.about(task.id), { merges: true })?.title,
    review: {
      verdict: delivery?.reviewVerdict,
      heads: [delivery?.reviewSha, delivery?.reviewCarrySha],
    },
    checks: version === undefined ? undefined : checksOf(host, task, version, seen),
    story: storyProblem(host, task, seen),
    name: nameProblem(host, seen),
  };
}

/** Who merges where this approval is carried out. */
export function actorOf({ issuer }: Pick<MergeAuthorization, 'issuer'>): MergeActor {
  return issuer === 'captain' ? 'captain' : 'app';
}

/** Whether the project still lies where the approval says; one of another project is compared with its own merge. */
function isAtTarget(
  { repoOf }: VerdictHost,
  task: TaskRecord,
  { target, review }: MergeAuthorization,
): boolean {
  const repo = repoOf(task);
  if (review) return repo !== undefined;
  return (
    isSameProject(forgeOf(repo?.origin), target) &&
    target.repoId === task.repoId &&
    target.branch === task.branch
  );
}

/** Only where a host names no version could a merge that left before be taken for the next one. */
function sentBefore({ forgeOf, now, repoOf }: VerdictHost, task: TaskRecord): MergeFacts['sent'] {
  const { attempt, unsettled = [] } = task.delivery?.mergeAuthorization ?? {};
  if (attempt === undefined && unsettled.length === 0) return undefined;
  const repo = repoOf(task);
  if (!repo || forgeOf(repo)?.mergeNamesNoVersion !== true) return undefined;
  return unsettled.some(({ at }) => at > now() - OUTCOME_BOUND_MS) ? 'recent' : 'old';
}

function isHeldByWords({ guidance }: MergeAuthorization): boolean {
  return guidance !== undefined && guidance.latest > guidance.declared;
}

function hasUnheard({ inbox }: VerdictHost, { id }: TaskRecord, since: number | undefined): boolean {
  if (since === undefined) return false;
  return waitingGuidance(inbox, id).some(
    ({ origin, createdAt }) => origin === 'captain' && createdAt > since,
  );
}

/** The parts that nobody said may stay planned. A look at the task itself is none. */
function openParts({ tasks }: VerdictHost, task: TaskRecord): SettleRefusal | undefined {
  const refusal = tasks.graph.partsRefusal(task);
  const isLook = (id: string) => tasks.resolve(tasks.get(id)?.shape?.review_of ?? '')?.id === task.id;
  return refusal?.tasks.every(({ id }) => isLook(id)) ? undefined : refusal;
}

function checksOf(
  { repoOf }: VerdictHost,
  task: TaskRecord,
  head: string,
  { checks }: SeenChange,
): MergeFacts['checks'] {
  return checks && { head, ...checks, noneInProject: repoOf(task)?.noChecks !== undefined };
}

function storyProblem(
  { stories }: VerdictHost,
  { id, delivery }: TaskRecord,
  { told }: SeenChange,
): string | undefined {
  if (told === undefined || (delivery?.presentation?.revisions.length ?? 0) === 0) return undefined;
  return problemOf(() => stories.assertPublished(id, told.change, told.forge));
}

function nameProblem({ namingRule }: VerdictHost, { title }: SeenChange): string | undefined {
  return title === undefined ? undefined : problemOf(() => requireNamedTitle(title, namingRule()));
}

function problemOf(check: () => void): string | undefined {
  try {
    check();
    return undefined;
  } catch (error) {
    return errorWords(error);
  }
}
