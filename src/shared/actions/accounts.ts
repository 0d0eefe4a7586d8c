/*
 * Describes the changes to accounts that can be asked for in words, as a table of action lines. A
 * parsed value and the current answer go through `toRequest` to become the request's arguments.
 * Once it is answered, `trailOf` compares those arguments with the state from before and returns
 * facts for `done` to word, or undefined when there is nothing to report. The lines on a single
 * account share one list request and the helpers at the end, and refuse an id that isn't in that
 * list. The connection file has its own requests and no such comparison.
 */
import { z } from 'zod';
import { takesSavedReset } from '../providers.ts';
import { type AccountView, accountLabelSchema } from '../records/account.ts';
import { type ActionLine, actionLine } from './actionLine.ts';

/**
 * Spread into the lines on a single account. `as const` keeps the channel a literal type, from
 * which `actionLine` infers what `current` and `before` hold.
 */
const accounts = { area: 'accounts', current: 'amx:accounts:list' } as const;

/**
 * The schema only demands some text. Whether an account has that id is checked in `toRequest`,
 * against the current list.
 */
const account = z.string().min(1);

/**
 * `satisfies` checks the table against the wide `ActionLine` and still leaves each entry its own
 * narrower type.
 */
export const accountActions = {
  'account-pause': actionLine({
    ...accounts,
    tier: 'asked',
    line: 'Pauses an account, so that nothing runs on it, or resumes it.',
    change: 'amx:accounts:enable',
    value: z.strictObject({ account, paused: z.boolean() }),
    // The request carries whether the account is enabled, the opposite of `paused`: a value with
    // `paused: true` sends false. `readValue` and `trailOf` turn it round again.
    toRequest: (value, current) => [connected(value.account, current).id, !value.paused],
    readValue: (current) => current.map((one) => ({ ...reading(one), paused: !one.enabled })),
    // `on` is the enabled flag that was sent. Pausing an account that was already paused compares
    // false with false and leaves no trail.
    trailOf([id, on], result, before) {
      return find(id, before)?.enabled === on ? undefined : { name: nameOf(result), paused: !on };
    },
    done: ({ name, paused }) => `${paused ? 'paused' : 'resumed'} the account ${name}`,
  }),

  'account-prefer': actionLine({
    ...accounts,
    tier: 'asked',
    line: "Puts an account first among its provider's.",
    change: 'amx:accounts:prefer',
    value: z.strictObject({ account }),
    toRequest: (value, current) => [connected(value.account, current).id],
    readValue: (current) => current.map((one) => ({ ...reading(one), first: one.pinned })),
    // An account that was already pinned leaves no trail.
    trailOf: ([id], result, before) => (find(id, before)?.pinned ? undefined : { name: nameOf(result) }),
    done: ({ name }) => `the account ${name} goes first`,
  }),

  'account-rename': actionLine({
    ...accounts,
    tier: 'asked',
    line: 'Names an account anew.',
    change: 'amx:accounts:rename',
    value: z.strictObject({ account, name: accountLabelSchema }),
    toRequest: (value, current) => [connected(value.account, current).id, value.name],
    readValue: (current) => current.map(reading),
    // The old name exists only in `before`, as the result already carries the new label. Without
    // the earlier record there is no old name to tell, and so no trail.
    trailOf([id], result, before) {
      const was = find(id, before);
      return was === undefined || was.label === result.label
        ? undefined
        : { was: nameOf(was), name: nameOf(result) };
    },
    done: ({ was, name }) => `renamed the account ${was} to ${name}`,
  }),

  'account-keep-going': actionLine({
    ...accounts,
    tier: 'own-words',
    line: 'Lets an account go on at extra cost, on its credits, once its allowance is used up, or stops that.',
    change: 'amx:accounts:keep-going-on-credits',
    value: z.strictObject({ account, on: z.boolean() }),
    toRequest: (value, current) => [connected(value.account, current).id, value.on],
    // The flag may be absent, which reads as off.
    readValue: (current) => current.map((one) => ({ ...reading(one), on: one.keepGoingOnCredits === true })),
    // The same comparison with true keeps an absent flag equal to off, so stopping what was never
    // allowed leaves no trail.
    trailOf([id, on], result, before) {
      return (find(id, before)?.keepGoingOnCredits === true) === on
        ? undefined
        : { name: nameOf(result), on };
    },
    done: ({ name, on }) => `the account ${name} ${on ? 'goes on' : 'stops'} once its allowance is used up`,
  }),

  'account-use-reset': actionLine({
    ...accounts,
    tier: 'own-words',
    line: 'Uses one of the resets that a Codex account has saved up, which fills its spent allowance at once. Answers "sign-in" where the captain has to sign in to Codex first, in Settings, and "ran" where it runs.',
    change: 'amx:accounts:use-saved-reset',
    value: z.strictObject({ account }),
    toRequest: (value, current) => [connected(value.account, current).id],
    readValue: (current) => current.filter(({ providerId }) => takesSavedReset(providerId)).map(reading),
    // The answer holds an outcome and no account, so the name comes from `before`. 'sign-in'
    // leaves no trail, 'used' is told as done, and another outcome only as asked for.
    trailOf([id], { outcome }, before) {
      const used = find(id, before);
      return used && outcome !== 'sign-in' ? { name: nameOf(used), isDone: outcome === 'used' } : undefined;
    },
    done: ({ name, isDone }) =>
      isDone ? `used a saved reset of the account ${name}` : `asked for a saved reset of the account ${name}`,
  }),

  'account-use-saved-resets': actionLine({
    ...accounts,
    tier: 'own-words',
    line: 'Lets a Codex account use the resets that it has saved up by itself, once its allowance is spent, or stops that. Answers "sign-in" where the captain has to sign in to Codex first, in Settings.',
    change: 'amx:accounts:use-saved-resets',
    value: z.strictObject({ account, on: z.boolean() }),
    toRequest: (value, current) => [connected(value.account, current).id, value.on],
    readValue: (current) =>
      current
        .filter(({ providerId }) => takesSavedReset(providerId))
        .map((one) => ({ ...reading(one), on: one.useSavedResets === true })),
    // There is a trail only if the account was known, its setting differs from the one sent and no
    // sign-in stands in the way. An absent setting counts as off here too.
    trailOf([id, on], { outcome }, before) {
      const one = find(id, before);
      const isNew = one && (one.useSavedResets === true) !== on && outcome !== 'sign-in';
      return isNew ? { name: nameOf(one), on, isAsked: outcome === 'ran' } : undefined;
    },
    done: ({ name, on, isAsked }) =>
      isAsked
        ? `asked that the account ${name} use saved resets on its own`
        : `the account ${name} ${on ? 'uses saved resets on its own' : 'no longer uses saved resets on its own'}`,
  }),

  'account-disconnect': actionLine({
    ...accounts,
    tier: 'own-words',
    line: 'Disconnects an account and forgets its sign-in. To use it again, the captain signs in again.',
    change: 'amx:accounts:disconnect',
    value: z.strictObject({ account }),
    toRequest: (value, current) => [connected(value.account, current).id],
    readValue: (current) => current.map(reading),
    // The name is taken from the list as it was before, since the request removes the account. An
    // id that wasn't there leaves no trail.
    trailOf([id], _result, before) {
      const gone = find(id, before);
      return gone && { name: nameOf(gone) };
    },
    done: ({ name }) => `disconnected the account ${name}`,
  }),

  'custom-connection-file': actionLine({
    area: 'accounts',
    tier: 'own-words',
    line: "Chooses the file that connections to the captain's own model servers are read from, by its path. Null reads none.",
    change: 'amx:accounts:custom:file:set',
    current: 'amx:accounts:custom:file',
    value: z.strictObject({ path: z.string().min(1).max(4_096).nullable() }),
    // Null goes through as it is and means that no file is read.
    toRequest: ({ path }) => [path],
    readValue: ({ path }) => ({ path }),
    // The request begins with the path, which would otherwise name the thing changed, so two paths
    // would count as two things. One fixed answer makes them the same setting, and quick choices
    // share an Activity line.
    targetOf: () => '',
    done: ({ path }) => (path === null ? 'no connection file is read' : `connections are read from ${path}`),
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;

/**
 * The parameter hides the module's own `accounts`, which holds the shared fields and not a list.
 */
function find(id: string, accounts: readonly AccountView[]): AccountView | undefined {
  return accounts.find((one) => one.id === id);
}

/**
 * Throws while the request is still being built, so nothing is sent for an unknown id. The
 * sentence reaches the steerwright as it stands and therefore says where to look.
 */
function connected(id: string, accounts: readonly AccountView[]): AccountView {
  const found = find(id, accounts);
  if (found === undefined) throw new Error('No account with that id is connected. Look with app_state.');
  return found;
}

/**
 * `||` and not `??`, so that an empty label gives way as well: with the label '' and an identity
 * labelled "Work", the name is "Work".
 */
function nameOf({ label, identity, providerId }: AccountView): string {
  return label || identity?.label || providerId;
}

/**
 * `account` is the id that the lines take in their values, so what is read here can be handed back
 * in a change.
 */
function reading(one: AccountView) {
  return { account: one.id, provider: one.providerId, name: nameOf(one) };
}
