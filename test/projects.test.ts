import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { webviewChooserMissing } from '../src/shared/i18n/messages.ts';
import { BitbucketCloud } from './standins/bitbucket/bitbucketCloud.ts';
import { DataCenter } from './standins/bitbucket/dataCenter.ts';
import { GitHub } from './standins/github/github.ts';
import { GitLab } from './standins/gitlab/gitlab.ts';
import { repositoriesFolder, repository, write } from './standins/gitRepos.ts';
import { openWindow } from './standins/homeWindow.ts';
import { ModelServer } from './standins/modelServer.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { testFolder } from './standins/testCore.ts';

const folder = repositoriesFolder();
const source = repository(join(folder, 'from', 'harbour.git'));
const shop = join(folder, 'code', 'Web Shop');

/** The projects in the Settings of a home, before somebody who picks "Web Shop" wherever there is a dialog. */
async function openProjects(t: TestContext, dataFolder: string, chooseFolder = () => shop) {
  const server = await ModelServer.start();
  t.after(() => server.close());
  const home = await TalkingHome.start(dataFolder, `${server.url}/v1`);
  t.after(() => home.core.dispose());
  const page = await openWindow(t, home, { 'amx:app:choose-folder': chooseFolder });
  const { window, person, until } = page;
  const press = (place: string, words: string) => page.press(words, place);
  // The command is pushed to the page just once, so the page has to be drawn first; the textarea
  // is the sign of that.
  await until('document.querySelector("textarea")');
  window.push('amx:keyboard:command', { command: 'settings.open' });
  await press('[role="tablist"]', 'Projects');
  return {
    home,
    server,
    person,
    until,
    press,
    // JSON.stringify makes a quoted literal of the words, so an apostrophe or a quote in them
    // can't end the expression early.
    says: (words: string) => until(`document.body.innerText.includes(${JSON.stringify(words)})`),
    fill: async (row: string, words: string) => {
      const field = `document.querySelector('[data-setting="${row}"] input')`;
      await until(field);
      await person.read(`${field}.focus()`);
      await person.read(`document.execCommand('insertText', false, ${JSON.stringify(words)})`);
      await person.press('Enter');
    },
  };
}

