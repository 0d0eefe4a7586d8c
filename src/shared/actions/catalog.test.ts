/*
 * Holds the action catalog, its exception tables and the declared requests against each other, so
 * that a new or dropped request shows up as a failing test. The first two tests run the inventory
 * helpers on the real tables, whole requests first and then the parts of shared ones. The third
 * runs the same helpers on small made-up input to prove that they do report gaps. The last two
 * check who is refused at each tier and that each line's value rejects unknown keys.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { z } from 'zod';
import {
  CORE_INVOKE_CHANNELS,
  declarationOf,
  INVOKE_CHANNELS,
  type InvokeChannel,
  isWorkInvokeChannel,
} from '../ipc.ts';
import type { ActionLine } from './actionLine.ts';
import { actionRefusal } from './actionRefusal.ts';
import { ACTION_NAMES, ACTIONS } from './catalog.ts';
import { ACTION_EXCEPTIONS, ACTION_FIELD_EXCEPTIONS, HOST_ACTION_EXCEPTIONS } from './exceptions.ts';
import { groundlessExcuses, settingFields, unaccountedChanges, uncoveredSettings } from './inventory.ts';

const lines: readonly ActionLine[] = Object.values(ACTIONS);
/**
 * Counts a line's main request and its further channels alike: device-invite accounts for both
 * making and stopping an invitation. A request that several lines share appears several times.
 */
const covered = lines.flatMap((line) => [...(line.change ? [line.change] : []), ...(line.channels ?? [])]);
const changing = (channels: readonly InvokeChannel[]) =>
  channels.filter((channel) => declarationOf(channel).effect === 'change');

// Core and host requests have separate exception tables, so the covered channels are narrowed to
// each surface before comparing. Work channels are left out of the core, just as the Uncovered
// type in exceptions.ts leaves them out.
test('every request that changes something has a line or a ground for having none', () => {
  const host = changing(INVOKE_CHANNELS.filter((channel) => declarationOf(channel).surface === 'host'));
  const core = changing(CORE_INVOKE_CHANNELS).filter((channel) => !isWorkInvokeChannel(channel));
  const coveredOn = (surface: readonly string[]) => covered.filter((channel) => surface.includes(channel));
  assert.deepEqual(unaccountedChanges(core, coveredOn(core), ACTION_EXCEPTIONS), []);
  assert.deepEqual(unaccountedChanges(host, coveredOn(host), HOST_ACTION_EXCEPTIONS), []);
  for (const table of [
    ACTION_EXCEPTIONS,
    HOST_ACTION_EXCEPTIONS,
    ...Object.values(ACTION_FIELD_EXCEPTIONS),
  ]) {
    assert.deepEqual(groundlessExcuses(table), []);
  }
});

test('where lines share a request, every part of it belongs to one or has a ground', () => {
  const fieldExceptions: Readonly<Record<string, Parameters<typeof groundlessExcuses>[0]>> =
    ACTION_FIELD_EXCEPTIONS;
  // The set makes a shared request checked once. A request whose lines claim no fields is skipped,
  // since its lines then stand for the whole of it.
  for (const channel of new Set(covered)) {
    const claimed = lines.flatMap((line) => (line.change === channel ? (line.fields ?? []) : []));
    if (claimed.length === 0) continue;
    const parts = settingFields(declarationOf(channel).request);
    const excuses = fieldExceptions[channel] ?? {};
    assert.deepEqual(uncoveredSettings(parts, claimed, excuses), [], channel);
    // The opposite direction: a claimed or excused part that the request doesn't have is a
    // leftover or a typing error.
    const strangers = [...claimed, ...Object.keys(excuses)].filter((part) => !parts.includes(part));
    assert.deepEqual(strangers, [], `${channel} has no such part`);
  }
});

test('the inventory finds what is new, stale or excused without a ground', () => {
  // amx:c has neither a line nor an excuse, amx:a has both, and amx:gone is excused but is no
  // request. amx:b passes on its excuse alone.
  assert.deepEqual(
    unaccountedChanges(['amx:a', 'amx:b', 'amx:c'], ['amx:a'], {
      'amx:a': ['work', 'x'],
      'amx:b': ['work', 'x'],
      'amx:gone': ['work', 'x'],
    }),
    ['amx:c', 'amx:a', 'amx:gone'],
  );
  // The first fails by its ground although it has a text, the second by its blank text; only c
  // passes.
  assert.deepEqual(
    groundlessExcuses({ a: ["the captain's click", 'x'], b: ['work', ' '], c: ['work', 'x'] }),
    ['a', 'b'],
  );
  const tagged = z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('end-read'), id: z.string() }),
    z.object({ kind: z.literal('uncatalogued'), what: z.string() }),
  ]);
  // Each tag of a union counts as a part of its own, written kind=end-read, beside the other
  // fields. Claiming that tag and id leaves the second variant's tag and field uncovered.
  assert.deepEqual(uncoveredSettings(settingFields(z.tuple([tagged])), ['kind=end-read', 'id']), [
    'kind=uncatalogued',
    'what',
  ]);
  // The options of an enum count as parts, while the plain boolean beside it adds none.
  assert.deepEqual(settingFields(z.tuple([z.enum(['usage', 'crashes']), z.boolean()])), ['usage', 'crashes']);
});

test('the steerwright changes what it was asked to, and never what is left to the captain’s hand', () => {
  const asked = { kind: 'steerwright', wake: 'captain', evidence: 'asked' } as const;
  for (const tier of ['asked', 'own-words', 'judgment', 'hands', 'yours'] as const) {
    const refusal = (actor: Parameters<typeof actionRefusal>[1]) => actionRefusal({ tier }, actor);
    assert.equal(refusal({ kind: 'captain' }), undefined);
    // Without evidence the steerwright is refused at every tier, even where its own judgment would
    // do.
    assert.ok(refusal({ kind: 'steerwright', wake: 'captain' }));
    assert.equal(refusal(asked) === undefined, tier !== 'hands' && tier !== 'yours', tier);
    // Evidence of judgment opens the judgment tier alone, while asking opens that tier and the two
    // others that aren't left to the captain's hand.
    assert.equal(refusal({ ...asked, evidence: 'judgment' }) === undefined, tier === 'judgment', tier);
  }
});

test('each line takes only what it names', () => {
  for (const name of ACTION_NAMES) {
    const line: ActionLine = ACTIONS[name];
    const parsed = line.value.safeParse({ uncatalogued: 1 });
    // Missing required fields raise issues of other kinds, which are dropped here. A schema that
    // let the unknown key through would give undefined or an empty list, and the comparison would
    // fail.
    const refused = parsed.error?.issues.flatMap((issue) =>
      issue.code === 'unrecognized_keys' ? issue.keys : [],
    );
    assert.deepEqual(refused, ['uncatalogued'], name);
  }
});
