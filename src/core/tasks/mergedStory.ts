import type { TaskActor, TaskRecord } from '../../shared/records/task.ts';
import type { AfterMergeStep } from '../../shared/records/taskAfterMerge.ts';
import { approvalOf } from './approval.ts';

export interface AgreedSteps {
  readonly steps: readonly AfterMergeStep[];
  /** The card on which the captain saw these very steps and clicked to merge. */
  readonly clickedCard?: string;
}

/**
 * The steps that were to follow a merge: those of the offer that the captain clicked, where that offer is recorded,
 * else those of the story that the merge card showed last.
 */
export function agreedSteps(task: TaskRecord, mergedBy: TaskActor | undefined): AgreedSteps {
  const story = task.delivery?.presentation;
  if (story === undefined) return { steps: [] };
  const stepsOf = (revision: number | undefined) =>
    story.revisions.find((saved) => saved.revision === revision)?.afterMerge ?? [];
  const click = captainsClick(task, mergedBy);
  const offer = task.delivery?.completionOffers?.findLast(
    ({ cardId, offerId }) =>
      cardId === click?.card &&
      (offerId === undefined || click.offer === undefined || offerId === click.offer),
  );
  if (click === undefined || offer?.presentationRevision === undefined) {
    return { steps: stepsOf(story.completion?.revision) };
  }
  return { steps: stepsOf(offer.presentationRevision), clickedCard: click.card };
}

/** The captain's own click on a merge card; a merge that the app or the steerwright made has none. */
function captainsClick(
  { delivery }: TaskRecord,
  mergedBy: TaskActor | undefined,
): { readonly card: string; readonly offer: string | undefined } | undefined {
  const approval = approvalOf({ delivery });
  if (approval?.status === 'consumed' || approval?.status === 'standing') {
    const { issuer, fromWords, card } = approval;
    return issuer === 'captain' && !fromWords && card ? { card: card.id, offer: card.offerId } : undefined;
  }
  const click = mergedBy === 'captain' ? delivery?.mergeClick : undefined;
  return click && { card: click.cardId, offer: click.offerId };
}
