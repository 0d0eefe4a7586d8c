/*
 * Checks which texts get into a crewmate's system prompt, read from the last request that a local
 * model server received. One home serves four tasks in turn, and settings are switched between
 * them, so each task shows what the switch before it changed. Personal instructions and skills
 * come from a temporary home folder, runbook texts from the kind of work that a task is given.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { WorkShape } from '../src/shared/records/workShape.ts';
import { CrewHome, serveModels } from './standins/crewHome.ts';
import { repositoriesFolder, repository } from './standins/gitRepos.ts';
import { ModelServer } from './standins/modelServer.ts';
import { testFolder } from './standins/testCore.ts';

const folder = repositoriesFolder();

test("a crewmate reads what the runbooks say of its work, and the person's own instructions and skills only once they allow it", async (t) => {
  const person = testFolder(t);
  const skill = join(person, '.claude', 'skills', 'release');
  mkdirSync(skill, { recursive: true });
  writeFileSync(join(skill, 'SKILL.md'), '---\nname: release\ndescription: How I release.\n---\nSteps.\n');
  writeFileSync(join(person, 'AGENTS.md'), 'Sign off with a fish.');
  // The app is to find the instructions and the skill written above as the person's own, so HOME
  // is changed before the home starts and put back after the test.
  const { HOME } = process.env;
  process.env.HOME = person;
  t.after(() => {
    process.env.HOME = HOME;
  });
  const server = await ModelServer.start();
  t.after(() => server.close());
  const userData = testFolder(t);
  serveModels(userData, server);
  const home = await CrewHome.start(userData);
  t.after(() => home.core.dispose());
  const project = repository(join(folder, 'project'), { 'greeting.txt': 'Hello.\n' });
  // Runs a task to its end and returns the system prompt of its request. Waiting for idle before
  // reading makes the last request the one of this task; the answer is queued first, since the
  // commission starts the turn.
  const instructionsOf = async (taskId: string, shape: WorkShape = {}) => {
    server.answer('Done.');
    await home.commission(taskId, 'Look around.', project, undefined, shape);
    await home.until(() => home.activity(taskId) === 'idle');
    return server.requests.at(-1)?.system ?? '';
  };
  assert.doesNotMatch(await instructionsOf('t1'), /Sign off with a fish|How I release/);
  home.core.services.settings.setPersonalResourcesEnabled(true);
  const allowed = await instructionsOf('t2');
  assert.match(allowed, /Sign off with a fish\./);
  assert.match(allowed, /How I release\./);

  const fix: WorkShape = { kind: 'fix', rigor_ask: 'reviewed' };
  // With the m flag the heading has to be a line of its own somewhere in the prompt, and the
  // skill's name has to follow it at any distance.
  assert.match(await instructionsOf('t3', fix), /^# Testing rules$[\s\S]*careful-change/m);
  home.core.services.runbooks.set('testing', false);
  assert.doesNotMatch(await instructionsOf('t4', fix), /Testing rules/);
});
