import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { ClaudeRateLimit } from '../../../src/core/claude/events/normaliser.ts';
import { type ClaudeSessionDeps, createClaudeSessionFactory } from '../../../src/core/claude/factory.ts';
import { TICK_PERIOD_MS, Ticker } from '../../../src/core/clock/ticker.ts';
import type {
  CrewmateSpec,
  ModelSession,
  SeatSpec,
  SessionEvent,
  SessionSpec,
} from '../../../src/core/session/contract.ts';
import { CLAUDE_PROVIDER_ID } from '../../../src/shared/providers.ts';
import { STEERWRIGHT_OWNER } from '../../../src/shared/records/event.ts';
import { ModelServer } from '../modelServer.ts';
import { NO_SHELL } from '../noShell.ts';
import type { Orders } from './orders.ts';
import { StandInClaude } from './standIn.ts';

export interface OpenedSession<Session extends ModelSession = ModelSession> {
  readonly session: Session;
  readonly events: readonly SessionEvent[];
  /** The next event of that type, from now on. */
  readonly next: <Type extends SessionEvent['type']>(
    type: Type,
  ) => Promise<Extract<SessionEvent, { type: Type }>>;
}

/** A Claude factory over a stand-in client and a model on loopback, with a clock that the test moves. */
export async function startClaudeWorld(
  t: TestContext,
  orders: Orders = {},
  deps: Partial<ClaudeSessionDeps> = {},
) {
  const server = await ModelServer.start();
  const client = new StandInClaude(server.url, orders);
  const cwd = join(client.folder, 'work');
  const sessionsDir = join(client.folder, 'sessions');
  mkdirSync(cwd);
  // Both the ticker and the test see time only through this variable, and `minutes` alone changes
  // it.
  let now = 1_800_000_000_000;
  const ticker = new Ticker({ now: () => now });
  const rateLimits: (readonly [string, ClaudeRateLimit])[] = [];
  const log: string[] = [];
  // `deps` is spread last, so a test can replace any of these. One that passes its own `log` or
  // `onRateLimit` no longer fills the arrays above.
  const factory = createClaudeSessionFactory({
    configDir: client.configDir,
    env: () => client.env,
    clock: ticker,
    checkClient: async () => ({ state: 'ready', executable: client.executable }),
    resolveWorkSettings: async () => ({}),
    onRateLimit: (...reading) => rateLimits.push(reading),
    log: (line) => log.push(line),
    ...deps,
  });
  const opened: ModelSession[] = [];
  // The order matters: sessions are told to stop first, then the server closes, and the client's
  // folder goes only once each session reports that it has closed, since its processes may still
  // write there.
  t.after(async () => {
    for (const session of opened) session.dispose();
    await server.close();
    await Promise.all(opened.map((session) => session.closed()));
    client.remove();
  });
  const open = async (spec: SessionSpec): Promise<OpenedSession> => {
    const session = await factory.open(spec);
    // Kept for the clean-up only after the opening has succeeded, so a failed one leaves nothing
    // to dispose.
    opened.push(session);
    return hear(session);
  };
  const common = {
    binding: { backend: 'claude', accountId: 'claude-1' },
    model: { provider: CLAUDE_PROVIDER_ID, id: 'claude-sonnet-5-5' },
    cwd,
    sessionsDir,
    tools: [],
  } as const;
  return {
    server,
    client,
    factory,
    cwd,
    sessionsDir,
    rateLimits,
    log,
    // Role and owner come after `spec` here, so a test can't change them. For the other two roles
    // `spec` comes last and its owner wins.
    question: (spec: Partial<SessionSpec> = {}) =>
      open({ ...common, instructions: { base: 'Answer.' }, ...spec, role: 'question', owner: 'classifier' }),
    crewmate: (spec: Partial<CrewmateSpec> = {}) =>
      open({
        ...common,
        role: 'crewmate',
        owner: 'task-1',
        instructions: { base: 'You are crew.' },
        commands: NO_SHELL,
        ...spec,
      }),
    seat: (spec: Partial<SeatSpec> = {}) =>
      open({
        ...common,
        role: 'seat',
        owner: STEERWRIGHT_OWNER,
        instructions: { base: 'You steer.' },
        ...spec,
      }),
    /** Lets that many minutes pass, with a tick at each. */
    minutes: async (count: number) => {
      for (let minute = 0; minute < count; minute += 1) {
        // Time moves before the tick, so the tick sees the new minute. A count of 3 gives three
        // ticks, each one period later and each awaited before the next; 0 gives none.
        now += TICK_PERIOD_MS;
        await ticker.tick();
      }
    },
  };
}

function hear(session: ModelSession): OpenedSession {
  const events: SessionEvent[] = [];
  // Subscribed before the caller gets the session, so the array holds events that a test would be
  // too late to hear itself.
  session.subscribe((event) => events.push(event));
  const next = <Type extends SessionEvent['type']>(type: Type) =>
    new Promise<Extract<SessionEvent, { type: Type }>>((resolve) => {
      // Events already in the array don't count, so ask for the next one before doing what causes
      // it. The listener removes itself at the first match.
      const stop = session.subscribe((event) => {
        if (!isOfType(event, type)) return;
        stop();
        resolve(event);
      });
    });
  return { session, events, next };
}

function isOfType<Type extends SessionEvent['type']>(
  event: SessionEvent,
  type: Type,
): event is Extract<SessionEvent, { type: Type }> {
  return event.type === type;
}
