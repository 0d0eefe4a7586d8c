import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { settled, until } from '../../../../test/standins/seatSession.ts';
import { TestSteerwright } from '../../../../test/standins/testSteerwright.ts';
import { STEERWRIGHT_PICTURES_CARD_ID } from '../../cards/hostCards.ts';

const PICTURE = {
  name: 'this.png',
  mimeType: 'image/png',
  data: Buffer.from(
    '89504e470d0a1a0a0000000d4948445200000001000000010806000000' + '1f15c4890000000049454e44ae426082',
    'hex',
  ).toString('base64'),
};
const model = (id: string, readsPictures: boolean) => ({
  provider: 'xai',
  id,
  name: `${id}!`,
  readsPictures,
});
const WORDS_ONLY = [model('words', false), model('verse', false)];

/** The steerwright on a model that reads words only. */
function steerwright(t: TestContext, ...others: readonly ReturnType<typeof model>[]) {
  const models = [...WORDS_ONLY, ...others];
  const home = new TestSteerwright(t, {
    models: () => ({ models, levelsOf: () => ['high'], percentRemaining: () => undefined }),
  });
  home.settings.setSteerwrightModel({ provider: 'xai', id: 'words' });
  const pick = async (id: string) => {
    await home.agent.applyModelSetting({ provider: 'xai', id });
    await settled();
  };
  return {
    home,
    pick,
    say: async (text: string, ...images: readonly (typeof PICTURE)[]) => {
      await home.agent.converse({ text, images });
      await settled();
    },
    card: () => home.stack.cards.shown(STEERWRIGHT_PICTURES_CARD_ID),
    /** Each prompt with how many pictures it had, by the model that it went to. */
    prompts: () =>
      home.sessions.opened.flatMap(({ spec, prompts }) =>
        prompts.map(({ text, pictures }) => [spec.model?.id, text.split('\n').at(-1), pictures]),
      ),
  };
}

test('a message with a picture waits for a model that reads it, while all others are answered', async (t) => {
  const { home, say, card, prompts, pick } = steerwright(t, model('eyes', true));
  await say('hello');
  await say('what is this?', PICTURE);
  assert.equal(home.sessions.newest.steers.length, 0, 'no turn is handed a picture that it can not read');
  await home.sessions.newest.answer('Hello.');
  await say('and two and two?');
  await home.sessions.newest.answer('Four.');
  assert.deepEqual(prompts(), [
    ['words', 'hello', 0],
    ['words', 'and two and two?', 0],
  ]);
  assert.match(card()?.body ?? '', /your steerwright answers on words!, which reads words only/);
  assert.deepEqual(
    [home.lane().length, Object.keys(home.cards), card()?.actions.map(({ label }) => label)],
    [1, [STEERWRIGHT_PICTURES_CARD_ID], ['Move to eyes!']],
  );
  await pick('verse');
  assert.match(card()?.body ?? '', /answers on verse!/);
  assert.equal(prompts().length, 2);
  await home.press(STEERWRIGHT_PICTURES_CARD_ID, 'move-flagship');
  await until(() => prompts().length === 3);
  assert.deepEqual(prompts().slice(2), [['eyes', 'what is this?', 1]]);
  assert.deepEqual(
    [home.lane().length, card(), home.settings.getSteerwrightModel()?.id],
    [0, undefined, 'eyes'],
  );
  await home.sessions.newest.answer('A picture.');
  await pick('words');
  await say('and this?', PICTURE);
  await home.agent.dispose();
  home.start();
  assert.ok(card());
  await pick('eyes');
  await until(() => prompts().length === 4);
  assert.deepEqual([prompts().at(-1), card()], [['eyes', 'and this?', 1], undefined]);
});

test('where no model reads pictures, the card leads to Settings, and goes with the message', async (t) => {
  const { home, say, card, prompts } = steerwright(t);
  await say('what is this?', PICTURE);
  assert.match(card()?.body ?? '', /None of your models that can answer your steerwright reads pictures\./);
  assert.deepEqual(
    card()?.actions.map(({ id, default: isDefault }) => [id, isDefault]),
    [['open-settings', true]],
  );
  assert.deepEqual([prompts(), home.lane().length], [[], 1]);
  const [ask = assert.fail()] = home.tasks.service.capture.listAsks();
  home.agent.takeBack(ask.id);
  assert.deepEqual([card(), home.lane()], [undefined, []]);
});
