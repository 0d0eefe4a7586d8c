import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { ModelServer } from './standins/modelServer.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { testFolder } from './standins/testCore.ts';

async function modelServer(t: TestContext): Promise<ModelServer> {
  const server = await ModelServer.start();
  t.after(() => server.close());
  return server;
}

test('what is said to a local server goes nowhere else, and the captain hears of a redirect', async (t) => {
  const elsewhere = await modelServer(t);
  const cases: Readonly<Record<string, (server: ModelServer) => void>> = {
    'its answers': (server) => {
      server.isOllama = false;
      const location = `${elsewhere.url}/v1/chat/completions`;
      server.otherwise = () => ({ status: 307, headers: { location }, body: '' });
    },
    "Ollama's answers": (server) => {
      server.otherwise = () => ({
        status: 308,
        headers: { location: `${elsewhere.url}/api/chat` },
        body: '',
      });
    },
    'what tells Ollama': (server) => {
      server.movedTo = elsewhere.url;
    },
  };
  for (const [moved, move] of Object.entries(cases)) {
    const server = await modelServer(t);
    const home = await TalkingHome.start(testFolder(t), `${server.url}/v1`);
    t.after(() => home.core.dispose());
    // The redirect is set only once the home has started, so start-up gets ordinary answers and
    // the talk below is what meets it.
    move(server);
    await home.say('Nobody else may read this.');
    await home.until(() => home.cards.length > 0);
    assert.match(home.cards[0]?.body ?? '', /sends its requests on to another address/, moved);
    assert.deepEqual(elsewhere.requests, [], moved);
  }
});

test('an answer that has no end is stopped, however it arrives', async (t) => {
  const piece = 'and so on '.repeat(20_000);
  const long = Array.from({ length: 15 }, () => piece);
  for (const isOllama of [false, true]) {
    // The same 3,000,000 characters come once as fifteen pieces of 200,000 and once as a single
    // piece, so a limit that only counted pieces would fail here.
    for (const text of [long, [long.join('')]]) {
      const server = await modelServer(t);
      server.isOllama = isOllama;
      server.answer({ text });
      const home = await TalkingHome.start(testFolder(t), `${server.url}/v1`);
      t.after(() => home.core.dispose());
      await home.say('hello');
      await home.turnsEnded(1);
      const [round] = await home.rounds();
      assert.match(JSON.stringify(round), /The model's answer had no end/);
      // A second turn shows that the stopped answer leaves the conversation usable.
      await home.say('Go on.');
      await home.turnsEnded(2);
      assert.match(JSON.stringify((await home.rounds()).at(-1)), /"text":"Aye\."/);
    }
  }
});
