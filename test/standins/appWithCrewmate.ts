/** An app for tests to kill: the whole core, with one crewmate that is prompted from outside. */
import { join } from 'node:path';
import { startCore } from '../../src/core/index.ts';
import { createModelRuntime } from '../../src/core/pi/modelRuntime.ts';
import { crewmateResumeToken } from '../../src/core/session/contract.ts';
import { linuxHost } from '../../src/main/host/linuxHost.ts';
import { CLAUDE_PROVIDER_ID } from '../../src/shared/providers.ts';
import { PATIENCE_MS } from './patience.ts';

export interface CrewmateApp {
  readonly userDataDir: string;
  readonly cwd: string;
  readonly owner: string;
  readonly backend: 'pi' | 'claude';
  readonly resumeToken?: string | undefined;
}

/** Told once the crewmate is open, and at the end of each prompt: with its closing words, if it has any. */
export interface Told {
  readonly token: string;
  readonly said?: string;
}

const { userDataDir, cwd, owner, backend, resumeToken }: CrewmateApp = JSON.parse(process.argv[2] ?? '');
const host = linuxHost({ version: '1.0.0', packaged: false, userDataDir, flavor: 'dev' });
// Its commands are told as they ended, however busy the computer is.
const core = await startCore({ ...host, commandCapMs: PATIENCE_MS });
const { sessions, jobs } = core.services;
const session = await sessions[backend].open({
  role: 'crewmate',
  owner,
  ...(backend === 'claude'
    ? {
        binding: { backend, accountId: 'claude-1' },
        model: { provider: CLAUDE_PROVIDER_ID, id: 'claude-sonnet-5-5' },
      }
    : {
        binding: {
          backend,
          runtime: await createModelRuntime({
            authPath: join(userDataDir, 'auth.json'),
            modelsPath: join(userDataDir, 'models.json'),
          }),
        },
        model: { provider: 'standin', id: 'm1' },
      }),
  instructions: { base: 'You are crew.' },
  cwd,
  sessionsDir: join(userDataDir, 'sessions'),
  tools: [],
  commands: jobs,
  ...(resumeToken === undefined ? {} : { resumeToken }),
});
let said: string | undefined;
session.subscribe((event) => {
  if (event.type === 'turn_closed') said = event.text;
});

const tell = () => {
  const handle = session.resume();
  const told: Told = { token: handle ? crewmateResumeToken(handle) : '', ...(said && { said }) };
  process.send?.(told);
};

process.on('message', async (prompt) => {
  said = undefined;
  // A prompt that broke off has no words to tell.
  await session.prompt(String(prompt)).catch(() => {});
  tell();
});
process.once('disconnect', async () => {
  session.dispose();
  await core.dispose();
});
tell();
