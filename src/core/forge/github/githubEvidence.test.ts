import assert from 'node:assert/strict';
import { createHash, randomBytes } from 'node:crypto';
import { buffer } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { ZipFile } from 'yazl';
import { GitHub } from '../../../../test/standins/github/github.ts';
import type { HostedArtifact } from '../../../../test/standins/github/hostedRuns.ts';
import { repositoriesFolder } from '../../../../test/standins/gitRepos.ts';
import { ForgeWriteError } from '../failures.ts';
import { storageRanges } from '../files/storageRead.ts';
import { archiveFailure, keptFileName, ZippedArtifact } from '../files/zippedArtifact.ts';
import { githubAttachmentUrl } from './githubAttachments.ts';
import { GitHubForge } from './githubForge.ts';

repositoriesFolder();

/**
 * Random bytes hardly compress, so the archive stays near 3 MB and the limit on bytes fetched for
 * its directory has a meaning.
 */
const RECORDING = randomBytes(3_000_000);
/**
 * "reports.txt" begins with the same letters as the folder "report", to show that a selection goes
 * by whole path parts.
 */
const FILES: Readonly<Record<string, Buffer>> = {
  'report/index.html': Buffer.from('<p>Red</p>'.repeat(50_000)),
  'report/videos/run.webm': RECORDING,
  'report/empty.txt': Buffer.alloc(0),
  'reports.txt': Buffer.from('another'),
};

/**
 * `forceZip64Format` makes yazl write the records meant for huge archives even for these small
 * ones, so both forms can be tested cheaply.
 */
async function zipped(files: Readonly<Record<string, Buffer>>, forceZip64Format = false): Promise<Buffer> {
  const archive = new ZipFile();
  for (const [name, bytes] of Object.entries(files)) archive.addBuffer(bytes, name, { forceZip64Format });
  archive.end({ forceZip64Format, comment: '' });
  return buffer(archive.outputStream);
}

async function world(t: TestContext, artifacts: readonly HostedArtifact[] = []) {
  const github = await GitHub.start(t);
  const web = github.make('acme/web', { private: true });
  const token = github.account('acme');
  const headSha = web.tip('main') ?? '';
  // The lines run from 0 to 899 and end in CRLF, while `jobLog` is expected to give them back
  // joined by a bare line feed.
  const log = Array.from({ length: 900 }, (_, line) => `line ${line}`).join('\r\n');
  const jobs = [
    { id: 70, name: 'test', conclusion: 'failure', log } as const,
    { id: 71, name: 'build', log: '' },
  ];
  web.runs.push({ id: 7, name: 'CI', headSha, jobs, artifacts });
  const location = { kind: 'github', owner: 'acme', name: 'web', dir: '' } as const;
  const forge = new GitHubForge(location, { token: async () => token, onSignInRejected() {} });
  // The spread copies the forge's own fields, such as `workflows` and `attachments`. Whatever
  // lives on its prototype isn't copied and has to be called through `forge`.
  return { github, web, forge, ...forge };
}

test('a run is read with its jobs and the end of a log, and counts as a check while it goes on', async (t) => {
  const { github, web, forge, workflows } = await world(t);
  const { state, jobs } = await workflows.run(7);
  assert.equal(state, 'in_progress');
  assert.deepEqual(
    jobs.map(({ name, state }) => `${name} — ${state}`),
    ['test — failure', 'build — in_progress'],
  );
  // A limit of 2 keeps the end of the log: of 900 lines, the ones numbered 898 and 899.
  assert.equal((await workflows.jobLog(7, 70, 2)).log, 'line 898\nline 899');
  await assert.rejects(workflows.jobLog(8, 70, 2), /not of run 8/);
  const asked = github.requests.length;
  github.meet(/logs/, () => ({ status: 302, headers: { location: 'https://evil.test/x?sig=secret' } }));
  // The message is compared whole, so nothing of the address, with the signature in its query, may
  // show up in it.
  const unsafe = await workflows.jobLog(7, 70, 2).catch((error: Error) => error.message);
  assert.equal(unsafe, 'GitHub named an unsafe download address');
  assert.equal(github.requests.length, asked + 2);

  const states = async () => {
    const { items } = await forge.checks({ branch: 'main', headSha: web.tip('main') ?? '' });
    return items.map(({ name, state }) => `${name} ${state}`);
  };
  // The run itself isn't listed here: its job "build" is still open and already says that the run
  // goes on.
  assert.deepEqual(await states(), ['test failure', 'build pending']);
  const [run] = web.runs;
  assert.ok(run?.jobs[1]);
  // A job that waits for this one isn't there yet.
  run.jobs[1].conclusion = 'success';
  // With both jobs done but the run not, no job tells that more is to come, so the run adds a
  // pending check under its own name.
  assert.deepEqual(await states(), ['test failure', 'build success', 'CI pending']);
  run.conclusion = 'failure';
  // Once the run has ended, its jobs speak for it. Even its own failure adds no further check.
  assert.deepEqual(await states(), ['test failure', 'build success']);
});

