import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CREWMATE_OPENING, redactObserveText } from './redactObserveText.ts';

const CREDENTIAL = '[redacted credential]';

test('no part of a secret is left of what an agent said, and the words around it stay', () => {
  const cases: readonly (readonly [string, string])[] = [
    [`  ${CREWMATE_OPENING}\nYou work in a worktree.`, '[system prompt redacted]'],
    ['You are a crewmate: a background worker aboard Steerwright 3000. Work.', '[system prompt redacted]'],
    ['Authorization: Bearer aB3~dE', CREDENTIAL],
    ['Cookie: theme=dark; sid=aB3\nnext line', `${CREDENTIAL}\nnext line`],
    ['Set-Cookie: sid=aB3; Path=/; HttpOnly', CREDENTIAL],
    ['sent Bearer aB3+dE/fG== to it', 'sent Bearer [redacted] to it'],
    ['OPENAI_API_KEY=aB3\\ dE5 npm test', `${CREDENTIAL} npm test`],
    ['{"api.key": "aB3\\"dE5", "n": 1}', `{${CREDENTIAL}, "n": 1}`],
    ["password=$'aB3\\'dE5' and client_secret=\"a b\" end", `${CREDENTIAL} and ${CREDENTIAL} end`],
    ['password="cut off in the mid', CREDENTIAL],
    ['PGPASSWORD=aB3 psql', `${CREDENTIAL} psql`],
    ['{"dbPassword": "aB3", "botToken": "dE5"}', `{${CREDENTIAL}, ${CREDENTIAL}}`],
    ["'client_secret' => 'aB3', 1", `${CREDENTIAL}, 1`],
    ['the key is sk-ant-oat01-aB3dE5fG7 there', 'the key is [redacted api key] there'],
  ];
  for (const [text, shown] of cases) {
    assert.equal(redactObserveText(text), shown);
    assert.equal(redactObserveText(shown), shown);
  }
});

test('what only looks like a secret stays', () => {
  for (const text of [
    'This session explains cookie handling safely.',
    "path=foo\\ bar author=$'VISIBLE VALUE'",
    'merged 4b825dc642cb6eb9a060e54bf8d69288fbee4904 as asked',
    'interface Row { key: string; session: Session }',
    "if (event.key === 'Enter') rows.map(key => hotkey[key]);",
    `It says "${CREWMATE_OPENING}"`,
  ]) {
    assert.equal(redactObserveText(text), text);
  }
});
