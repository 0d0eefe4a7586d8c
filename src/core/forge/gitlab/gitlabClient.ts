import { z } from 'zod';
import type { ForgeClientOptions, ForgeRequest } from '../forgeClient.ts';
import { PagedForgeClient } from '../pagedClient.ts';
import { type GitLabMergeRequest, mergeRequestSchema } from './gitlabRecords.ts';

/** How much is read of an answer about a single thing. */
const READ_MAX_BYTES = 256 * 1024;
/** The description of a merge request can have a million characters. */
export const MERGE_REQUEST_MAX_BYTES = 8 * 1024 * 1024;

const reasonSchema = z.union([z.string(), z.array(z.string()), z.record(z.string(), z.array(z.string()))]);
const refusalSchema = z.object({ message: reasonSchema.optional(), error: z.string().optional() });

/** Requests to the public GitLab or a server of the person's own. It refuses single things with a 401 too. */
export class GitLabClient extends PagedForgeClient {
  constructor(options: Omit<ForgeClientOptions, 'headers' | 'wordsOf' | 'userPath' | 'maxBytes'>) {
    super({ ...options, userPath: '/user', maxBytes: READ_MAX_BYTES, wordsOf });
  }

  /** A request that is answered with a merge request. */
  mergeRequest(request: ForgeRequest): Promise<GitLabMergeRequest> {
    return this.read({ ...request, maxBytes: MERGE_REQUEST_MAX_BYTES }, mergeRequestSchema);
  }
}

/** GitLab's message: words, several of them, or those about each field. */
function wordsOf(body: unknown): string | undefined {
  const { message, error } = refusalSchema.safeParse(body).data ?? {};
  if (message === undefined || typeof message === 'string') return message ?? error;
  if (Array.isArray(message)) return message.join(' ');
  return Object.entries(message)
    .map(([field, reasons]) => (field === 'base' ? '' : `${field} `) + reasons.join(', '))
    .join('. ');
}
