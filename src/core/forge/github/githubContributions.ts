/*
 * Lets a person work on a project through a fork: it tells what they may do there, finds a fork
 * they already own and makes a new one. All three answer with projects in the same form, made by
 * `contributionProjectOf`. Finding takes two requests, as GraphQL gives just the fork's name and
 * the full record is then read by it.
 */
import { z } from 'zod';
import { ForgeError } from '../failures.ts';
import type { ForgeContributions } from '../forge.ts';
import { writing } from '../writeOutcome.ts';
import type { GitHubClient } from './githubClient.ts';
import { contributionProjectOf, projectSchema, viewerSchema } from './githubRecords.ts';

/** Only this finds a fork that the person has renamed. */
const OWN_FORKS = `query ($owner: String!, $name: String!) {
  repository(owner: $owner, name: $name) { forks(first: 1, affiliations: [OWNER]) { nodes { nameWithOwner } } }
}`;
const ownForksSchema = z.object({
  repository: z.object({ forks: z.object({ nodes: z.array(z.object({ nameWithOwner: z.string() })) }) }),
});

export interface ContributedProject {
  readonly place: string;
  readonly owner: string;
  readonly name: string;
  /** Its path in the API. */
  readonly path: string;
}

/** Work on a project through a fork of the person's own. */
export function githubContributions(client: GitHubClient, project: ContributedProject): ForgeContributions {
  const { place, owner, name, path } = project;
  return {
    async inspect() {
      // Neither request needs the other's answer, so they go out together; if one fails, `inspect`
      // fails.
      const [told, viewer] = await Promise.all([
        client.read({ path }, projectSchema),
        client.read({ path: '/user' }, viewerSchema),
      ]);
      // Ownership is decided by account id, which doesn't hang on how a login is spelled. Without
      // a `permissions` entry the person counts as unable to push.
      return {
        project: contributionProjectOf(told),
        canPush: told.permissions?.push ?? false,
        owned: told.owner.id === viewer.id,
        ...(told.parent && { parent: contributionProjectOf(told.parent) }),
      };
    },

    async findFork() {
      const { repository } = await client.graphql(OWN_FORKS, { owner, name }, ownForksSchema);
      const [fork] = repository.forks.nodes;
      // An empty list means there is no fork yet, which is an answer and not a failure.
      if (fork === undefined) return null;
      return contributionProjectOf(
        await client.read({ path: `/repos/${fork.nameWithOwner}` }, projectSchema),
      );
    },

    createFork() {
      return writing(`${place}'s fork-creation answer could not be read.`, async () => {
        const fork = await client.read({ method: 'POST', path: `${path}/forks`, body: {} }, projectSchema);
        // An answer counts as a fork if its full name isn't the project's: "bob/Web" passes for
        // "acme/Web", while "Acme/web" is the project itself.
        if (fork.full_name.toLowerCase() !== `${owner}/${name}`.toLowerCase())
          return contributionProjectOf(fork);
        throw new ForgeError('transient', `${place} answered with the project itself in place of a fork.`);
      });
    },
  };
}
