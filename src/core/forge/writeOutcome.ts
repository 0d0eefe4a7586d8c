import { ForgeAllowanceSpent, ForgeError, ForgeWriteError } from './failures.ts';

/** A host that answers with one of these has certainly done nothing. */
const DONE_NOTHING: ReadonlySet<number> = new Set([400, 401, 403, 404, 405, 409, 413, 415, 422, 429]);

/** Whether a failed request certainly took no effect. */
export function tookNoEffect(error: unknown): boolean {
  return (
    error instanceof ForgeError &&
    (error.beforeSend || (error.status !== undefined && DONE_NOTHING.has(error.status)))
  );
}

/** A read on which a request depends: when it fails, nothing has left. */
export async function beforeSending<Answer>(read: Promise<Answer>): Promise<Answer> {
  try {
    return await read;
  } catch (error) {
    if (!(error instanceof ForgeError)) throw error;
    const { failure, message, status } = error;
    const details = { beforeSend: true, status, cause: error };
    throw error instanceof ForgeAllowanceSpent
      ? new ForgeAllowanceSpent(error.resetAt, message, details)
      : new ForgeError(failure, message, details);
  }
}

/** A read on which a write depends: when it fails, the write has certainly not left. */
export async function beforeWriting<Answer>(read: Promise<Answer>): Promise<Answer> {
  try {
    return await read;
  } catch (error) {
    if (!(error instanceof ForgeError) || error instanceof ForgeAllowanceSpent) throw error;
    throw new ForgeWriteError('failed', error.failure, error.message, { cause: error });
  }
}

/** A read that follows a write: when it fails, the write has been carried out all the same. */
export async function afterWriting<Answer>(read: Promise<Answer>): Promise<Answer> {
  try {
    return await read;
  } catch (error) {
    if (!(error instanceof ForgeError)) throw error;
    throw new ForgeWriteError('uncertain', error.failure, error.message, { cause: error });
  }
}

/**
 * Sends a write other than a merge. Its failure says whether it may have taken effect: one that may have is read back
 * and never sent again.
 */
export async function writing<Answer>(unreadable: string, send: () => Promise<Answer>): Promise<Answer> {
  try {
    return await send();
  } catch (error) {
    if (error instanceof ForgeWriteError || error instanceof ForgeAllowanceSpent) throw error;
    const outcome = tookNoEffect(error) ? 'failed' : 'uncertain';
    const [failure, words] =
      error instanceof ForgeError ? [error.failure, error.message] : (['transient', unreadable] as const);
    throw new ForgeWriteError(outcome, failure, words, { cause: error });
  }
}
