/*
 * Tells what the signed-in person may do with one Bitbucket repository, and finds or creates a
 * fork of it. The three methods share only the client and the path, so they need no order among
 * themselves. Inspecting reads the repository before the permission, because the permission query
 * takes the name as Bitbucket spells it. Creating a fork first settles which workspace will hold
 * it, and refuses without asking for a fork when that isn't clear.
 */
import { z } from 'zod';
import { ForgeError } from '../failures.ts';
import type { ForgeContributions } from '../forge.ts';
import { readList } from '../readList.ts';
import { beforeSending, writing } from '../writeOutcome.ts';
import { type BitbucketClient, PAGE_LENGTH } from './bitbucketClient.ts';
import { readWorkspaces, unlessGone } from './bitbucketProjects.ts';
import { contributionProjectOf, pathOf, projectIdentitySchema } from './bitbucketRecords.ts';

const inspectedSchema = projectIdentitySchema.extend({ parent: projectIdentitySchema.nullish() });
const forkSchema = projectIdentitySchema.extend({ parent: z.object({ uuid: z.string() }).nullish() });
/**
 * `next` has to be among the fields: the client takes a page without it for the last one, so a
 * longer list would end early.
 */
const FORK_FIELDS =
  'next,values.uuid,values.full_name,values.owner.uuid,values.parent.uuid,values.parent.full_name';
const permissionSchema = z.object({ permission: z.enum(['admin', 'write', 'read']) });
type Permission = z.infer<typeof permissionSchema>['permission'];
const viewerSchema = z.object({ uuid: z.string() });

/** Told as a role, or whether the person administers it. */
const membershipSchema = z.object({
  permission: z.string().optional(),
  administrator: z.boolean().optional(),
  workspace: z.object({ slug: z.string(), uuid: z.string() }),
});
const MEMBERSHIP_FIELDS =
  'next,values.permission,values.administrator,values.workspace.slug,values.workspace.uuid';

/** Work on a project through a fork that the person administers. */
export function bitbucketContributions(client: BitbucketClient, fullName: string): ForgeContributions {
  const path = pathOf(fullName);

  /** What the person may do in a project as Bitbucket spells it; nothing where it doesn't say that to them. */
  async function readPermission(spelled: string): Promise<Permission | undefined> {
    // The quotes that `JSON.stringify` adds are part of the query: `acme/web` is asked for as
    // `repository.full_name="acme/web"`, and then all of it is encoded.
    const q = encodeURIComponent(`repository.full_name=${JSON.stringify(spelled)}`);
    const query = `permissions/repositories?q=${q}&fields=next,values.permission`;
    const workspace = encodeURIComponent(spelled.split('/')[0] ?? '');
    try {
      const { items } = await unlessGone(
        () => readList(client, `/user/${query}`, permissionSchema),
        () => readList(client, `/user/workspaces/${workspace}/${query}`, permissionSchema),
      );
      // An empty list gives `undefined`, which `inspect` reports as neither pushing nor owning.
      return items[0]?.permission;
    } catch (error) {
      // Only a denied permission counts as not being told; other failures go on to the caller, so
      // that an outage isn't read as missing rights.
      if (error instanceof ForgeError && error.failure === 'permission') return undefined;
      throw error;
    }
  }

  /** The workspace that is the person's own, or the only one that they administer. */
  async function homeOfFork(): Promise<string> {
    const viewer = await client.read({ path: '/user?fields=uuid' }, viewerSchema);
    const { items } = await readWorkspaces(MEMBERSHIP_FIELDS, (list) =>
      readList(client, list, membershipSchema),
    );
    // A membership counts in either of its two forms: the role `owner`, or a true `administrator`.
    const administered = items
      .filter(({ permission, administrator }) => permission === 'owner' || administrator)
      .map(({ workspace }) => workspace);
    const own = administered.find(({ uuid }) => uuid === viewer.uuid);
    // The person's own workspace wins however many there are. Without it, a single administered
    // workspace is taken, but two are refused, since picking one would be a guess.
    const [only, ...others] = administered;
    if (own) return own.slug;
    if (only && others.length === 0) return only.slug;
    const why = only
      ? 'none of the workspaces that you administer is your own'
      : 'you administer no workspace';
    throw new ForgeError('refused', `Bitbucket was not asked for a fork of ${fullName}: ${why}`);
  }

  return {
    async inspect() {
      const fields = 'uuid,full_name,parent.uuid,parent.full_name';
      const project = await client.read({ path: `${path}?fields=${fields}` }, inspectedSchema);
      const permission = await readPermission(project.full_name);
      return {
        project: contributionProjectOf(project),
        canPush: permission === 'admin' || permission === 'write',
        owned: permission === 'admin',
        ...(project.parent && { parent: contributionProjectOf(project.parent) }),
      };
    },

    async findFork() {
      const { uuid } = await client.read({ path: `${path}?fields=uuid,full_name` }, projectIdentitySchema);
      const list = `${path}/forks?role=admin&pagelen=${PAGE_LENGTH}&fields=${FORK_FIELDS}`;
      const { items } = await readList(client, list, forkSchema);
      // Compared by id, so a listed fork with another parent, or with none, is passed over.
      const fork = items.find(({ parent }) => parent?.uuid === uuid);
      return fork ? contributionProjectOf(fork) : null;
    },

    async createFork() {
      // The workspace is settled before `writing` begins, so a failure to choose one isn't handled
      // as a failure of the write.
      const workspace = { slug: await beforeSending(homeOfFork()) };
      return writing("Bitbucket's fork-creation answer could not be read.", async () =>
        contributionProjectOf(
          await client.read(
            { method: 'POST', path: `${path}/forks`, body: { workspace } },
            projectIdentitySchema,
          ),
        ),
      );
    },
  };
}