test('a new user adds a folder, starts a project and clones one; a removed one comes back as it was', async (t) => {
  const dataFolder = testFolder(t);
  write(join(shop, 'notes.txt'), 'mine');
  // The chooser fails as on a computer with no dialog program. Its message has to reach the page,
  // and the path typed into the same row is then the way in.
  const first = await openProjects(t, dataFolder, () => {
    throw new Error(webviewChooserMissing());
  });
  await first.says('No projects yet');
  await first.press('[data-setting="add-folder"]', 'Choose folder');
  await first.says('Install zenity');
  await first.fill('add-folder', shop);
  await first.says('Added Web Shop. Git keeps its versions from now on');
  assert.deepEqual(readdirSync(shop).toSorted(), ['.git', 'notes.txt']);
  // These clicks set what the second home must show again. The second radio brings up the amount
  // field, so that field is awaited before its text is selected.
  await first.person.read('document.querySelector("[data-setting=autonomy] [role=switch]").click()');
  await first.person.read('document.querySelector("[data-setting=rigor] input").click()');
  await first.person.read('document.querySelectorAll("[data-setting=cost-limit] [type=radio]")[1].click()');
  const amount = 'document.querySelector("[data-setting=cost-limit] [inputmode]")';
  await first.until(amount);
  // Selecting first lets the typed text replace the amount that stands there. The field turns
  // 1,200 into 1200, and the second home finds it as { usd: 1200 }.
  await first.person.read(`${amount}.select()`);
  await first.fill('cost-limit', '1,200');
  await first.until(`${amount}.value === "1200"`);
  await first.press('.setting-page-head', 'All projects');
  await first.press('.setting-group-head', 'Add project');
  await first.fill('add-new', 'Lighthouse');
  await first.says('Added Lighthouse.');
  await first.press('.setting-page-head', 'Add a repository');
  await first.fill('add-link', source);
  await first.says('Added harbour to Lighthouse.');
  // The first home ends before another starts on the same data folder. The hook in openProjects
  // disposes it once more after the test, so dispose has to bear a second call.
  await first.home.core.dispose();

  const { home, server, person, until, press, says, fill } = await openProjects(t, dataFolder);
  const webShop = home.core.services.repos.list().find(({ name }) => name === 'Web Shop');
  assert.deepEqual(webShop?.costLimit, { usd: 1200 });
  await says('2 repositories');
  await says('linked · merges locally · merges on its own · quick rigor');
  await press('', 'Lighthouse');
  await press('[data-setting="tags"]', 'Suggest tags');
  // The request is complete once its turn has ended. The model gets the tagged form with the
  // project's name, while the round keeps a short sentence as the person's words.
  await home.turnsEnded(1);
  assert.match(
    JSON.stringify(server.requests.at(-1)?.turns),
    /\[tag suggestion request\].*project: Lighthouse/,
  );
  assert.equal((await home.rounds()).at(-1)?.you, 'Suggest tags for Lighthouse.');
  await press('.projects-repos', 'harbour');
  home.core.services.tasks.create({
    id: 'a',
    title: 'Light it',
    prompt: '',
    repoId: home.core.services.repos.list().find(({ name }) => name === 'harbour')?.id ?? null,
  });
  await press('[data-setting="remove"]', 'Remove');
  await says("harbour still has a task that isn't closed: ");
  home.core.services.tasks.close('a', { status: 'done', reason: 'finished', actor: 'captain' });
  await press('[data-setting="remove"]', 'Remove');
  // The question opens with the focus on Cancel, so a hasty Enter removes nothing and the three
  // repositories stay. It takes the Remove inside the question to go through with it.
  await until('document.activeElement.textContent === "Cancel"');
  await person.press('Enter');
  await until('!document.querySelector(".setting-question")');
  assert.equal(home.core.services.repos.list().length, 3);
  await press('[data-setting="remove"]', 'Remove');
  await press('.setting-question', 'Remove');
  await says('Removed harbour. Its folder is still in');
  await press('.setting-group-head', 'Add project');
  await fill('add-link', source);
  await says('Added harbour again, with the folder it had');
  await press('.setting-page-head', 'All projects');
  await press('.setting-group-head', 'Add project');
  await press('[data-setting="add-folder"]', 'Choose folder');
  await says('Web Shop is one of your projects already');
});

test('somebody signs in to GitHub by a code and clones a private project from the list', async (t) => {
  const github = await GitHub.start(t);
  github.account('ada');
  github.make('ada/secret-cove', { private: true });
  process.env.AMBROVEX_GITHUB_CLIENT_ID = 'the-app';
  t.after(() => delete process.env.AMBROVEX_GITHUB_CLIENT_ID);
  const { home, person, until, press, says } = await openProjects(t, testFolder(t));
  const { tasks, forgeSignIns } = home.core.services;
  // This task waits for the sign-in: its hold names the host in ref. Once ada is signed in, the
  // gate must no longer be the captain's.
  tasks.create({ id: 'a', title: 'Wait', prompt: '', repoId: null });
  const reason = 'waiting for GitHub sign-in';
  tasks.placement.setHold('a', { kind: 'captain', ref: 'forge-sign-in:github.com', reason });

  const signIn = async () => {
    await press('[data-setting="sign-in-github.com"]', 'Sign in to GitHub');
    await press('.connect-aside', 'With a code');
    await until('document.querySelector(".connect-aside-code")');
    return String(await person.read('document.querySelector(".connect-aside-code").textContent'));
  };
  github.signIns.typeCode(await signIn(), 'refused');
  await says('GitHub refused the sign-in.');
  await press('.connect-aside', 'Cancel');
  github.signIns.typeCode(await signIn(), 'ada');
  await press('[data-setting="repos-GitHub"]', 'Add');
  await says('Added secret-cove.');
  // It goes on as far as it can: nobody signed in to a model here.
  assert.notEqual(tasks.get('a')?.gate?.kind, 'captain');

  github.signIns.revoke('ada');
  await forgeSignIns.checkNow('github.com');
  await press('.setting-page-head', 'All projects');
  await says('GitHub no longer takes the sign-in of ada.');
  await press('[data-setting="host-github.com"]', 'Sign out');
  await until('!document.querySelector("[data-setting=\\"host-github.com\\"]")');
  assert.deepEqual(forgeSignIns.view().signIns, []);

  // The action names both the page to open and the sign-in to begin there. Escape leaves Settings
  // first, so that the card can be pressed.
  home.core.services.cards.hostCards.raiseHostCard({
    ...{ id: 'card-host', title: 'A project waits', meta: 'the app', body: '' },
    actions: [
      {
        ...{ id: 'in', label: 'Go and sign in' },
        effect: { kind: 'open', target: 'projects', signIn: 'github:github.com' },
      },
    ],
  });
  await person.press('Escape');
  await press('', 'Go and sign in');
  await says('How do you want to sign in to GitHub?');
});

