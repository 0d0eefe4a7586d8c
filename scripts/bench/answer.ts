import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ModelServer } from '../../test/standins/modelServer.ts';
import { TalkingHome } from '../../test/standins/talkingHome.ts';
import { atMost, type Figure, median } from '../figures.ts';
import { promptFigure } from './crew/promptFigure.ts';

const STARTS = 10;
const MESSAGES = 30;

/** How long the app itself takes between the captain's words and the answer, beside its model. */
export default async function* (): AsyncGenerator<Figure> {
  const root = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  const server = await ModelServer.start();
  let askedAt = 0;
  server.isOllama = false;
  server.otherwise = () => {
    askedAt = performance.now();
    return 'Aye.';
  };
  /** From the words to the model's request, and from its answer to the push that the turn has ended. */
  const exchange = async (home: TalkingHome, turn: number) => {
    const saidAt = performance.now();
    await home.say('How do the tides run?');
    await home.turnsEnded(turn);
    return { toModel: askedAt - saidAt, toPerson: performance.now() - askedAt };
  };
  try {
    const firsts: number[] = [];
    for (let start = 0; start <= STARTS; start += 1) {
      const home = await TalkingHome.start(join(root, 'home'), `${server.url}/v1`);
      firsts.push((await exchange(home, 1)).toModel);
      await home.core.dispose();
    }
    // The first start of all also loads the runtime, which a window does while it is idle.
    yield atMost('answer: first message of a start to the model', median(firsts.slice(1)), 'ms', 50);

    const home = await TalkingHome.start(join(root, 'home'), `${server.url}/v1`);
    const exchanges = [];
    for (let turn = 1; turn <= MESSAGES; turn += 1) exchanges.push(await exchange(home, turn));
    await home.core.dispose();
    yield promptFigure('answer: what the steerwright is told', server.requests.at(-1), 55_000);
    yield atMost('answer: message to the model', median(exchanges.map(({ toModel }) => toModel)), 'ms', 50);
    yield atMost(
      "answer: model's answer to the window",
      median(exchanges.map(({ toPerson }) => toPerson)),
      'ms',
      50,
    );
  } finally {
    await server.close();
    rmSync(root, { recursive: true, force: true });
  }
}
