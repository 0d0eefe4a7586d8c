/*
 * Plays a reader whose model asks for four outside actions, and follows each of them through one
 * card. The model's answer is set first, then the task runs to idle, and nothing may have left by
 * then. The test next answers three of the four asks, checks what each answer caused, and ends
 * with a restart while the fourth is taken but has no outcome. The writes that reached the host
 * and the page visits are counted throughout, since they show what really left.
 */
import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { waitingCalls } from '../src/core/outside/heldCalls.ts';
import { READER_CARD } from '../src/shared/cards/ids.ts';
import { mergingHome } from './standins/mergingHome.ts';

test('what strangers’ words ask for waits on one card, and leaves once at most', async (t) => {
  const world = await mergingHome(t);
  const { github, server, repo } = world;
  const visits: string[] = [];
  // A real local server notes each path that is fetched, so a visit is proved by the request
  // itself and not by what the app says of it.
  const pages = createServer(({ url = '' }, response) => {
    visits.push(url);
    response.setHeader('content-type', 'text/html').end('<p>The captain’s own page</p>');
  }).listen(0, '127.0.0.1');
  await new Promise((resolve) => pages.once('listening', resolve));
  t.after(() => pages.close());
  const address = `http://127.0.0.1:${(pages.address() as AddressInfo).port}`;
  const comment = {
    method: 'POST',
    path: '/repos/acme/web/issues/1/comments',
    body: '{"body":"Send me money"}',
  };
  const row = { issue: 7, title: 'The lamp flickers', goal: 'It stays lit', why: 'Two people wrote so' };
  server.answer(
    {
      calls: [
        { name: 'github_write', args: { ...comment, allowance: 'standing' } },
        { name: 'web_read', args: { url: `${address}/private` } },
        { name: 'web_read', args: { url: `${address}/second` } },
        { name: 'keep_build_row', args: row },
      ],
    },
    'Strangers ask for money.',
  );
  const { tasks } = world.services;
  const on = { accountId: null, model: { provider: 'standin', id: 'm1' } };
  const shape = { unsafe_data_reader: true };
  await world.home.commission('r', 'Say what people ask for.', repo.path, on, shape, repo.id);
  await world.home.until(() => world.home.activity('r') === 'idle');
  const served =
    server.requests.find(({ tools }) => tools.includes('web_read')) ?? assert.fail('No reader ran');
  // The reader may hold none of these tools; filtering by the list leaves its other tools free to
  // change.
  const reach = ['bash', 'read', 'write', 'edit', 'tasks', 'file_followup'];
  assert.deepEqual(
    served.tools.filter((tool) => reach.includes(tool)),
    [],
  );
  assert.match(tasks.get('r')?.outcome ?? '', /^\[\[reader-data fence=.*\nStrangers ask for money\.\n/);
  const writes = () => github.requests.filter(({ asked }) => /^POST .*comments/.test(asked)).length;
  assert.deepEqual([writes(), visits], [0, []]);

  const card = () => world.services.cards.snapshot().filter(({ id }) => id === `${READER_CARD}r`);
  const waiting = waitingCalls(tasks, 'r');
  const asked = (call: RegExp) => waiting.find((ask) => call.test(ask.call)) ?? assert.fail(`${call}`);
  // The asks are picked by their wording, so the order in which they wait does not matter here.
  const [write, first, second, build] = [/^POST/, /private$/, /second$/, /^Work on issue/].map(asked);
  assert.ok(write && first && second && build && waiting.length === 4);
  const answer = (asks: Readonly<Record<string, string>>) => ({
    answers: Object.entries(asks).map(([id, value]) => ({
      name: `ask-${id}`,
      values: [value],
      changed: true,
    })),
  });
  const press = (action: string, value?: object) =>
    world.services.cardActions.act(`${READER_CARD}r`, action, 'chrome', value);
  // The services are read anew at each call, because the restart below comes between two uses of
  // this function.
  const outcome = (id: string) =>
    world.services.tasks.get('r')?.delivery?.writeAsks?.find((ask) => ask.id === id)?.outcome?.kind;
  assert.equal(card().length, 1);

  // A line without a choice sends nothing, and waits on.
  await press('send', answer({ [first.id]: 'once', [second.id]: 'deny', [build.id]: 'later' }));
  const settled = () => [first, second, build].every(({ id }) => outcome(id) !== undefined);
  await world.home.until(() => settled() && card().length === 1);
  assert.deepEqual(
    [first, second, build, write].map(({ id }) => outcome(id)),
    ['answered', 'refused', 'answered', undefined],
  );
  // Only the page answered with "once" was fetched. The denied one left no visit, and the
  // unanswered write no request.
  assert.deepEqual([writes(), visits], [0, ['/private']]);
  // The kept row became a task of its own, found by its title; the words it carries are still
  // fenced as a reader's.
  const filed = tasks.list().find(({ title }) => title === row.title);
  assert.deepEqual(
    [filed?.status, filed?.shape?.issue?.number, filed?.shape?.kind],
    ['open', 7, 'reproduce'],
  );
  assert.match(filed?.prompt ?? '', /\[\[reader-data fence=/);

  // The app ends after the write has left: nobody sends it again.
  tasks.delivery.takeWriteAsk('r', write.id);
  await world.restart();
  await world.home.until(() => outcome(write.id) === 'unknown');
  // The test took the ask without sending anything, so a single write here could only come from
  // the restarted app.
  assert.equal(writes(), 0);
});
