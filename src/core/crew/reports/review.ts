import { joinedWords } from '../../../shared/common/joinedWords.ts';
import { standingOverride } from '../../../shared/records/holdOverride.ts';
import { type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import { passedPhrases } from '../../../shared/words/overrides.ts';
import type { TaskCopies } from '../../tasks/taskCopies.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { WorkspaceService } from '../../workspace/workspace.ts';
import type { BriefedReview } from '../brief/intentBrief.ts';
import { STALL_WAKE_MS } from '../standing/ladderRungs.ts';

/** The version of another task's work that a review is given. */
export interface AssignedReview extends BriefedReview {
  /** Whether the builder has edits that the version lacks; null when that can't be read. */
  readonly uncommitted: boolean | null;
}

export interface ReviewedCopies {
  readonly taskCopies: Pick<TaskCopies, 'branchHead' | 'heldWork'>;
  readonly workspace: Pick<WorkspaceService, 'reviewChangedFiles'>;
}

/** Gives a review what its builder has committed by now, or the version that it was given before. */
export async function assignReview(
  { taskCopies, workspace }: ReviewedCopies,
  builder: TaskRecord,
  assigned?: string,
): Promise<AssignedReview> {
  const { repoDir, branch, delivery } = builder;
  const head = assigned ?? (await taskCopies.branchHead(builder));
  if (head === null) throw new Error(`${taskHandle(builder)} has committed nothing that could be reviewed.`);
  const status = await taskCopies.heldWork(builder);
  const override = standingOverride(delivery, head);
  const phrases = passedPhrases(override?.holds ?? []);
  return {
    branch,
    head,
    files: await workspace.reviewChangedFiles(repoDir, head),
    ...(delivery?.prUrl && { pullRequest: delivery.prUrl }),
    ...(override &&
      phrases.length > 0 && {
        override: { words: override.words, holds: joinedWords(phrases), until: override.until },
      }),
    uncommitted: status?.dirty ?? null,
  };
}

/** What the open reviews of a task's work mean for its builder. */
export function reviewsOf(
  tasks: { readonly graph: Pick<TaskService['graph'], 'openReviews'> },
  { id, delivery }: TaskRecord,
  now: number,
): { readonly open: boolean; readonly toReread: boolean } {
  const reviews = tasks.graph.openReviews(id);
  const findings = delivery?.reviewVerdict === 'findings' ? delivery.reviewFrom : undefined;
  return {
    open: reviews.some((review) => isUnderWay(review, now)),
    toReread: reviews.some((review) => review.id === findings),
  };
}

/** Until its verdict is there, and the steerwright has had time to act on it: nobody else would move the builder then. */
function isUnderWay({ status, backlogSince, outcome, idleSince }: TaskRecord, now: number): boolean {
  if (status !== 'active' || backlogSince !== null) return false;
  return outcome === null || now - (idleSince ?? now) < STALL_WAKE_MS;
}
