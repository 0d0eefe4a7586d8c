/**
 * The process of one panel's server module. It imports nothing of the app but what lies beside it: somebody else's module
 * runs in a process that can read no other file of the app.
 */
import { registerHooks } from 'node:module';
import type { PanelJob, PanelServerContext, ServerModule } from '../../../../shared/panels/contract.ts';
import type { StoreValue } from '../../../../shared/panels/panelStore.ts';
import type { PanelChildMessage, PanelParentMessage, PanelStartMessage } from '../messages.ts';
import { giveUpSignals } from './giveUpSignals.ts';
import { sayToApp } from './messageLimit.ts';

type Invocation = Extract<PanelParentMessage, { readonly type: 'invoke' }>;

/** The longest period that a timer keeps. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

const asks = new Map<number, PromiseWithResolvers<StoreValue>>();
let asked = 0;
let module: ServerModule = {};

const context: PanelServerContext = {
  db: {
    get: async (key) => (await ask('store.get', key)) ?? undefined,
    set: async (key, value) => void (await ask('store.set', key, value)),
    delete: async (key) => void (await ask('store.delete', key)),
  },
  log: (line) => void ask('log', String(line)).catch(() => {}),
};

process.on('message', (message: PanelParentMessage) => {
  if (message.type === 'start') void start(message);
  else if (message.type === 'invoke') void invoke(message);
  else answered(message);
});
process.on('disconnect', () => process.exit());
// In a terminal these reach every process of the app. It ends this one itself, and would take its own end for a fault.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => {});

async function start({ entry, beatMs, minIntervalMs, modules, confined }: PanelStartMessage): Promise<void> {
  // Sent before the module can hold the loop.
  await new Promise((sent) => process.send?.({ type: 'beat' } satisfies PanelChildMessage, sent));
  setInterval(() => say({ type: 'beat' }), beatMs);
  if (confined) giveUpSignals();
  registerHooks({ resolve: (name, around, next) => next(modules[name] ?? name, around) });
  try {
    const loaded: unknown = (await import(entry)).default;
    if (typeof loaded !== 'object' || loaded === null) {
      throw new Error('server.ts has no default export with "actions" or "background"');
    }
    module = loaded;
    const jobs = Object.entries(module.background ?? {}).map(([id, job]) => {
      if (!(job.everyMs > 0)) throw new Error(`the job "${id}" doesn't say in "everyMs" how often it runs`);
      return { id, job, everyMs: Math.max(job.everyMs, minIntervalMs) };
    });
    const background = jobs.map(({ id, job, everyMs }) => ({ id, everyMs, declaredMs: job.everyMs }));
    say({ type: 'loaded', actions: Object.keys(module.actions ?? {}), background });
    for (const { id, job, everyMs } of jobs) repeat(id, job, everyMs);
  } catch (error) {
    say({ type: 'failed', message: wordsOf(error) });
  }
}

async function invoke({ call, action, input }: Invocation): Promise<void> {
  try {
    const { actions = {} } = module;
    if (!Object.hasOwn(actions, action)) throw new Error(`server.ts has no action "${action}"`);
    say({ type: 'result', call, ok: true, value: (await actions[action]?.(input, context)) ?? null });
  } catch (error) {
    say({ type: 'result', call, ok: false, message: wordsOf(error) });
  }
}

/** Runs a job now and then again and again, but never twice at once. */
function repeat(task: string, job: PanelJob, everyMs: number): void {
  let isRunning = false;
  const run = async () => {
    if (isRunning) return;
    isRunning = true;
    try {
      await job.run(context);
      say({ type: 'ran', task, ok: true });
    } catch (error) {
      say({ type: 'ran', task, ok: false, message: String(error) });
    }
    isRunning = false;
  };
  void run();
  setInterval(run, Math.min(everyMs, LONGEST_TIMER_MS));
}

function ask(op: string, ...input: readonly StoreValue[]): Promise<StoreValue> {
  asked += 1;
  const answer = Promise.withResolvers<StoreValue>();
  say({ type: 'ask', ask: asked, op, input: [...input] });
  asks.set(asked, answer);
  return answer.promise;
}

function answered(message: Extract<PanelParentMessage, { readonly type: 'answer' }>): void {
  const waiting = asks.get(message.ask);
  asks.delete(message.ask);
  if (message.ok) waiting?.resolve(message.value);
  else waiting?.reject(new Error(message.message));
}

function say(message: PanelChildMessage): void {
  sayToApp(message);
}

function wordsOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
