/** An app for tests to kill: it runs a command for an agent in the data folder named, with a keeper or without. */
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { AgentPrograms } from '../../src/core/processes/agentPrograms.ts';
import { hostEnv } from '../../src/core/processes/hostEnv.ts';
import { linuxHost } from '../../src/main/host/linuxHost.ts';

const [userDataDir = '', owner = '', command = '', kept] = process.argv.slice(2);
const { agentKeeper } = linuxHost({ version: '1.0.0', packaged: false, userDataDir, flavor: 'dev' });
const programs = new AgentPrograms({
  folder: join(userDataDir, 'agent-programs'),
  keeper: kept === 'kept' ? agentKeeper : undefined,
});
const program = await programs.begin(owner);
const child = spawn('sh', ['-c', command], {
  env: { ...hostEnv(), ...program.env },
  cwd: userDataDir,
  detached: true,
  stdio: 'ignore',
});
program.started(child);
