import { z } from 'zod';
import { GITHUB_COM } from '../../../shared/forge/forgeKinds.ts';
import type { StoryDestination } from '../../../shared/words/storyDestination.ts';
import { ForgeError, type ForgeFailure } from '../failures.ts';
import type { ForgeAttachments, StoryAttachment } from '../forge.ts';
import { notUploaded, requireAsPrepared } from '../preparedUpload.ts';
import { beforeWriting, writing } from '../writeOutcome.ts';
import type { GitHubClient } from './githubClient.ts';

/** What GitHub takes of a recording without a paid plan. */
const RECORDING_MAX_BYTES = 10_000_000;
const ASSET = /^\/user-attachments\/assets\/[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;

const uploadedSchema = z.object({ url: z.string() });

export interface AttachmentsOptions {
  readonly place: string;
  readonly destination: () => Promise<StoryDestination>;
  /** Reads whether the person may write to the project, and its number. */
  readonly readRepository: () => Promise<{ readonly id: number }>;
  /** After a 401: whether GitHub still answers for the sign-in. */
  readonly unauthorized: () => Promise<Extract<ForgeFailure, 'sign-in' | 'permission'>>;
}

/**
 * Pictures and recordings that GitHub itself keeps for a change's description. Its client sends to where GitHub takes
 * uploads.
 */
export class GitHubAttachments implements ForgeAttachments {
  readonly #client: GitHubClient;
  readonly #options: AttachmentsOptions;

  constructor(client: GitHubClient, options: AttachmentsOptions) {
    this.#client = client;
    this.#options = options;
  }

  destination(): Promise<StoryDestination> {
    return this.#options.destination();
  }

  /** Uploads once. Whatever fails before the request leaves can be asked for again. */
  async upload(
    _destination: StoryDestination,
    attachment: StoryAttachment,
  ): Promise<{ readonly url: string }> {
    const { place, readRepository, unauthorized } = this.#options;
    const { name, mimeType, bytes } = attachment;
    requireUploadable(attachment);
    const { id } = await beforeWriting(readRepository());
    const query = new URLSearchParams({ name, content_type: mimeType, repository_id: String(id) });
    const path = `/user-attachments/assets?${query}`;
    return writing(`${place}'s answer to the upload could not be read.`, async () => {
      const request = { method: 'POST', path, body: bytes, headers: { 'Content-Type': mimeType } };
      const uploaded = await this.#client.read(request, uploadedSchema).catch(async (error) => {
        if (!(error instanceof ForgeError) || error.status !== 401) throw error;
        throw notUploaded(await unauthorized(), error.message, error);
      });
      const url = githubAttachmentUrl(uploaded.url);
      if (url !== undefined) return { url };
      throw new ForgeError('transient', `${place} took ${name} and named no address of its own for it`);
    });
  }
}

/** The address, if it is exactly one that GitHub gives to an upload. */
export function githubAttachmentUrl(address: string): string | undefined {
  const prefix = `https://${GITHUB_COM}`;
  return address.startsWith(`${prefix}/`) && ASSET.test(address.slice(prefix.length)) ? address : undefined;
}

function requireUploadable(attachment: StoryAttachment): void {
  const { name, mimeType, bytes } = attachment;
  requireAsPrepared(attachment);
  if (mimeType.startsWith('video/') && bytes.length >= RECORDING_MAX_BYTES) {
    throw notUploaded('refused', `${name} is larger than a recording may be on GitHub`);
  }
}
