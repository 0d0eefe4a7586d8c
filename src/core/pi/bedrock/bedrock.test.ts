import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { StandInBedrock } from '../../../../test/standins/bedrock.ts';
import { SignInPerson } from '../../../../test/standins/signInPerson.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { PiAccountBackend } from '../../accounts/piAccountBackend.ts';
import { usageFromMessage } from '../usage.ts';
import { bedrockProfileIdentity, bedrockSignInEnv } from './awsProfiles.ts';
import { BedrockProfileError, bedrockFailureWords } from './bedrockFailure.ts';
import type { BedrockAccountOptions } from './bedrockProvider.ts';

/**
 * The access key id appears in a signature, so it tells which profile signed: `harbour` is the one
 * the tests choose, and `shell` is the one the environment names. `spent` holds no keys and rests
 * on an SSO session alone.
 */
const AWS_FILES = `[profile harbour]
aws_access_key_id = AKIDHARBOUR
aws_secret_access_key = secret
[profile shell]
aws_access_key_id = AKIDSHELL
aws_secret_access_key = secret
[profile spent]
sso_session = corp
sso_account_id = 1
sso_role_name = r
[sso-session corp]
sso_start_url = https://corp.test/start
sso_region = us-west-2
`;

/** What the shell that the app was started from holds, none of which is the account's. */
const SHELL = {
  AWS_BEARER_TOKEN_BEDROCK: 'shell-token',
  AWS_PROFILE: 'shell',
  AWS_REGION: 'eu-west-1',
  AWS_ENDPOINT_URL: 'https://127.0.0.1:9',
};

async function world(
  t: TestContext,
  around: Partial<BedrockAccountOptions> & { readonly isTrusted?: boolean } = {},
) {
  const folder = testFolder(t);
  const config = join(folder, 'aws-config');
  writeFileSync(config, AWS_FILES);
  // The credentials path names a file that is never written, so profiles of the computer running
  // the tests can't slip in.
  const found = { ...SHELL, AWS_CONFIG_FILE: config, AWS_SHARED_CREDENTIALS_FILE: join(folder, 'none') };
  Object.assign(process.env, found);
  // The environment belongs to the whole process, so without this the shell's values would reach
  // later tests.
  t.after(() => {
    for (const name of Object.keys(found)) delete process.env[name];
  });
  const { isTrusted = true, ...options } = around;
  const bedrock = await StandInBedrock.start(t, { isTrusted });
  const backend = new PiAccountBackend({
    modelsPath: join(folder, 'models.json'),
    catalogBaseUrl: 'http://127.0.0.1:9',
    bedrock: {
      setup: async () => undefined,
      env: () => ({}),
      standInUrl: `https://localhost:${bedrock.port}`,
      ...options,
    },
  });
  const account = { providerId: 'amazon-bedrock', accountId: 'a1', dir: join(folder, 'a1') };
  // Plays a person who gives these answers in order. A rejected login comes back as its message,
  // so an undefined `failure` means that the sign-in succeeded.
  const signIn = async (...answers: readonly string[]) => {
    const person = new SignInPerson(...answers);
    const failure = await backend.login({ ...account, type: 'api_key', bridge: person }).then(
      () => undefined,
      (error: Error) => error.message,
    );
    return { person, failure };
  };
  const ask = async () => {
    // Fetched anew for each question, so that it follows the latest sign-in.
    const runtime = await backend.runtimeOf(account);
    const model = runtime.getModel('amazon-bedrock', 'us.anthropic.claude-opus-5-5');
    assert.ok(model);
    const said = { role: 'user' as const, content: 'Ahoy?', timestamp: 1 };
    return runtime.completeSimple(model, { messages: [said] }, { reasoning: 'high' });
  };
  return { bedrock, backend, account, signIn, ask };
}

