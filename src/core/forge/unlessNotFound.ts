import { ForgeError } from './failures.ts';

/** What a host answers, or nothing where it has no such thing. */
export async function unlessNotFound<Answer>(read: Promise<Answer>): Promise<Answer | undefined> {
  try {
    return await read;
  } catch (error) {
    if (error instanceof ForgeError && error.failure === 'not-found') return undefined;
    throw error;
  }
}
