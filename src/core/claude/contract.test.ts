import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { REAL_CLIENTS, RealClaude } from '../../../test/standins/claude/realClaude.ts';
import { StandInClaude } from '../../../test/standins/claude/standIn.ts';
import { ModelServer } from '../../../test/standins/modelServer.ts';
import { testSessionContract } from '../../../test/suites/sessionContract.ts';
import { CLAUDE_PROVIDER_ID } from '../../shared/providers.ts';
import { createClaudeSessionFactory } from './factory.ts';
import { ClaudeTranscriptLookup } from './record/transcripts.ts';

const clients = [
  {
    name: "the person's Claude Code client",
    start: (modelUrl: string) => new StandInClaude(modelUrl),
  },
  ...REAL_CLIENTS.map((executable) => ({
    name: `the real client ${executable}`,
    start: (modelUrl: string) => new RealClaude(executable, modelUrl),
  })),
];

for (const { name, start } of clients) {
  testSessionContract({
    name,
    can: { holdHere: true, detach: true, chooseLevel: true },
    start: async (t, folder) => {
      const server = await ModelServer.start();
      const client = start(server.url);
      // Registered as soon as both exist, so a failure later in the test still closes the server
      // and removes the client.
      t.after(async () => {
        await server.close();
        client.remove();
      });
      return {
        factory: createClaudeSessionFactory({
          configDir: client.configDir,
          env: () => client.env,
          clock: { now: Date.now, register: () => () => {} },
          // Answers ready at once, so the sessions run exactly the executable under test without
          // looking for an installed one.
          checkClient: async () => ({ state: 'ready', executable: client.executable }),
          resolveWorkSettings: async () => ({}),
        }),
        binding: { backend: 'claude', accountId: randomUUID() },
        model: { provider: CLAUDE_PROVIDER_ID, id: 'claude-sonnet-5-5' },
        server,
        keptBy: { client: new ClaudeTranscriptLookup(client.configDir), folder: client.folder },
        foreignToken: join(folder, 'sessions', '2030-01-01_heron.jsonl'),
      };
    },
  });
}
