import { GITHUB_COM } from '../../shared/forge/forgeKinds.ts';

/** What a caller can do about a code host's failure. */
export type ForgeFailure = 'transient' | 'refused' | 'permission' | 'not-found' | 'sign-in';

interface FailureDetails extends ErrorOptions {
  /** Nothing had left this computer. */
  readonly beforeSend?: boolean;
  /** What the host answered, where it did. */
  readonly status?: number | undefined;
}

export class ForgeError extends Error {
  override readonly name: string = 'ForgeError';
  readonly failure: ForgeFailure;
  readonly beforeSend: boolean;
  readonly status: number | undefined;

  constructor(
    failure: ForgeFailure,
    message: string,
    { beforeSend = false, status, ...options }: FailureDetails = {},
  ) {
    super(message, options);
    this.failure = failure;
    this.beforeSend = beforeSend;
    this.status = status;
  }
}

/** A branch or the change itself moved while the host merged: the merge may be asked again once they are read anew. */
export class ForgeBaseMoved extends ForgeError {
  override readonly name = 'ForgeBaseMoved';

  constructor(message: string, details?: FailureDetails) {
    super('refused', message, details);
  }
}

/** The host's allowance of requests is spent; this one was not carried out. */
export class ForgeAllowanceSpent extends ForgeError {
  override readonly name = 'ForgeAllowanceSpent';
  /** Nothing is worth trying before then, in milliseconds of the epoch. */
  readonly resetAt: number;

  constructor(resetAt: number, message: string, details?: FailureDetails) {
    super('transient', message, details);
    this.resetAt = resetAt;
  }
}

/** The host took a merge and has not confirmed it: it is read back and never sent again. */
export class ForgeMergeUnconfirmed extends ForgeError {
  override readonly name = 'ForgeMergeUnconfirmed';
  /** The change's number, a slash and the host's own task id. */
  readonly mergeTask: string | undefined;

  constructor(message: string, mergeTask?: string, options?: ErrorOptions) {
    super('transient', message, options);
    this.mergeTask = mergeTask;
  }
}

/** "failed": it certainly took no effect. "uncertain": it may have, so it is read back and never repeated. */
export type WriteOutcome = 'failed' | 'uncertain';

/** A write other than a merge: an opening, a description, a fork, an upload. */
export class ForgeWriteError extends ForgeError {
  override readonly name: string = 'ForgeWriteError';
  readonly outcome: WriteOutcome;

  constructor(outcome: WriteOutcome, failure: ForgeFailure, message: string, options?: ErrorOptions) {
    super(failure, message, options);
    this.outcome = outcome;
  }
}

/** Whether a write to a code host certainly took no effect, so that it may be sent again. */
export function certainlyFailed(error: unknown): boolean {
  if (error instanceof ForgeWriteError) return error.outcome === 'failed';
  return error instanceof ForgeAllowanceSpent || (error instanceof ForgeError && error.beforeSend);
}

/** A refusal that signing in to the host again, in the app, can cure. */
export class ForgeAuthRequiredError extends Error {
  override readonly name = 'ForgeAuthRequiredError';
  readonly host: string;
  /** What a person calls the host. */
  readonly place: string;

  constructor(message: string, host: string = GITHUB_COM, place = 'GitHub') {
    super(message);
    this.host = host;
    this.place = place;
  }
}

export function isTransientForgeFailure(error: unknown): boolean {
  return error instanceof ForgeError && error.failure === 'transient';
}

export function allowanceResetOf(error: unknown): number | undefined {
  return error instanceof ForgeAllowanceSpent ? error.resetAt : undefined;
}
