import { z } from 'zod';
import type { ForgeProject } from '../../../shared/forge/forgeKinds.ts';
import { ForgeError } from '../failures.ts';
import type { ProjectListing } from '../listings/listPagedProjects.ts';
import { newestFirst } from '../listings/newestFirst.ts';
import { readList } from '../readList.ts';
import { unlessNotFound } from '../unlessNotFound.ts';
import { type BitbucketClient, PAGE_LENGTH } from './bitbucketClient.ts';
import { cloneAddressOf, pathOf } from './bitbucketRecords.ts';

/** What is asked of a repository in a list, and of a workspace. */
export const REPOSITORY_FIELDS =
  'next,values.full_name,values.is_private,values.updated_on,values.links.html.href';
export const WORKSPACE_FIELDS = 'next,values.workspace.slug';
/** The pages that one listing reads, those of workspaces and of repositories together. */
export const MAX_PAGES = 10;

const projectSchema = z.object({
  full_name: z.string(),
  is_private: z.boolean(),
  updated_on: z.string().nullish(),
  links: z.object({ html: z.object({ href: z.string() }) }),
});
const membershipSchema = z.object({ workspace: z.object({ slug: z.string() }) });

/** The projects that a sign-in to Bitbucket Cloud has a part in. */
export class BitbucketProjects {
  readonly #client: BitbucketClient;

  constructor(client: BitbucketClient) {
    this.#client = client;
  }

  /** Workspace by workspace, until the pages are spent. */
  async list(): Promise<ProjectListing> {
    const budget = { pages: MAX_PAGES };
    const workspaces = await readWorkspaces(WORKSPACE_FIELDS, (path) =>
      readList(this.#client, path, membershipSchema, budget),
    );
    const projects: ForgeProject[] = [];
    let { complete } = workspaces;
    const query = `role=member&sort=-updated_on&pagelen=${PAGE_LENGTH}&fields=${REPOSITORY_FIELDS}`;
    for (const { workspace } of workspaces.items) {
      const path = `/repositories/${encodeURIComponent(workspace.slug)}?${query}`;
      const found = await readList(this.#client, path, projectSchema, budget);
      projects.push(...found.items.map(forgeProjectOf));
      complete &&= found.complete;
    }
    return { projects: projects.toSorted(newestFirst), complete };
  }

  async find(fullName: string): Promise<ForgeProject | null> {
    const found = await unlessNotFound(this.#client.read({ path: pathOf(fullName) }, projectSchema));
    return found ? forgeProjectOf(found) : null;
  }
}

/** Reads the person's workspaces, at the address of today or, where Bitbucket took that away, at the one after it. */
export async function readWorkspaces<List>(
  fields: string,
  read: (path: string) => Promise<List>,
): Promise<List> {
  const query = `?pagelen=${PAGE_LENGTH}&fields=${fields}`;
  return unlessGone(
    () => read(`/user/permissions/workspaces${query}`),
    () => read(`/user/workspaces${query}`),
  );
}

const GONE = 410;

/** Bitbucket moves what spans workspaces to other addresses. */
export async function unlessGone<Answer>(
  read: () => Promise<Answer>,
  readElsewhere: () => Promise<Answer>,
): Promise<Answer> {
  try {
    return await read();
  } catch (error) {
    const isGone = error instanceof ForgeError && (error.failure === 'not-found' || error.status === GONE);
    if (isGone) return readElsewhere();
    throw error;
  }
}

function forgeProjectOf(project: z.infer<typeof projectSchema>): ForgeProject {
  return {
    fullName: project.full_name,
    cloneUrl: cloneAddressOf(project.full_name),
    url: project.links.html.href,
    updatedAt: project.updated_on ?? null,
    private: project.is_private,
  };
}
