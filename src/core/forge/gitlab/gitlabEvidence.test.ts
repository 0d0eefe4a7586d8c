import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { buffer } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { ZipFile } from 'yazl';
import { GitLab } from '../../../../test/standins/gitlab/gitlab.ts';
import { repositoriesFolder } from '../../../../test/standins/gitRepos.ts';
import { ForgeWriteError } from '../failures.ts';
import { ZippedArtifact } from '../files/zippedArtifact.ts';
import { gitlabAttachmentUrl } from './gitlabAttachments.ts';
import { GitLabForge } from './gitlabForge.ts';
import { isArtifactStorage } from './gitlabWorkflows.ts';

repositoriesFolder();

async function world(t: TestContext, host = 'gitlab.com') {
  const gitlab = await GitLab.start(t, host);
  const web = gitlab.make('acme/team/web', { members: { ada: 'write' } });
  const key = gitlab.account('ada');
  const forge = new GitLabForge(
    { kind: 'gitlab', host, owner: 'acme/team', name: 'web', dir: '' },
    {
      token: async () => (gitlab.logins.size > 0 ? key : undefined),
      onSignInRejected() {},
      apiBaseUrl: `https://${host}/api/v4`,
    },
  );
  return { gitlab, web, forge };
}

test('a log is read to its end, and an archive in parts, from GitLab or its storage alone', async (t) => {
  const zip = new ZipFile();
  zip.addBuffer(Buffer.from('<p>Red</p>'), 'report/index.html');
  zip.end();
  const archive = await buffer(zip.outputStream);
  const log = `first\n${'x'.repeat(3_000)}\nlast\n`;
  for (const host of ['gitlab.com', 'git.acme.test']) {
    const { gitlab, web, forge } = await world(t, host);
    const { workflows } = forge;
    const jobs = [
      { id: 70, name: 'test', status: 'failed', log, archive },
      { id: 71, name: 'build', status: 'success', log: 'x'.repeat(8 * 1024 * 1024 + 1) },
    ];
    web.pipelines.push({ id: 7, sha: 'a', ref: 'main', source: 'push', status: 'failed', jobs });
    const { name, state, jobs: read } = await workflows.run(7);
    assert.deepEqual([name, state, read.length], ['Pipeline 7', 'failed', 2]);
    const told = await workflows.jobLog(7, 70, 2);
    assert.deepEqual([told.log, told.longLinesClipped], [`${'x'.repeat(2_000)}\nlast`, true]);
    assert.equal((await workflows.jobLog(7, 70, 1)).longLinesClipped, undefined);
    await assert.rejects(workflows.jobLog(7, 71, 2), {
      failure: 'refused',
      message: 'The log exceeds the 8 MiB read limit.',
    });
    await assert.rejects(workflows.jobLog(8, 70, 2), /not of pipeline 8/);
    await assert.rejects(workflows.artifact(7, 71, 'parts'), /no artifacts/);

    const artifact = await ZippedArtifact.open((await workflows.artifact(7, 70, 'parts')).archive);
    const [file] = artifact.files;
    assert.ok(file);
    assert.equal((await buffer(await artifact.read(file))).toString(), '<p>Red</p>');
    const asked = gitlab.requests.length;
    const location = 'https://storage.googleapis.com.evil.test/x?sig=secret';
    gitlab.meet(/artifacts$/, () => ({ status: 302, headers: { location } }));
    await assert.rejects(workflows.artifact(7, 70, 'parts'), {
      message: /^\S+ named an unsafe download address$/,
    });
    assert.equal(gitlab.requests.length, asked + 2);
    gitlab.close();
  }
});

