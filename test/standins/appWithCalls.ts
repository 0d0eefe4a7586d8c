import { z } from 'zod';
import { type Core, startCore } from '../../src/core/index.ts';
import type { Setting } from '../../src/core/storage/settings/setting.ts';
import type { CrewCall } from '../../src/core/tools/crewCall.ts';
import { testHost } from './testCore.ts';

/** What the app answered, by the ids of the calls, as whoever asks for another computer keeps it. */
export const ANSWERS: Setting<Record<string, string>> = {
  key: 'test.answers',
  schema: z.record(z.string(), z.string()),
  fallback: {},
};

/** A crewmate's report, card and follow-up, each under the same id however often it is asked. */
export async function askAll(
  { tasks, crewCallbacks }: Core['services'],
  callOf: (id: string) => CrewCall | undefined,
): Promise<void> {
  const task = tasks.get('t1');
  const { onReport, onCard, onFollowup } = task ? crewCallbacks(task) : {};
  const found = { title: 'Oil it', goal: 'No squeak', why: 'It squeaks', blocksMe: false };
  const asks = {
    report: (call: CrewCall) => onReport?.({ text: 'It rings.' }, call),
    card: (call: CrewCall) => onCard?.({ title: 'Which tone?', body: '<p>Low.</p>', actions: [] }, call),
    followup: (call: CrewCall) => onFollowup?.(found, call),
  };
  for (const [id, ask] of Object.entries(asks)) {
    const call = callOf(id);
    if (call) await ask(call);
  }
}

/** The app as a program of its own, killed right behind the write of the first call that had no answer yet. */
if (import.meta.main) {
  const { services } = await startCore(testHost(process.argv[2] ?? ''));
  const { tasks, settings } = services;
  if (tasks.get('t1') === undefined) {
    tasks.create({ id: 't1', title: 'Mend the bell', prompt: '', repoId: null });
    tasks.starts.claimForDispatch('t1');
  }
  const { signal } = new AbortController();
  await askAll(services, (id) => {
    const answers = settings.get(ANSWERS);
    if (id in answers) return undefined;
    const alongside = (answer: string) =>
      tasks.atomic(
        () => settings.set(ANSWERS, { ...answers, [id]: answer }),
        () => process.kill(process.pid, 'SIGKILL'),
      );
    return { id, signal, alongside };
  });
}