/**
 * place is the name that the page uses. Where it equals host, the test types the host into the row
 * for own servers; the other two have a sign-in button. The entry with an email is the one that
 * gets asked for it.
 */
const KEY_HOSTS = [
  {
    place: 'GitLab',
    host: 'gitlab.com',
    kind: 'gitlab',
    owner: 'harbour/lights',
    start: (t: TestContext) => GitLab.start(t),
  },
  {
    place: 'Bitbucket',
    host: 'bitbucket.org',
    kind: 'bitbucket',
    owner: 'harbour',
    email: 'ada@acme.test',
    start: (t: TestContext) => BitbucketCloud.start(t),
  },
  {
    place: 'bits.acme.test',
    host: 'bits.acme.test',
    kind: 'bitbucket',
    owner: 'scm/harbour',
    start: (t: TestContext) => DataCenter.start(t, 'bits.acme.test'),
  },
] as const;

for (const { place, host, kind, owner, start, ...asked } of KEY_HOSTS) {
  test(`somebody signs in to ${place} with a key that they make there, and clones a private project`, async (t) => {
    const standIn = await start(t);
    standIn.account('ada');
    const key = 'key-of-ada';
    standIn.make(`${owner}/secret-cove`, { private: true, members: { ada: 'write' } });
    const { home, person, press, fill, says, until } = await openProjects(t, testFolder(t));
    const { forgeSignIns, repos } = home.core.services;
    // The words go to whatever has the focus, and nothing here sets it, so the page itself must
    // focus the field of its question.
    const answer = async (words: string) => {
      await until('document.querySelector(".connect-aside input")');
      await person.read(`document.execCommand('insertText', false, ${JSON.stringify(words)})`);
      await person.press('Enter');
    };
    if (place === host) await fill(`own-${kind}`, host);
    else await press(`[data-setting="sign-in-${host}"]`, `Sign in to ${place}`);
    // E-mail and token are asked one after the other in the same aside, and the selector in answer
    // fits both fields. Waiting for the next question keeps the token out of the e-mail's field.
    const answerEmail = async () => {
      if (!('email' in asked)) return;
      await says('The e-mail address of your Bitbucket account.');
      await answer(asked.email);
      await says('paste it here');
    };
    await answerEmail();
    // After a refused token the questions begin again from the first, so the e-mail is given twice
    // where it is asked at all.
    await answer('mistyped');
    await says(`${place} doesn't take this token.`);
    await press('.connect-aside', 'Try again');
    await answerEmail();
    await answer(key);
    await says('/secret-cove');
    await press(`[data-setting="repos-${place}"]`, 'Add');
    await says('Added secret-cove.');
    assert.equal(forgeSignIns.stateOf(host), 'ok');
    const [repo] = repos.list().filter(({ name }) => name === 'secret-cove');
    assert.deepEqual(repo?.host, { kind, name: host });
  });
}
