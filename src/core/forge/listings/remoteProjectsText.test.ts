/*
 * Checks the text that tells which projects the code hosts hold, from the written name to the
 * finished lines. Hosts are plain objects with canned listings, so no request is sent. Most tests
 * run remoteProjectsText over one or two such hosts; one builds its host through listedHosts, and
 * the last calls exactName directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ForgeProject } from '../../../shared/forge/forgeKinds.ts';
import { ForgeError } from '../failures.ts';
import { listedHosts } from './listedHosts.ts';
import { LISTING_CUT_SHORT, type ListedHost, remoteProjectsText } from './remoteProjectsText.ts';
import { exactName } from './writtenName.ts';

function project(fullName: string, more: Partial<ForgeProject> = {}): ForgeProject {
  const url = `https://github.com/${fullName}`;
  return {
    fullName,
    url,
    cloneUrl: `${url}.git`,
    updatedAt: '2026-05-04T10:00:00Z',
    private: false,
    ...more,
  };
}

const KITE = project('ada/paper-kite', { private: true });
/**
 * Without a date it sorts behind every dated project, and its line has no "(updated ...)" part.
 */
const SHOP = project('acme/shop', { updatedAt: null });

/**
 * A signed-in host with a complete listing whose find knows nothing; a test overrides just what it
 * is about.
 */
function host(projects: readonly ForgeProject[], more: Partial<ListedHost> = {}): ListedHost {
  return {
    ...{ host: 'github.com', name: 'GitHub', signedIn: true, login: 'ada', nestedNamespace: false },
    list: async () => ({ projects, complete: true }),
    find: async () => null,
    ...more,
  };
}

const text = (name: string, listed: ListedHost, foundLocally = false) =>
  remoteProjectsText({ name, foundLocally }, [listed]);

test('a project is found however its name is written', async () => {
  const found = [
    'On GitHub, signed in as ada (searched 2 projects):',
    '- ada/paper-kite (updated 2026-05-04) | private | clone origin https://github.com/ada/paper-kite.git',
  ].join('\n');
  for (const name of [
    'Paper Kite',
    'paper_kite',
    'PAPERKITE',
    'ada/paper-kite',
    'git@github.com:ada/paper-kite.git',
  ]) {
    // Case, spaces, dashes and underscores drop out on both sides: "Paper Kite" becomes
    // "paperkite", which "ada/paperkite" contains. The SSH address is first cut down to
    // ada/paper-kite.
    assert.equal(await text(name, host([KITE, SHOP])), found, name);
  }
  // The listing has SHOP first, so this also shows that the newest are sorted and not left in the
  // host's order.
  assert.equal(
    await text('boat', host([SHOP, KITE])),
    [
      'On GitHub, signed in as ada (searched 2 projects): nothing named like "boat"; the newest are:',
      '- ada/paper-kite (updated 2026-05-04) | private | clone origin https://github.com/ada/paper-kite.git',
      '- acme/shop | clone origin https://github.com/acme/shop.git',
    ].join('\n'),
  );
});

test('a miss is never read as proof', async () => {
  // A listing that stopped early, on a host where old/boat can be found only by its full name.
  const cut = (projects: readonly ForgeProject[]) =>
    host(projects, {
      list: async () => ({ projects, complete: false }),
      find: async (name) => (name === 'old/boat' ? project(name) : null),
    });
  // The address is cut to its first two segments, old/boat. The listing lacks it, so find is asked
  // and its answer is added.
  assert.match(await text('https://github.com/old/boat/tree/main', cut([SHOP])), /\n- old\/boat /);
  // A bare "boat" names no single project, so find isn't asked and the text has to admit that the
  // listing was cut short.
  assert.ok((await text('boat', cut([SHOP]))).includes(`(searched 1 projects, ${LISTING_CUT_SHORT})`));
  // An empty listing proves that there are no projects only when it is complete.
  const nothingRead = await text('boat', cut([]));
  assert.ok(nothingRead.includes(LISTING_CUT_SHORT) && !nothingRead.includes('no projects.'));
  assert.match(await text('boat', host([])), /no projects\.$/);
});

test('a host that cannot be listed says what to do about it, and hides no other', async () => {
  const failing = (error: Error) => host([], { list: () => Promise.reject(error) });
  const signedOut = host([], { signedIn: false });
  // With the project already on this computer, a signed-out host has nothing to add.
  assert.equal(await text('boat', signedOut, true), '');
  const [first, way = ''] = (await text('boat', signedOut)).split('\n');
  assert.equal(
    first,
    "Not signed in to GitHub (github.com): with the captain's GitHub sign-in, the projects there are listed here too.",
  );
  assert.ok(way.includes('"target": "projects"') && !way.includes('configure_repo'));
  // Only the failure "sign-in" leads to the offer to sign in again; other errors are told in their
  // own words.
  const lapsed = failing(new ForgeError('sign-in', 'GitHub answered 401'));
  assert.match(await text('boat', lapsed), /GitHub no longer accepts the sign-in/);
  // Each host's error is caught in its own block, so the second host is still listed, and the
  // blocks keep the order of the hosts.
  const both = await remoteProjectsText({ name: 'shop', foundLocally: true }, [
    failing(new ForgeError('transient', 'GitHub could not be reached.')),
    host([SHOP]),
  ]);
  assert.match(both, /^Could not list the projects on GitHub: GitHub could not be reached\.\nOn GitHub/);
});

test('a host that this version cannot ask is told, and the others are listed', async () => {
  const forges: Parameters<typeof listedHosts>[0] = {
    kindOf: (name) => (name === 'gitlab.com' ? 'gitlab' : 'github'),
    // Throws as soon as it is called. The async list of listedHosts turns that into a rejection,
    // told like any other failed listing.
    accountForge: () => {
      throw new ForgeError('refused', 'Not there yet');
    },
  };
  const known = { host: 'gitlab.com', name: 'GitLab', signedIn: true, login: 'ada' };
  const [gitlab] = listedHosts(forges, [known]);
  assert.ok(gitlab?.nestedNamespace);
  const told = await remoteProjectsText({ name: 'shop', foundLocally: false }, [gitlab, host([SHOP])]);
  assert.match(told, /^Could not list the projects on GitLab: Not there yet\nOn GitHub, .*:\n- acme\/shop/);
});

test('an address or a full name means one project', () => {
  // Nested names keep every group up to "/-/"; others need exactly two segments, taken from an
  // address after any server words such as "scm". A person's repository gets "~" before the owner.
  // The last three give nothing: "web" has no owner, and "%" and spaces don't belong in a full
  // name.
  const cases: readonly (readonly [written: string, nested: boolean, fullName: string | undefined])[] = [
    ['https://gitlab.com/group/subgroup/app/-/tree/main', true, 'group/subgroup/app'],
    ['git@gitlab.com:group/subgroup/app.git', true, 'group/subgroup/app'],
    ['group/subgroup/actions/app', true, 'group/subgroup/actions/app'],
    ['https://github.com/acme/web.git', false, 'acme/web'],
    ['acme/web', false, 'acme/web'],
    ['https://bits.acme.test/scm/shop/web.git', false, 'shop/web'],
    ['https://bits.acme.test/projects/SHOP/repos/web/browse', false, 'SHOP/web'],
    ['https://bits.acme.test/users/ada/repos/notes', false, '~ada/notes'],
    ['web', false, undefined],
    ['https://github.com/acme/100%', false, undefined],
    ['the web / shop thing', false, undefined],
  ];
  for (const [written, nested, fullName] of cases)
    assert.equal(exactName(written, nested), fullName, written);
});
