/*
 * Runs the catalog dispatch against accounts kept in plain arrays, with a real sign-in desk and a
 * real action trail around them. A request goes through `ask`, which sets the actor, into the
 * dispatch and on to a handler in `answers`; the arrays then show what was changed, asked and
 * logged. The tests cover waiting for a person and changes meant for another window.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { z } from 'zod';
import type { ActionLine } from '../../shared/actions/actionLine.ts';
import type { InvokeChannel } from '../../shared/ipc.ts';
import { SignIns } from '../accounts/signIns.ts';
import { asActor, type CoreActor } from '../actor.ts';
import type { ViewWindows } from '../windows/viewWindows.ts';
import { ActionTrail } from './actionTrail.ts';
import { createCatalogDispatch } from './catalogDispatch.ts';

const NO_VIEW_WINDOWS: ViewWindows = {
  read: async () => undefined,
  change: async () => undefined,
};

/** Accounts by name: adding one asks the person first, renaming one is done at once. */
function accountsDispatch(windows: ViewWindows = NO_VIEW_WINDOWS) {
  const accounts: string[] = [];
  const lines: string[] = [];
  const questions: string[] = [];
  const signIns = new SignIns(
    (channel, payload) => {
      if (channel === 'amx:auth:prompt') questions.push(payload.promptId);
    },
    { openSignInPage: async () => {} },
  );
  // Listing has to copy: the dispatch holds the value from before a change while `accounts` is
  // mutated, and a shared array would make before and after equal.
  const answers: Partial<Record<InvokeChannel, (...args: readonly unknown[]) => unknown>> = {
    'amx:accounts:list': () => [...accounts],
    'amx:accounts:rename': (name) => accounts.push(String(name)),
    'amx:accounts:add': (name) =>
      signIns.run(async ({ prompt, signInId }) => {
        const question = {
          kind: 'text',
          promptId: `${name}?`,
          signInId,
          providerId: 'p',
          message: 'Code',
        } as const;
        accounts.push(`${name} ${await prompt(question)}`);
      }),
    'amx:auth:prompt-reply': (promptId, value) =>
      signIns.reply(String(promptId), typeof value === 'string' ? value : undefined),
  };
  // The reply channel is not claimed here, so a reply goes straight to its handler and not through
  // the queue.
  const line: ActionLine = {
    line: 'Adds an account.',
    tier: 'own-words',
    area: 'accounts',
    current: 'amx:accounts:list',
    channels: ['amx:accounts:add', 'amx:accounts:rename'],
    value: z.unknown(),
    readValue: (current) => current,
    done: () => '',
    settled: (from, to) => `${String(from)} → ${String(to)}`,
  };
  const trail = new ActionTrail({
    activity: { record: (title) => lines.push(title).toString(), reword: () => true },
    activityRun: () => undefined,
    broadcastEvent: () => {},
    now: () => 0,
  });
  const dispatch = createCatalogDispatch({
    lines: { 'account-add': line },
    answer: (channel, args) => answers[channel]?.(...args),
    trail,
    windows,
  });
  const ask = async (
    channel: InvokeChannel,
    args: readonly unknown[],
    actor: CoreActor = { kind: 'captain' },
  ) => asActor(actor, () => dispatch(channel, args));
  return { ask, accounts, lines, questions };
}

test('a sign-in that waits for the person holds up no other change, and its line tells only its own', async () => {
  const { ask, accounts, lines, questions } = accountsDispatch();
  const adding = ask('amx:accounts:add', ['work']);
  await ask('amx:accounts:rename', ['home']);
  // Renaming got through while the sign-in was still waiting, and 'work' is pushed only after its
  // answer comes.
  assert.deepEqual([accounts, questions], [['home'], ['work?']]);
  await ask('amx:auth:prompt-reply', ['work?', '123']);
  await adding;
  // The add starts from 'home', not from the empty list it first saw, because the value before it
  // is read again once the person has answered.
  assert.deepEqual(lines, [' → home', 'home → home,work 123']);

  const cancelled = ask('amx:accounts:add', ['other']);
  // Gives the add time to reach its question; a reply sent sooner would find no prompt waiting.
  await new Promise(setImmediate);
  // The handler turns null into undefined, which cancels the sign-in. The second reply finds
  // nothing to answer and must not throw.
  await ask('amx:auth:prompt-reply', ['other?', null]);
  await ask('amx:auth:prompt-reply', ['other?', 'too late']);
  await assert.rejects(cancelled, /^Error: Sign in cancelled$/);
  assert.equal(lines.length, 2);
  await ask('amx:accounts:rename', ['last']);
  assert.equal(lines.length, 3, 'the queue goes on after a failure');
});

test("the steerwright's change of a window's own setting is made in that window or not at all", async () => {
  const window = { deviceId: 'mac-1', name: 'Studio' };
  const steerwright: CoreActor = { kind: 'steerwright', wake: 'captain', evidence: 'asked', window };
  const unreached = accountsDispatch();
  await assert.rejects(
    unreached.ask('amx:accounts:rename', ['x'], steerwright),
    /Studio is not connected now/,
  );
  // The missing window throws before the handler is called, so nothing is changed here instead.
  assert.deepEqual(unreached.accounts, []);

  const { ask, accounts, lines } = accountsDispatch({
    ...NO_VIEW_WINDOWS,
    change: async (deviceId, _channel, [name]) => ({ result: deviceId, from: 'there', to: name }),
  });
  assert.equal(await ask('amx:accounts:rename', ['x'], steerwright), 'mac-1');
  // The window's own from and to word the line, and this computer's accounts stay empty.
  assert.deepEqual([accounts, lines], [[], ['there → x on Studio']]);
});
