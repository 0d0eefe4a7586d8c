/*
 * Guards the wording of a crewmate's instructions and of the kind classifier's by searching the
 * finished texts, not by comparing them whole. Tools are stood in for by bare names, since the
 * builders read nothing else of them. The current language is shared state, so the case that
 * changes it also puts it back.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'node:test';
import { currentLanguage, setCurrentLanguage } from '../../../shared/i18n/language.ts';
import { CLASSIFIABLE_KINDS } from '../../routing/tierTable.ts';
import { CREWMATE_TOOLS } from '../../tools/crewmateTools.ts';
import { buildCrewmateSystemPrompt, crewmateBackendNote } from './prompt.ts';
import { buildKindClassifierInstruction, kindClassifierInstructionSha } from './promptKind.ts';

const CHANGE = { intent: null, shape: null };
const named = (...names: readonly string[]) => names.map((name) => ({ name }));

test("a crewmate's instructions name no tool that its task isn't served", () => {
  const every = CREWMATE_TOOLS.map(({ name }) => name);
  for (const backend of ['pi', 'claude'] as const) {
    for (const served of [['report'], ['report', 'note_progress'], every]) {
      const prompt = buildCrewmateSystemPrompt(backend, named(...served), CHANGE);
      // Picks out lower-case words joined by underscores, such as note_progress. A one-word name
      // such as report can't be told from plain English and doesn't land in this set.
      const words = new Set(prompt.match(/[a-z]+(?:_[a-z]+)+/g));
      for (const name of every) assert.ok(served.includes(name) || !words.has(name), `${backend}: ${name}`);
      assert.doesNotMatch(prompt, /prototype/i);
      assert.ok(prompt.includes(crewmateBackendNote(backend, named(...served))));
    }
  }
});

test('a crewmate hears of the commands that its shell reaches', () => {
  const named = {
    secrets: 'ambrovex-secrets-axi',
    browser: 'ambrovex-browser-axi',
    integrations: 'ambrovex-integrations-axi',
  } as const;
  const tells = (tool: string, command: keyof typeof named, reaches: boolean) =>
    buildCrewmateSystemPrompt('pi', [{ name: tool }], CHANGE, { [command]: reaches }).includes(
      named[command],
    );
  for (const command of ['secrets', 'browser', 'integrations'] as const) {
    // In order: the command is reached, it isn't, and it is reached but web_read is served. The
    // last must be silent too, because a reader is told that it has no shell.
    assert.deepEqual(
      [tells('report', command, true), tells('report', command, false), tells('web_read', command, true)],
      [true, false, false],
    );
  }
});

test('only the client that serves tools under another name is told of it', () => {
  const note = crewmateBackendNote('claude', named('report', 'tasks'));
  assert.match(
    note,
    /the app's tools - mcp__ambrovex__report, mcp__ambrovex__tasks - .*mcp__ambrovex__<name>/,
  );
  assert.doesNotMatch(buildCrewmateSystemPrompt('pi', named('report'), CHANGE), /mcp__/);
});

test("a crewmate writes in the captain's language, and in English while somebody looks at the layout", (t) => {
  const before = currentLanguage();
  // Registered before the first change, so the language is put back even when an assertion fails.
  t.after(() => setCurrentLanguage(before));
  const language = (tag: string) => {
    setCurrentLanguage(tag);
    // The dot stops at a line break, so this yields the whole language line. Serving
    // show_merge_card is what adds the card headings to it.
    return /The captain's language is .*/.exec(
      buildCrewmateSystemPrompt('pi', named('show_merge_card'), CHANGE),
    )?.[0];
  };
  assert.match(language('ja') ?? '', /^The captain's language is Japanese \(ja\)\. /);
  // A tag for trying out the layout must reach the model as plain English, headings included.
  assert.match(language('en-XA') ?? '', /English \(en\)\. .*: Why, What changed, Before, After\.$/);
});

test('whoever sorts work knows every kind, and nothing of what its answer costs', () => {
  const instruction = buildKindClassifierInstruction();
  // The m flag lets the caret match at each line, so a kind must open a list line of its own and
  // not just occur somewhere.
  for (const kind of [...CLASSIFIABLE_KINDS, 'unclear'])
    assert.match(instruction, new RegExp(`^- ${kind}: `, 'm'));
  // Besides words of cost, this catches a placeholder that was never filled in and a path from
  // somebody's computer.
  assert.doesNotMatch(instruction, /\b(premium|tier|quota|cheap|expensive)\b|\$\{|\/(home|tmp|Users)\b/i);
  assert.equal(kindClassifierInstructionSha(), createHash('sha256').update(instruction).digest('hex'));
});
