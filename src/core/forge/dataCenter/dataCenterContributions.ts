/*
 * Shows a project as the signed-in person may use it, finds their fork of it and makes one. The
 * projects it returns all pass through one helper that gives them the shared shape. To tell the
 * person's fork from other forks, it reads their login from a response header and derives the key
 * of their own projects from it.
 */
import { ForgeError } from '../failures.ts';
import type { ForgeContributions } from '../forge.ts';
import { readList } from '../readList.ts';
import { writing } from '../writeOutcome.ts';
import { type DataCenterClient, USER_HEADER, USER_PATH } from './dataCenterClient.ts';
import { API, contributionProjectOf, type DataCenterProject, projectSchema } from './dataCenterRecords.ts';

export interface ContributedProject {
  readonly place: string;
  readonly serverUrl: string;
  /** The project's path on the server. */
  readonly path: string;
}

/** Work on a project through a fork among the person's own projects. */
export function dataCenterContributions(
  client: DataCenterClient,
  { place, serverUrl, path }: ContributedProject,
): ForgeContributions {
  const told = (project: Parameters<typeof contributionProjectOf>[0]) =>
    contributionProjectOf(project, serverUrl);

  /** The server lists what the sign-in may do so much with. */
  async function may(permission: 'REPO_WRITE' | 'REPO_ADMIN', project: DataCenterProject): Promise<boolean> {
    // The key and the slug narrow the list; the id then decides whether this very project is in
    // it.
    const query = new URLSearchParams({ permission, projectkey: project.project.key, name: project.slug });
    const { items } = await readList(client, `${API}/repos?${query}`, projectSchema);
    return items.some(({ id }) => id === project.id);
  }

  return {
    async inspect() {
      const project = await client.read({ path }, projectSchema);
      // Both questions need the key, slug and id just read, and neither needs the other's answer.
      const [canPush, owned] = await Promise.all([may('REPO_WRITE', project), may('REPO_ADMIN', project)]);
      const { origin } = project;
      return { project: told(project), canPush, owned, ...(origin && { parent: told(origin) }) };
    },

    async findFork() {
      const own = personalKeyOf(await readViewer(client, place));
      const { items } = await readList(client, `${path}/forks`, projectSchema);
      // `own` is in lower case already, so only the listed key is lowered.
      const fork = items.find(({ project }) => project.key.toLowerCase() === own);
      return fork ? told(fork) : null;
    },

    createFork() {
      return writing(`${place}'s fork-creation answer could not be read.`, async () =>
        told(await client.read({ method: 'POST', path, body: {} }, projectSchema)),
      );
    },
  };
}

/** Whose the sign-in is. */
export async function readViewer(client: DataCenterClient, place: string): Promise<string> {
  const request = { path: USER_PATH };
  // `send` is used because the login stands in a header, which `read` does not hand back.
  const answer = await client.send(request);
  client.accept(request, answer);
  const viewer = answer.headers.get(USER_HEADER);
  if (viewer) return decodeURIComponent(viewer);
  throw new ForgeError('transient', `${place} did not say whose the sign-in is`);
}

/** The key of a person's own projects, in which only these characters of a login stay. */
function personalKeyOf(login: string): string {
  // For example, "Ada Love+1" becomes "~ada_love_1".
  return `~${login.toLowerCase().replace(/[^\w.-]/g, '_')}`;
}
