/*
 * Builds and words the wakes about a provider that stops answering: one crewmate whose tries keep
 * failing, an account that is cut off, and that account serving again. Each builder reduces its
 * tasks to id and title, stores them in the facts with the kind, and adds a once key made from the
 * since of the outage. The words are made from the facts alone, so whatever a sentence needs has
 * to be stored there.
 */
import { z } from 'zod';
import type { HeldCutOff } from '../../shared/records/account.ts';
import { CUT_OFF_CLASSES, type CutOffClass } from '../../shared/records/event.ts';
import { kindWords, OPERATIONAL } from './kindWords.ts';
import { aboutCrewmate, type WakeKeyedTask, type WakeTask, wakeTask } from './tasks.ts';
import type { OnceWake } from './wake.ts';

const MINUTE_MS = 60_000;

const account = z.object({ id: z.string(), provider: z.string() });
type WakeAccount = z.infer<typeof account>;

/** What keeps providers from answering crewmates, beyond a single turn. */
export const OUTAGE_WORDS = {
  'still-down': kindWords(
    { task: wakeTask, crewmate: z.string(), minutes: z.number(), failures: z.number() },
    ({ task, crewmate, minutes, failures }) =>
      `${aboutCrewmate(crewmate, task)} is still failing at the provider after ${minutes} minutes and ${failures} tries. ` +
      'Its guidance is kept and retried every 15 minutes until the provider answers; nothing is lost. You can steer or interrupt it, or wait.',
  ),
  'provider-cut-off': kindWords(
    {
      account,
      class: z.enum(CUT_OFF_CLASSES),
      /** When it serves again, where that is known. */
      resetsAt: z.number().optional(),
      tasks: z.array(wakeTask).readonly(),
    },
    ({ account: { id, provider }, class: why, resetsAt, tasks }) =>
      `${OPERATIONAL} ${provider} no longer serves account ${id}: ${CUT_OFF_REASONS[why]}. ` +
      (resetsAt === undefined ? '' : `It comes back at ${new Date(resetsAt).toISOString()}. `) +
      `Paused until it serves again: ${listed(tasks)}. Their guidance is kept, and they go on by themselves.`,
  ),
  'provider-back': kindWords(
    { account, tasks: z.array(wakeTask).readonly() },
    ({ account: { id, provider }, tasks }) =>
      `${OPERATIONAL} ${provider} serves account ${id} again, ` +
      (tasks.length === 0
        ? 'and no crewmate is left waiting on it.'
        : `so the crewmates paused on it go on: ${listed(tasks)}.`),
  ),
};

/**
 * Typed as a full record, so a class added to CutOffClass fails to compile until it has a reason
 * here. It is read only when a wake is worded, which lets it stand below OUTAGE_WORDS.
 */
const CUT_OFF_REASONS: Readonly<Record<CutOffClass, string>> = {
  signed_out: 'its sign-in has ended',
  no_headroom: 'its allowance is used up',
  refused: 'the provider refuses it',
};

/** Told once for each outage, however often the provider fails in it. */
export function stillDownWake(
  { id, title, crewmate }: WakeTask & { readonly crewmate: string },
  { since, failures }: { readonly since: number; readonly failures: number },
  now: number,
): OnceWake {
  // Rounded to whole minutes: 90 seconds gives 2, and less than 30 seconds gives 0.
  const minutes = Math.round((now - since) / MINUTE_MS);
  return {
    facts: { kind: 'still-down', task: { id, title }, crewmate, minutes, failures },
    once: stillDownOnce(since),
  };
}

/**
 * Neither the minutes nor the failures are in the key, so later tries in the same outage yield the
 * same one.
 */
export const stillDownOnce = (since: number) => `still-down:${since}`;

/**
 * The class is part of the key: an account that goes from no_headroom to signed_out gets a new key
 * even if since stays the same. A changed resetsAt gives no new key.
 */
export const cutOffOnce = (accountId: string, { class: why, since }: Pick<HeldCutOff, 'class' | 'since'>) =>
  `provider-cut-off:${accountId}:${why}:${since}`;

/**
 * Takes the since of the cut-off that ended, not the time of the return, so the key belongs to
 * that one cut-off.
 */
export const providerBackOnce = (accountId: string, since: number) => `provider-back:${accountId}:${since}`;

/** Told once for each cut-off, whichever tasks it holds. */
export function providerCutOffWake(
  account: WakeAccount,
  { class: why, since, resetsAt }: Pick<HeldCutOff, 'class' | 'since' | 'resetsAt'>,
  tasks: readonly WakeTask[],
): OnceWake {
  return {
    facts: { kind: 'provider-cut-off', account, class: why, resetsAt, tasks: tasks.map(named) },
    once: cutOffOnce(account.id, { class: why, since }),
  };
}

export function providerBackWake(
  account: WakeAccount,
  { since }: Pick<HeldCutOff, 'since'>,
  tasks: readonly WakeTask[],
): OnceWake {
  return {
    facts: { kind: 'provider-back', account, tasks: tasks.map(named) },
    once: providerBackOnce(account.id, since),
  };
}

/**
 * Drops whatever else a caller's task carries, such as its key, so that the saved facts hold the
 * id and title alone.
 */
function named({ id, title }: WakeTask | WakeKeyedTask): WakeTask {
  return { id, title };
}

/**
 * An empty list gives an empty string, so provider-back words that case by itself.
 */
function listed(tasks: readonly WakeTask[]): string {
  return tasks.map(({ id, title }) => `task ${id} "${title}"`).join(', ');
}