test('an artifact is listed and read in parts, whichever records its archive has', async (t) => {
  const { github, workflows } = await world(t, [
    { id: 1, name: 'report', archive: await zipped(FILES) },
    { id: 2, name: 'large', archive: await zipped(FILES, true) },
  ]);
  for (const id of [1, 2]) {
    const { archive } = await workflows.artifact(7, id, 'parts');
    let fetched = 0;
    // This wrapper passes each range on and adds up its length; `end` is exclusive, so the length
    // is `end - start`.
    const counting = {
      size: archive.size,
      bytes: (start: number, end: number) => {
        fetched += end - start;
        return archive.bytes(start, end);
      },
    };
    const artifact = await ZippedArtifact.open(counting);
    assert.deepEqual(
      artifact.files,
      Object.entries(FILES).map(([name, { length: size }]) => ({ name, size })),
    );
    // A part of a name selects nothing: "repor" begins four of the names but is none of them, nor
    // a folder.
    assert.throws(() => artifact.select(['repor']), /None of the named files/);
    assert.ok(fetched < 200_000, `${fetched} bytes for the directory`);
    // The signed address has run out since.
    github.meet(/^GET \/artifacts/, () => ({ status: 403 }));
    // The folder's name takes the three files below it. The copy is an archive too, so it is
    // opened again from memory and each file compared with its source.
    const selected = artifact.select(['report']);
    const copy = await buffer(artifact.archiveOf(selected));
    const again = await ZippedArtifact.open({
      size: copy.length,
      bytes: async (start, end) => copy.subarray(start, end),
    });
    assert.equal(again.files.length, 3);
    for (const file of again.files) {
      assert.deepEqual(await buffer(await again.read(file)), FILES[file.name], file.name);
    }
  }
  // Both kinds of slash part a name, and the last part alone is kept: "../../.ssh\key" becomes
  // "key".
  assert.equal(keptFileName({ name: '../../.ssh\\key', size: 1 }), 'key');
  // A last part of "." or "..", or one with a null character, leaves no name to keep a file under.
  for (const name of ['.', 'a/..', 'a\0b']) assert.throws(() => keptFileName({ name, size: 1 }), /No file/);
});

test('an artifact that may not be taken is refused before its archive is asked for', async (t) => {
  const archive = await zipped({ 'a.txt': Buffer.from('aaaa') });
  const damaged = Buffer.from(archive);
  // In a zip's central directory header the CRC-32 stands 16 bytes after the start of the
  // signature. Writing 1 there makes the recorded sum disagree with "aaaa" and leaves the
  // archive's structure whole.
  damaged.writeUInt32LE(1, archive.indexOf('PK\u0001\u0002') + 16);
  const { github, workflows } = await world(t, [
    { id: 1, name: 'old', archive, expired: true },
    { id: 2, name: 'huge', archive, saidSize: 64 * 1024 * 1024 + 1 },
    { id: 3, name: 'damaged', archive: damaged },
  ]);
  await assert.rejects(workflows.artifact(7, 1, 'parts'), /expired/);
  await assert.rejects(workflows.artifact(7, 2, 'whole'), /64 MiB/);
  await assert.rejects(workflows.artifact(8, 2, 'parts'), /not of run 8/);
  // All three refusals came from the artifact's record, so no download was begun.
  assert.ok(!github.requests.some(({ asked }) => asked.endsWith('/zip')));
  // The header is in order and promises bytes 0 and 1 of 9, but the body fails while it is read.
  // Opening therefore succeeds, and the failure shows in `bytes`.
  const breaksOff = async () => {
    const body = new ReadableStream({ pull: (reader) => reader.error(new Error('terminated')) });
    return new Response(body, { status: 206, headers: { 'content-range': 'bytes 0-1/9' } });
  };
  const address = async () => new URL('https://storage.test');
  const broken = await storageRanges({ place: 'GitHub', address, fetch: breaksOff });
  await assert.rejects(broken.bytes(0, 2), { name: 'ForgeError', failure: 'transient' });
  // Asked for in parts, the huge artifact passes the size check. It fails because the storage
  // answers 200 with everything in place of 206 with a range.
  github.meet(/^GET \/artifacts/, () => ({ status: 200, body: 'whole' }));
  const error = await workflows.artifact(7, 2, 'parts').catch((failed: unknown) => failed);
  // The same error is worded by what the caller wanted: a list of the files, or the files
  // themselves.
  assert.match(String(archiveFailure(error, 'list')), /did not send the part of the archive asked for/);
  assert.match(String(archiveFailure(error, 'files')), /cannot be read in parts/);

  // Opening reads the directory and can't notice the wrong sum. It comes out when the content is
  // read, whether for one file or for a copied archive.
  const artifact = await ZippedArtifact.open((await workflows.artifact(7, 3, 'parts')).archive);
  const [file] = artifact.files;
  assert.ok(file);
  await assert.rejects(artifact.read(file).then(buffer), /damaged/);
  await assert.rejects(buffer(artifact.archiveOf([file])), /damaged/);

  // Latin-1 maps each byte to one character and back, and "../xy" is as long as "a.txt", so the
  // name changes in every record while all offsets stay right.
  const leading = Buffer.from(archive.toString('latin1').replaceAll('a.txt', '../xy'), 'latin1');
  for (const hostile of [leading, Buffer.from('no archive at all, whatever it was named')]) {
    const ranges = {
      size: hostile.length,
      bytes: async (from: number, to: number) => hostile.subarray(from, to),
    };
    await assert.rejects(ZippedArtifact.open(ranges), { name: 'ForgeError', failure: 'refused' });
  }
});

