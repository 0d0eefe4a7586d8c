import type { IntelligenceLevel } from '../../records/workShape.ts';
import type { CrewStatus, LeaveMode } from '../orbitFrame.ts';
import { Body } from './body.ts';
import { Glide } from './glide.ts';

/** What a working crewmate waits for: a job in the background, the checks of its own change, or those of a batch. */
export type WorkWait = 'job' | 'checks' | 'batch';

const BLEND_PACE = 5;

/** A crewmate as the orbits keep it. */
export class Crewmate {
  readonly id: string;
  readonly body = new Body();
  status: CrewStatus;
  wait: WorkWait | undefined;
  tier: IntelligenceLevel | undefined;
  /** When the core sends it out. */
  outAt: number;
  /** Whether the steerwright has been told to send it off. */
  isSentOff: boolean;
  leave: { readonly mode: LeaveMode; readonly at: number; readonly ms: number } | undefined;
  /** How it leaves once the word that is on its way to it has landed. */
  leavesOnceReached: LeaveMode | undefined;
  readonly work: Glide;
  readonly waiting = new Glide(0, BLEND_PACE);
  readonly job = new Glide(0, BLEND_PACE);
  readonly unfold = new Glide(1, BLEND_PACE);
  readonly alpha = new Glide(1, BLEND_PACE);
  /** 1 while it stands as a fixed star. */
  readonly star = new Glide(0, BLEND_PACE);

  constructor(id: string, status: CrewStatus, outAt: number, tier: IntelligenceLevel | undefined) {
    this.id = id;
    this.status = status;
    this.outAt = outAt;
    this.isSentOff = !Number.isFinite(outAt);
    this.tier = tier;
    this.work = new Glide(status === 'working' ? 1 : 0, BLEND_PACE);
  }

  /** Answers whether that changes anything. */
  turnTo(status: CrewStatus, wait: WorkWait | undefined, now: number): boolean {
    if (status === this.status && wait === this.wait) return false;
    this.status = status;
    this.wait = wait;
    this.work.toward(status === 'working' && wait !== 'job' ? 1 : 0, now);
    this.waiting.toward(wait ? 1 : 0, now);
    this.job.toward(wait === 'job' ? 1 : 0, now);
    return true;
  }

  /** Unfolds again from what was left of it. */
  comeBack(unfold: number, alpha: number, now: number): void {
    this.unfold.from(unfold - 1, 0, now);
    this.alpha.from(alpha - 1, 0, now);
  }

  /** Stands where it belongs at once, as it is. */
  settle(): void {
    this.body.settle();
    const { work, waiting, job, unfold, alpha, star } = this;
    for (const blend of [work, waiting, job, unfold, alpha, star]) blend.settle();
  }
}
