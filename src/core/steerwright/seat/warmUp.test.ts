import assert from 'node:assert/strict';
import { registerHooks } from 'node:module';
import { test } from 'node:test';
import { ModelServer } from '../../../../test/standins/modelServer.ts';
import { TalkingHome } from '../../../../test/standins/talkingHome.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';

test('a home without a window loads the runtime of its seat after the start, before anybody writes', async (t) => {
  const library = Promise.withResolvers<void>();
  const hooks = registerHooks({
    load(url, context, next) {
      if (url.includes('/@earendil-works/')) library.resolve();
      return next(url, context);
    },
  });
  t.after(() => hooks.deregister());
  const folder = testFolder(t);
  const server = await ModelServer.start();
  const first = await TalkingHome.start(folder, `${server.url}/v1`);
  await Promise.all([first.core.dispose(), server.close()]);
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const home = await TalkingHome.start(folder);
  t.after(() => home.core.dispose());
  for (let passes = 0; passes < 20; passes += 1) {
    await new Promise(setImmediate);
    t.mock.timers.tick(1_000);
  }
  t.mock.timers.reset();
  const never = new Promise((resolve) => setTimeout(resolve, 10_000, false));
  assert.notEqual(await Promise.race([library.promise, never]), false);
});
