import { startPiWorld } from '../../../test/standins/piWorld.ts';
import { testSessionContract } from '../../../test/suites/sessionContract.ts';

for (const dialect of ['completions', 'responses', 'messages', 'ollama'] as const) {
  // For ollama alone, `chooseLevel` is false; the other three dialects declare it true.
  testSessionContract({
    name: `the in-process runtime, ${dialect}`,
    can: { holdHere: true, detach: false, chooseLevel: dialect !== 'ollama' },
    start: (t, folder) => startPiWorld(t, folder, { dialect }),
  });
}
