import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type ProjectToolOwners, projectTools } from './projects.ts';
import type { SteerwrightCall } from './steerwrightTool.ts';

const SHOP = { id: 'r1', name: 'shop', path: '/code/my-shop', origin: 'git@github.com:acme/web.git' };

/** Finds a name where the captain is signed in to GitHub, which has one project, and to a plain Git server. */
async function locate(name: string): Promise<string> {
  const cloneUrl = 'https://github.com/ada/paper-kite.git';
  const kite = { fullName: 'ada/paper-kite', url: '', cloneUrl, updatedAt: null, private: true };
  const owners = {
    repos: { list: () => [{ ...SHOP, projectId: 'p1' }] },
    tasks: { projects: { get: () => ({ key: 'SHP', name: 'The shop' }) } },
    forges: {
      // Gives "github" for github.com and undefined for git.test, which is how a host without a
      // project listing is told apart.
      kindOf: (host: string) => (host === 'git.test' ? undefined : host.replace('.com', '')),
      accountForge: (host: string) => {
        assert.equal(host, 'github.com', 'only a host that lists projects is asked');
        return {
          listProjects: async () => ({ projects: [kite], complete: true }),
          findProject: async () => null,
        };
      },
    },
    forgeSignIns: {
      view: () => ({
        signIns: [
          { host: 'github.com', name: 'GitHub', login: 'ada', state: 'ok' },
          { host: 'git.test', name: 'git.test', state: 'ok' },
        ],
        hosts: [
          { host: 'github.com', name: 'GitHub' },
          { host: 'gitlab.com', name: 'GitLab' },
        ],
        servers: [],
      }),
    },
  } as unknown as ProjectToolOwners;
  const [tool = assert.fail()] = projectTools(owners);
  return (await tool.run({ name }, {} as SteerwrightCall)).text;
}

test('a project that the captain named is found here, however they write it, and else on their code hosts', async () => {
  // Each spelling matches by another route: the folder my-shop, the project's name "The shop", its
  // key, the owner and name in the origin, and the same pair read out of a web address.
  for (const name of ['My Shop', 'the_shop', 'SHP', 'acme/web', 'https://github.com/acme/web/tree/main']) {
    // The first line is the heading, so the match is the second, and the rest is what the code
    // hosts add.
    const [, found, ...others] = (await locate(name)).split('\n');
    assert.equal(found, `- shop | repo_id r1 | key SHP | folder ${SHOP.path} | ${SHOP.origin}`, name);
    assert.doesNotMatch(others.join('\n'), /GitLab/, 'nobody has to sign in for it');
  }
  const elsewhere = await locate('paper kite');
  assert.match(
    elsewhere,
    /^No project set up here is named like "paper kite"\.\nOn GitHub, signed in as ada/,
  );
  assert.match(
    elsewhere,
    /\n- ada\/paper-kite \| private \| clone origin https:\S+\nNot signed in to GitLab/,
  );
});
