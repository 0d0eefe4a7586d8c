import { z } from 'zod';
import type { HostedDestination, StoryDestination } from '../../../shared/words/storyDestination.ts';
import { ForgeError } from '../failures.ts';
import type { ForgeAttachments, StoryAttachment } from '../forge.ts';
import { notUploaded, requireAsPrepared } from '../preparedUpload.ts';
import { beforeWriting, writing } from '../writeOutcome.ts';
import type { GitLabClient } from './gitlabClient.ts';
import { type GitLabProject, rolesIn } from './gitlabRecords.ts';

/** GitLab shows such uploads to whoever has their address. */
export const GITLAB_PRIVATE_MEDIA_REFUSAL =
  'Not uploaded: this project is not public, and GitLab would show the file to anybody who has its address. ' +
  'Turn on "Require authentication to view media files" in the project\'s settings, or leave the file on its card.';

/** The folder's name is GitLab's secret; of a story's media only pictures and recordings are taken. */
const UPLOAD = /^\/uploads\/[\da-f]{32}\/[\p{L}\p{N}_.+-]+\.(?:png|jpe?g|gif|webp|mp4|m4v|mov|webm)$/iu;

const uploadedSchema = z.object({ url: z.string(), full_path: z.string() });

export interface AttachmentsOptions {
  readonly place: string;
  readonly host: string;
  /** The project's path in the API. */
  readonly path: string;
  readonly readProject: () => Promise<GitLabProject>;
}

/** Pictures and recordings that the public GitLab keeps in the project for a change's description. */
export class GitLabAttachments implements ForgeAttachments {
  readonly #client: GitLabClient;
  readonly #options: AttachmentsOptions;

  constructor(client: GitLabClient, options: AttachmentsOptions) {
    this.#client = client;
    this.#options = options;
  }

  async destination(): Promise<StoryDestination> {
    return gitlabStoryDestination(this.#options.host, await this.#options.readProject());
  }

  /** Uploads once, where the project is still as the story was prepared for it. */
  async upload(
    destination: StoryDestination,
    attachment: StoryAttachment,
  ): Promise<{ readonly url: string }> {
    const { place, host, path, readProject } = this.#options;
    requireAsPrepared(attachment);
    const project = await beforeWriting(readProject());
    if (!isSameDestination(gitlabStoryDestination(host, project), destination)) {
      const words = `Not uploaded: ${project.path_with_namespace} or this sign-in's part in it changed on ${place}`;
      throw notUploaded('refused', words);
    }
    if (project.visibility !== 'public' && !project.enforce_auth_checks_on_uploads) {
      throw notUploaded('refused', GITLAB_PRIVATE_MEDIA_REFUSAL);
    }
    const form = await formWith(attachment);
    return writing(`${place}'s answer to the upload could not be read.`, async () => {
      const uploaded = await this.#client.read(
        { method: 'POST', path: `${path}/uploads`, ...form },
        uploadedSchema,
      );
      const url = gitlabAttachmentUrl(uploaded.url);
      const ofProject = [`/-/project/${project.id}${url}`, `/${project.path_with_namespace}${url}`];
      if (url !== undefined && ofProject.includes(uploaded.full_path)) return { url };
      throw new ForgeError(
        'transient',
        `${place} took ${attachment.name} and named no place of its own for it`,
      );
    });
  }
}

/** The value, if it is exactly one that GitLab gives to an upload of a project. */
export function gitlabAttachmentUrl(value: string): string | undefined {
  return UPLOAD.test(value) ? value : undefined;
}

/** Where a change's story is published, as GitLab tells the project now. */
export function gitlabStoryDestination(host: string, project: GitLabProject): HostedDestination {
  return {
    host,
    fullName: project.path_with_namespace,
    format: 'gitlab',
    visibility: project.visibility,
    uploads: { projectId: project.id, roles: rolesIn(project) },
  };
}

function isSameDestination(now: HostedDestination, prepared: StoryDestination): boolean {
  return (
    prepared.kind !== 'branch' &&
    now.fullName === prepared.fullName &&
    now.visibility === prepared.visibility &&
    now.uploads?.projectId === prepared.uploads?.projectId &&
    now.uploads?.roles.project === prepared.uploads?.roles.project &&
    now.uploads?.roles.group === prepared.uploads?.roles.group
  );
}

async function formWith({ name, mimeType, bytes }: StoryAttachment) {
  const form = new FormData();
  form.append('file', new Blob([new Uint8Array(bytes)], { type: mimeType }), name);
  const encoded = new Response(form);
  return {
    body: new Uint8Array(await encoded.arrayBuffer()),
    headers: { 'Content-Type': encoded.headers.get('content-type') ?? 'multipart/form-data' },
  };
}