test('each way signs with what the account has, whatever the shell holds', async (t) => {
  const { bedrock, backend, account, signIn, ask } = await world(t);
  const address = `https://127.0.0.1:${bedrock.port}`;
  // The scope must hold the account's `us-west-2` and not the shell's `eu-west-1`. The eight
  // digits are the signing date.
  const profile = /^AWS4-HMAC-SHA256 Credential=AKIDHARBOUR\/\d{8}\/us-west-2\/bedrock\/aws4_request/;
  // Each row holds the answers, the authorization that every request must carry, and the address
  // it goes through, if any. A missing header becomes the text "undefined" through `String`, which
  // is what the unsigned way expects.
  const ways = [
    [['key', 'us-west-2', 'own-key', 'aws'], /^Bearer own-key$/, undefined],
    [['key', 'us-west-2', 'own-key', 'organization', address, 'send'], /^Bearer own-key$/, address],
    [['profile', 'us-west-2', 'aws', 'harbour'], profile, undefined],
    [['profile', 'us-west-2', 'organization', address, 'send', 'harbour'], profile, address],
    [['none', 'us-west-2', address, 'send'], /^undefined$/, address],
  ] as const;
  for (const [answers, authorization, through] of ways) {
    // Emptied before the sign-in, so the loop over requests below also covers those that check the
    // models.
    bedrock.asked.length = 0;
    const { person, failure } = await signIn(...answers);
    // As many questions as answers: none was left over and none went unanswered.
    assert.deepEqual([failure, person.questions.length], [undefined, answers.length]);
    const reply = await ask();
    assert.deepEqual(
      [reply.stopReason, reply.content, reply.usage.input, reply.usage.output],
      ['stop', [{ type: 'text', text: 'Aye, captain.' }], 12, 4],
      reply.errorMessage,
    );
    // Looks at the last request, since the ones made during the sign-in are the small model checks
    // and carry no thinking.
    assert.deepEqual(bedrock.asked.at(-1)?.body.thinking, {
      type: 'adaptive',
      display: 'summarized',
      block_binding: { prefix_mismatch_behavior: 'drop_block' },
    });
    for (const request of bedrock.asked) {
      assert.match(String(request.authorization), authorization);
      assert.equal(request.httpVersion, '1.1');
    }
    const { sentThrough } = await backend.health(account);
    // `host` includes the port, and a way that goes straight to AWS has no value here.
    assert.equal(sentThrough, through && new URL(through).host);
    const runtime = await backend.runtimeOf(account);
    const served = runtime.getAvailableSnapshot().filter(({ provider }) => provider === 'amazon-bedrock');
    assert.deepEqual(served.map(({ id }) => id).toSorted(), [
      'us.anthropic.claude-haiku-5-5',
      'us.anthropic.claude-opus-5-5',
    ]);
  }
  // Without a key or a profile there is no choice between AWS and an organization: the address is
  // asked for at once.
  const none = (await signIn('none', 'us-west-2', address, 'send')).person;
  assert.deepEqual(
    none.questions.map(({ kind }) => kind),
    ['select', 'text', 'text', 'select'],
  );
  assert.match(none.questions[3]?.message ?? '', /127\.0\.0\.1/);
});

test('a name that leaves the approved network is sent nothing', async (t) => {
  // Read again at each lookup, so changing it later moves the name to another address without a
  // new sign-in.
  let addresses = ['127.0.0.1'];
  const { bedrock, signIn, ask } = await world(t, { resolve: async () => addresses });
  const address = `https://bedrock.corp:${bedrock.port}`;
  assert.equal((await signIn('key', 'us-west-2', 'k', 'organization', address, 'send')).failure, undefined);
  assert.equal((await ask()).stopReason, 'stop');
  const before = bedrock.asked.length;
  addresses = ['192.0.2.1'];
  const { stopReason, diagnostics } = await ask();
  assert.deepEqual([stopReason, diagnostics?.at(-1)?.details], ['error', { errorCode: 'destination' }]);
  assert.equal(bedrock.asked.length, before);
});

