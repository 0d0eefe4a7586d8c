/*
 * Puts the review and repair classes behind the one Reviewing interface and hands each call on
 * with its arguments unchanged. The answers, refusals and errors are those of the class that does
 * the work; the only state here is the three instances made in the constructor.
 */
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { MergeGuard, MergeOutcome, MergeReceipt, Reviewing } from '../settlingCore.ts';
import { ApprovedRepairs } from './approvedRepairs.ts';
import { MergeReviews } from './mergeReviews.ts';
import { RepairAssessments } from './repairAssessments.ts';

/**
 * Derived from the two constructors, so a host member that either class comes to need is demanded
 * here as well.
 */
type Host = ConstructorParameters<typeof MergeReviews>[0] &
  ConstructorParameters<typeof ApprovedRepairs>[0] &
  Pick<SettleServiceHost, 'closings' | 'crew'>;

/** What an approval may still cover, and how changes that aren't the task's own are merged. */
export class ChangeReviewing implements Reviewing {
  readonly #reviews: MergeReviews;
  readonly #repairs: ApprovedRepairs;
  readonly #assessments: RepairAssessments;

  constructor(host: Host) {
    this.#reviews = new MergeReviews(host);
    // Made before the repairs, which begin and retire assessments on this same instance.
    this.#assessments = new RepairAssessments(host);
    this.#repairs = new ApprovedRepairs(host, this.#assessments);
  }

  reviewGate(taskId: string, reviewId: string): string | undefined {
    return this.#reviews.reviewGate(taskId, reviewId);
  }

  prepareReview(taskId: string, ask: Parameters<Reviewing['prepareReview']>[1]): Promise<string> {
    return this.#reviews.prepareReview(taskId, ask);
  }

  mergeReview(taskId: string, reviewId: string, guard?: MergeGuard): Promise<MergeOutcome> {
    return this.#reviews.mergeReview(taskId, reviewId, guard);
  }

  storeReviewReceipt(taskId: string, reviewId: string, receipt: MergeReceipt): void {
    this.#reviews.storeReviewReceipt(taskId, reviewId, receipt);
  }

  declareRepair(taskId: string, declared: Readonly<Record<string, unknown>>): Promise<string> {
    return this.#repairs.declareRepair(taskId, declared);
  }

  declareGuidance(taskId: string, declared: Readonly<Record<string, unknown>>): string {
    return this.#repairs.declareGuidance(taskId, declared);
  }

  /**
   * Takes the id of the assessor's own task, not of the task whose repair is assessed.
   */
  retireAssessment(assessorId: string): void {
    this.#assessments.retire(assessorId);
  }

  settleRepair(taskId: string): void {
    this.#assessments.settle(taskId);
  }
}
