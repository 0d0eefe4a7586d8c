/*
 * Checks the shared helpers for version order, text measures and environment settings against
 * fixed examples, and the text measures also against the platform's own encoder and string
 * iteration.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { settingFrom, withoutAwsEnvironment } from './environment.ts';
import { compareSemver } from './semver.ts';
import { characterCount, utf8ByteLength, utf8Bytes } from './utf8.ts';

test('versions are ordered as Semantic Versioning orders them', () => {
  // Listed in ascending order, since the loops below derive each expected sign from the positions.
  // "alpha.10" follows "alpha.2" because numeric parts compare as numbers, and the last two majors
  // would be equal if read as floating-point numbers.
  const ordered = [
    '0.1.25-alpha',
    '0.1.25-alpha.1',
    '0.1.25-alpha.2',
    '0.1.25-alpha.10',
    '0.1.25-alpha.beta',
    '0.1.25-beta',
    '0.1.25',
    '0.1.26',
    '0.2.0',
    '10.0.0',
    '99999999999999999999.0.0',
    '100000000000000000000.0.0',
  ];
  for (const [index, version] of ordered.entries()) {
    for (const [otherIndex, other] of ordered.entries()) {
      // An unreadable version gives null, which becomes NaN and so matches no expected sign.
      assert.equal(Math.sign(compareSemver(version, other) ?? Number.NaN), Math.sign(index - otherIndex));
    }
  }
  assert.equal(compareSemver('1.0.0+linux', '1.0.0+mac'), 0);
  for (const unreadable of ['1.0', 'v1.0.0', '01.0.0', '1.0.0-01', '1.0.0-', '']) {
    assert.equal(compareSemver(unreadable, '1.0.0'), null, unreadable);
  }
});

test('a text is measured as it travels and as it is read', () => {
  // The last two hold lone surrogates, which the encoder writes as the three bytes of U+FFFD.
  // Characters are code points: the astronaut alone counts as four.
  for (const text of ['plain', 'Grüße', '船長', '👩🏽‍🚀 up', 'half \ud83d', '\udc00 half']) {
    const bytes = new TextEncoder().encode(text);
    assert.equal(utf8ByteLength(text), bytes.length);
    assert.deepEqual(utf8Bytes(text), [...bytes]);
    assert.equal(characterCount(text), [...text].length);
  }
});

test('a setting is read under its own name, and under the earlier one only when that is not set', () => {
  assert.equal(settingFrom({ ZW3000_TELEMETRY: '0' }, 'TELEMETRY'), '0');
  assert.equal(settingFrom({}, 'TELEMETRY'), undefined);
  assert.equal(settingFrom({ AMBROVEX_TELEMETRY: '1', ZW3000_TELEMETRY: '0' }, 'TELEMETRY'), '1');
  assert.equal(settingFrom({ AMBROVEX_URL: '', ZW3000_URL: 'x' }, 'URL'), '');
});

test('an AWS sign-in of the shell goes no further', () => {
  const environment = {
    PATH: '/bin',
    HOME: '/home/ada',
    AWS_PROFILE: 'work',
    aws_region: 'eu-west-1',
    AWS_BEARER_TOKEN_BEDROCK: 'token',
    CLAUDE_CODE_USE_BEDROCK: '1',
  };
  // Names are compared in upper case, so `aws_region` goes too.
  assert.deepEqual(withoutAwsEnvironment(environment), { PATH: '/bin', HOME: '/home/ada' });
  assert.equal(environment.AWS_PROFILE, 'work');
});