test('a sign-in that comes to nothing says why, and keeps nothing', async (t) => {
  const { bedrock, backend, account, signIn } = await world(t, {
    isTrusted: false,
    // Fails for one name and sends the others to this computer, so that a lookup failure can be
    // told from a refused connection.
    resolve: async (host) => {
      if (host === 'gone.corp') throw new Error('ENOTFOUND');
      return ['127.0.0.1'];
    },
  });
  // The answers of a key sign-in that goes through an organization's host.
  const through = (host: string) => ['key', 'us-west-2', 'k', 'organization', `https://${host}`, 'send'];
  const cases = [
    [through(`bedrock.corp:${bedrock.port}`), /doesn't trust the certificate of bedrock\.corp:\d+/],
    [through('bedrock.corp:9'), /^Nothing answers at bedrock\.corp:9\.$/],
    [through('gone.corp'), /^gone\.corp could not be found\.$/],
    [['key', 'Oregon', 'k'], /^Oregon is no AWS region/],
    [['profile', 'us-west-2', 'aws', 'missing'], /no AWS profile named missing/],
    [['profile', 'us-west-2', 'aws', 'spent'], /profile spent can't sign requests now/],
  ] as const;
  for (const [answers, words] of cases) assert.match((await signIn(...answers)).failure ?? '', words);
  assert.equal(bedrock.asked.length, 0);
  assert.equal((await backend.health(account)).state, 'unsigned');
});

test('a refused key signs the account out, and other refusals keep their names and cost nothing', async (t) => {
  const { bedrock, signIn, ask } = await world(t);
  await signIn('key', 'us-west-2', 'k', 'aws');
  // The first two share status and name, and only the message tells a bad key from a missing
  // permission. The bad key becomes a 401, while the others keep their own status and name.
  const cases = [
    [{ status: 403, name: 'AccessDeniedException', message: 'Make sure your API Key is valid.' }, /^401 /],
    [{ status: 403, name: 'AccessDeniedException', message: 'No access.' }, /^403 AccessDeniedException/],
    [{ status: 429, name: 'ThrottlingException' }, /^429 ThrottlingException/],
  ] as const;
  for (const [refusal, words] of cases) {
    // Stays in force until it is replaced, so it also meets the requests of a later sign-in.
    bedrock.refusal = refusal;
    const reply = await ask();
    assert.match(reply.errorMessage ?? '', words);
    assert.equal(usageFromMessage(reply), undefined);
  }
  // The same refusal now meets the model check, where a refused key is thrown at once instead of
  // counting as one model that doesn't answer.
  bedrock.refusal = cases[0][0];
  assert.equal((await signIn('key', 'us-west-2', 'k', 'aws')).failure, 'Amazon Bedrock refused this key.');
  bedrock.refusal = { status: 403, name: 'ExpiredTokenException', message: 'The security token is expired.' };
  const { failure } = await signIn('profile', 'us-west-2', 'aws', 'harbour');
  assert.match(failure ?? '', /^The AWS profile harbour can't sign requests now/);
});

test('a profile that cannot sign says so once, and why where AWS tells it', () => {
  const words = (cause: Error) => bedrockFailureWords(new BedrockProfileError('harbour', cause), false);
  const own = "The AWS profile harbour can't sign requests now. Sign in to AWS again.";
  // The cause has no AWS error name, so its own text is left out and the advice to sign in stands
  // alone.
  assert.equal(words(new Error('The session has expired.')), own);
  const refusal = Object.assign(new Error('No access.'), { name: 'AccessDeniedException' });
  assert.equal(words(refusal), 'AccessDeniedException: No access.', 'no sign-in mends that');
  // Here the AWS name stands only in the message of a plain `Error`, and it must still be
  // recognized.
  const passedOn = new Error('ForbiddenException: No access.');
  const causes = [refusal, passedOn, Object.assign(new Error('Slow down.'), { name: 'ThrottlingException' })];
  const expired = Object.assign(new Error('It expired.'), { name: 'ExpiredTokenException' });
  // Denied access and throttling aren't cured by a new sign-in, so only the expired token asks for
  // one.
  const needs = [...causes, expired].map((cause) => new BedrockProfileError('harbour', cause).needsSignIn);
  assert.deepEqual(needs, [false, false, false, true]);
});

test('profiles of one AWS sign-in are told as one, and the AWS program gets none of the shell', () => {
  // `role` follows its source to `workUs` and so shares its session. `key` has a session too, but
  // its access key comes first. `loop` and `loop2` name each other, which would recurse forever
  // without the list of names already seen.
  const profiles = {
    workUs: { sso_session: 'work' },
    workEu: { sso_session: 'work' },
    role: { role_arn: 'r', source_profile: 'workUs' },
    old: { sso_start_url: 'https://s.test' },
    older: { sso_start_url: 'https://s.test' },
    other: { sso_session: 'other' },
    key: { sso_session: 'work', aws_access_key_id: 'k' },
    loop: { role_arn: 'r', source_profile: 'loop2' },
    loop2: { role_arn: 'r', source_profile: 'loop' },
  };
  const identity = (name: string) => bedrockProfileIdentity(profiles, name);
  assert.equal(new Set(['workUs', 'workEu', 'role'].map(identity)).size, 1);
  assert.equal(identity('old'), identity('older'));
  // The five are session work, the start URL, session other, profile key and, for `loop`, profile
  // loop2, where the walk stops because `loop` was already seen.
  assert.equal(new Set(['workUs', 'old', 'other', 'key', 'loop'].map(identity)).size, 5);
  const kept = { PATH: '/bin', AWS_CONFIG_FILE: 'c' };
  // `AWS_CONFIG_FILE` survives because it only says where the configuration lies. The profile,
  // region, token, endpoint and key are dropped.
  assert.deepEqual(bedrockSignInEnv({ ...kept, ...SHELL, AWS_ACCESS_KEY_ID: 'k' }), kept);
});