test('an upload leaves once, whole, and answers with GitHub’s own address alone', async (t) => {
  const { github, attachments } = await world(t);
  assert.ok(attachments);
  const bytes = Buffer.from('a picture');
  const sha256 = createHash('sha256').update(bytes).digest('hex');
  const picture = { name: 'a b.png', mimeType: 'image/png', bytes, sha256 };
  const destination = await attachments.destination();
  const upload = (changes = {}) => attachments.upload(destination, { ...picture, ...changes });
  // Gives the outcome and the failure: "failed" means that nothing was stored, "uncertain" that
  // something may have been.
  const failureOf = async (changes = {}) => {
    const error = await upload(changes).catch((failed: unknown) => failed);
    assert.ok(error instanceof ForgeWriteError, String(error));
    return [error.outcome, error.failure];
  };
  const { url } = await upload();
  assert.deepEqual(github.uploads.get(url), bytes);

  const large = Buffer.alloc(10_000_000);
  const itsSum = createHash('sha256').update(large).digest('hex');
  // The sum still belongs to the first picture, so bytes that have changed since are refused.
  assert.deepEqual(await failureOf({ bytes: Buffer.from('changed') }), ['failed', 'refused']);
  // This one carries its own right sum, so the refusal comes from its type and size.
  assert.deepEqual(await failureOf({ mimeType: 'video/mp4', bytes: large, sha256: itsSum }), [
    'failed',
    'refused',
  ]);
  // An answer of `undefined` is a lost connection. This one hits the reading that precedes the
  // upload, so the outcome is still a certain "failed".
  github.meet(/^GET \/repos/, () => undefined);
  assert.deepEqual(await failureOf(), ['failed', 'transient']);
  assert.equal(github.uploads.size, 1);
  github.meet(/^POST/, () => ({ status: 401, body: {} }));
  assert.deepEqual(await failureOf(), ['failed', 'permission']);
  // Here the upload itself gets no answer, and whether GitHub stored the picture can't be known.
  github.meet(/^POST/, () => undefined);
  assert.deepEqual(await failureOf(), ['uncertain', 'transient']);
  // The upload was accepted, but an address with a query is not taken as the attachment's, so the
  // outcome is uncertain too.
  github.meet(/^POST/, () => ({ status: 201, body: { url: `${url}?signature=1` } }));
  assert.deepEqual(await failureOf(), ['uncertain', 'transient']);

  // Each variant differs from a good address in one respect: fragment, further path, scheme, host,
  // user, port or surrounding brackets.
  for (const other of [
    `${url}#x`,
    `${url}/x`,
    url.replace('https', 'http'),
    url.replace('.com', '.com.evil.test'),
    url.replace('//', '//ada@'),
    url.replace('.com', '.com:443'),
    `<${url}>`,
  ]) {
    assert.equal(githubAttachmentUrl(other), undefined, other);
  }
});
