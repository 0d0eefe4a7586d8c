/*
 * Runs pairs of an address and git's failure through forgeAuthRequired and checks which of them
 * ask for a sign-in, and under what name.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { forgeAuthRequired } from './signInRequired.ts';

test('a start waits for the sign-in that git lacked, where the app can have one', () => {
  const known = [{ host: 'git.acme.test', kind: 'gitlab' }] as const;
  const prompt = "fatal: could not read Username for 'https://github.com': terminal prompts disabled";
  const failed = 'remote: HTTP Basic: Access denied\nfatal: Authentication failed';
  // The last three rows expect no error: the host isn't known, ssh has keys of its own, and the
  // last failure is of the network. Their missing host and place read as undefined.
  const cases = [
    ['https://github.com/acme/web.git', prompt, 'github.com', 'GitHub'],
    ['https://git.acme.test/acme/web', failed, 'git.acme.test', 'git.acme.test'],
    ['https://other.test/acme/web', failed],
    ['git@github.com:acme/web.git', 'Permission denied (publickey).'],
    ['https://github.com/acme/web.git', 'fatal: unable to access: Could not resolve host: github.com'],
  ] as const;
  for (const [address, failure, host, place] of cases) {
    const error = forgeAuthRequired(address, failure, known);
    assert.deepEqual([error?.host, error?.place], [host, place], address);
  }
});
