import { z } from 'zod';
import type { ForgeContributions } from '../forge.ts';
import { PAGE_LENGTH } from '../pagedClient.ts';
import { writing } from '../writeOutcome.ts';
import type { GitLabClient } from './gitlabClient.ts';
import { contributionProjectOf, type GitLabProject, mayPushTo, projectSchema } from './gitlabRecords.ts';

const viewerSchema = z.object({ id: z.number(), username: z.string() });
type Viewer = z.infer<typeof viewerSchema>;
const projectsSchema = z.array(projectSchema);

/** Work on a project through a fork of the person's own; `path` is the project's in the API. */
export function gitlabContributions(client: GitLabClient, place: string, path: string): ForgeContributions {
  const readViewer = () => client.read({ path: '/user' }, viewerSchema);
  return {
    async inspect() {
      const [project, viewer] = await Promise.all([client.read({ path }, projectSchema), readViewer()]);
      const { forked_from_project: parent } = project;
      return {
        project: contributionProjectOf(project),
        canPush: mayPushTo(project),
        owned: isOf(project, viewer),
        ...(parent && { parent: contributionProjectOf(parent) }),
      };
    },

    async findFork() {
      const viewer = await readViewer();
      // The list has the forks of groups that the person owns as well.
      for await (const page of client.pages(`${path}/forks?owned=true`, projectsSchema, (found) => found)) {
        const own = page.find((project) => isOf(project, viewer));
        if (own) return contributionProjectOf(own);
        if (page.length < PAGE_LENGTH) break;
      }
      return null;
    },

    createFork() {
      return writing(`${place}'s fork-creation answer could not be read.`, async () =>
        contributionProjectOf(
          await client.read({ method: 'POST', path: `${path}/fork`, body: {} }, projectSchema),
        ),
      );
    },
  };
}

function isOf({ owner, namespace }: GitLabProject, viewer: Viewer): boolean {
  if (owner) return owner.id === viewer.id;
  return namespace.kind === 'user' && namespace.path.toLowerCase() === viewer.username.toLowerCase();
}
