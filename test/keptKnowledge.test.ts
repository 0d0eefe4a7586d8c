/*
 * Follows two kinds of knowledge from one task to the next: a rule the captain states, and a
 * concept a crewmate records with a line of a file as its source. One scripted server plays both
 * the model the captain talks to and the crewmate's, and tells them apart by the tools in the
 * request. The app is closed and started again on the same folder between the two tasks, so the
 * second can only know what was stored.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { repositoriesFolder, repository } from './standins/gitRepos.ts';
import { harbourHome } from './standins/harbourHome.ts';
import type { ModelRequest } from './standins/modelServer.ts';
import { TalkingHome } from './standins/talkingHome.ts';

const RULE = 'Name the unit in every comment.';
const isCrew = ({ tools }: ModelRequest) => !tools.includes('spawn_crewmate');

test('how the captain wants work done and what a crewmate found out reach later tasks, over a restart', async (t) => {
  const projects = repositoriesFolder();
  const { home, server, folder } = await harbourHome(t);
  const path = repository(join(projects, 'boats'), { 'boats.txt': 'one\nspeed = 12\n' });
  const { repo } = await home.core.services.repoRegistry.setup({ kind: 'adopt', path });
  const spawn = (title: string) => ({
    calls: [{ name: 'spawn_crewmate', args: { title, goal: title, user_words: title, repo_id: repo.id } }],
  });

  server.otherwise = ({ turns }) => {
    // The first request gets the tool call, and the one that carries its result gets plain words,
    // which end the turn.
    if (turns.at(-1)?.role === 'tool') return 'Kept.';
    const value = { text: RULE, scope: repo.id };
    return { calls: [{ name: 'app_change', args: { action: 'direction', value, evidence: RULE } }] };
  };
  await home.say(`${RULE} Keep that for the boats.`);
  await home.turnsEnded(1);
  // The default throws when the list is empty, so a rule that was not kept fails here and not in a
  // later comparison.
  const [direction = assert.fail()] = home.core.services.knowledge.directions.standing();
  assert.deepEqual([direction.text, direction.scope, direction.heard], [RULE, repo.id, 'turn']);

  const seen: string[] = [];
  const context: string[] = [];
  server.otherwise = (request) => {
    const last = request.turns.at(-1);
    if (!isCrew(request)) {
      context.push(...request.turns.map(({ text }) => text));
      return last?.role === 'tool' ? 'It is being looked at.' : spawn('Time the boats');
    }
    // Each crew request adds its last turn: first the brief, then the result of the tool call.
    seen.push(last?.text ?? '');
    if (last?.role === 'tool') return 'Timed.';
    const source = { kind: 'file', path: 'boats.txt', from: 2 };
    const concept = { kind: 'concept', title: 'Velocity', aliases: ['pace'], text: 'Knots, not km/h.' };
    const args = { action: 'publish', request_id: '1', ...concept, sources: [source] };
    return { calls: [{ name: 'record_knowledge', args }] };
  };
  await home.say('Time the boats.');
  await home.until(() => home.core.services.tasks.list().some(({ outcome }) => outcome === 'Timed.'));
  assert(context.some((text) => /standing_directions/.test(text) && text.includes(`d:${direction.id}`)));
  // Taking the items out also empties the array, so after the restart it collects only what the
  // second crewmate sees.
  const [brief = '', recorded = ''] = seen.splice(0);
  assert.match(brief, new RegExp(`\\n- d:${direction.id} \\(heard\\): ${RULE}`));
  // Nothing had been recorded when the first crewmate was briefed, so its brief must not speak of
  // saved knowledge.
  assert.doesNotMatch(brief, /Saved knowledge/);
  assert.match(
    recorded,
    /^Recorded concept c-\w{6} "Velocity" \(revision 1\) in private\. 1 piece of evidence/,
  );
  const id = /c-\w{6}/.exec(recorded)?.[0];

  await home.core.dispose();
  const next = await TalkingHome.start(folder);
  t.after(() => next.core.dispose());
  // One call is made per request, in this order: find the entry by its alias "pace", which is not
  // in its title, read it by id, then say that revision 1 was used. The request id "1" served the
  // first task too, and must still count as new here.
  const calls = [
    { name: 'read_knowledge', args: { action: 'search', query: 'pace' } },
    { name: 'read_knowledge', args: { action: 'get', id } },
    { name: 'record_knowledge', args: { action: 'use', request_id: '1', ids: [`${id}@1`] } },
  ];
  server.otherwise = (request) => {
    const last = request.turns.at(-1);
    if (!isCrew(request)) return last?.role === 'tool' ? 'They race.' : spawn('Race at full velocity');
    seen.push(last?.text ?? '');
    const call = calls.shift();
    return call ? { calls: [call] } : 'Raced.';
  };
  await next.say('Race the boats.');
  const { tasks } = next.core.services;
  await next.until(() => tasks.list().some(({ outcome }) => outcome === 'Raced.'));
  // Three calls make four crew requests, so there are four texts: the brief and the result of each
  // call.
  const [told = '', found, entry = '', used] = seen;
  assert.match(told, new RegExp(`Saved knowledge: 1 entry .*\\n- ${id}@1 "Velocity": Knots, not km/h\\.`));
  assert.equal(found, `1 matches in private\n- ${id}: Velocity`);
  assert.match(entry, /boats\.txt:2-3 at [0-9a-f]{10}: speed = 12/);
  assert.equal(used, 'Kept that your work goes by 1 entry.');
  const race = tasks.list().find(({ outcome }) => outcome === 'Raced.')?.id ?? '';
  const uses = await next.core.dispatch('amx:knowledge:uses', [{ task: race }]);
  assert.deepEqual(uses.state === 'ready' && uses.uses.map(({ title }) => title), ['Velocity']);
});