test('only the storages of GitLab are followed', () => {
  const hosts = {
    taken: [
      'cdn.artifacts.gitlab-static.net',
      'storage.googleapis.com',
      'gitlab-artifacts.storage.googleapis.com',
      'bucket.s3.eu-west-1.amazonaws.com',
      's3.us-gov-west-1.amazonaws.com',
      'bucket.s3-accelerate.amazonaws.com',
      'account.blob.core.windows.net',
    ],
    refused: [
      'storage.googleapis.com.evil.test',
      'evilstorage.googleapis.com',
      'ec2-1-2-3-4.eu-west-1.compute.amazonaws.com',
      's3.eu-west-1.amazonaws.com.evil.test',
      'minio.acme.test',
    ],
  };
  const isTaken = (host: string) => isArtifactStorage(new URL(`https://${host}/a?sig=1`));
  assert.deepEqual(
    hosts.taken.filter((host) => !isTaken(host)),
    [],
  );
  assert.deepEqual(hosts.refused.filter(isTaken), []);
  assert.ok(!isArtifactStorage(new URL('http://storage.googleapis.com/a')));
  assert.ok(!isArtifactStorage(new URL('https://me:key@storage.googleapis.com/a')));
});

test('a picture is uploaded once, and only where the project is as the story was prepared for it', async (t) => {
  const { gitlab, web, forge } = await world(t);
  const { attachments } = forge;
  assert.ok(attachments);
  const bytes = Buffer.from('a picture\r\n--\r\nof bytes');
  const sha256 = createHash('sha256').update(bytes).digest('hex');
  const picture = { name: 'a b.webp', mimeType: 'image/webp', bytes, sha256 };
  const uploads = () => gitlab.requests.filter(({ asked }) => asked.startsWith('POST')).length;
  let destination = await attachments.destination();
  const failureOf = async (changes = {}) => {
    const error = await attachments
      .upload(destination, { ...picture, ...changes })
      .catch((failed: unknown) => failed);
    assert.ok(error instanceof ForgeWriteError, String(error));
    return [error.outcome, error.failure];
  };
  web.guardsUploads = false;
  const { url } = await attachments.upload(destination, picture);
  assert.deepEqual([web.uploads.get(url), uploads()], [bytes, 1]);

  assert.deepEqual(await failureOf({ bytes: Buffer.from('changed') }), ['failed', 'refused']);
  web.visibility = 'internal';
  assert.deepEqual(await failureOf(), ['failed', 'refused']);
  destination = await attachments.destination();
  await assert.rejects(
    attachments.upload(destination, picture),
    /Require authentication to view media files/,
  );
  web.guardsUploads = true;
  web.members.set('ada', 'admin');
  assert.deepEqual(await failureOf(), ['failed', 'refused']);
  destination = await attachments.destination();
  gitlab.meet(/^GET/, () => undefined);
  assert.deepEqual([await failureOf(), uploads()], [['failed', 'transient'], 1]);
  gitlab.meet(/^POST/, () => ({ status: 401, body: {} }));
  assert.deepEqual(await failureOf(), ['failed', 'permission']);
  gitlab.meet(/^POST/, () => undefined);
  assert.deepEqual(await failureOf(), ['uncertain', 'transient']);
  const receipt = (full_path: string) => () => ({ status: 201, body: { url, full_path } });
  gitlab.meet(/^POST/, receipt(`/acme/other${url}`));
  assert.deepEqual(await failureOf(), ['uncertain', 'transient']);
  gitlab.meet(/^POST/, receipt(`/acme/team/web${url}`));
  assert.deepEqual(await attachments.upload(destination, picture), { url });
  gitlab.logins.clear();
  assert.deepEqual(await failureOf(), ['failed', 'sign-in']);

  const secret = 'a'.repeat(32);
  assert.ok(gitlabAttachmentUrl(`/uploads/${secret}/picture.webp`));
  for (const other of [
    `/uploads/${secret.slice(1)}/picture.webp`,
    `//uploads/${secret}/picture.webp`,
    `/uploads/${secret}/picture.svg`,
    `/uploads/${secret}/../picture.webp`,
    `https://gitlab.com/uploads/${secret}/picture.webp`,
  ]) {
    assert.equal(gitlabAttachmentUrl(other), undefined, other);
  }
  const own = new GitLabForge(
    { ...forge.location, host: 'git.acme.test' },
    { token: async () => '', onSignInRejected() {}, apiBaseUrl: '' },
  );
  assert.equal(own.attachments, undefined);
});
