import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { HostCapabilities } from '../../src/core/host.ts';
import { type Core, startCore } from '../../src/core/index.ts';
import type { CardAction } from '../../src/shared/cards/actions.ts';
import { AskedPerson, SecretStore } from './secretStore.ts';
import { testFolder, testHost } from './testCore.ts';
import { until } from './until.ts';

/**
 * Both lines are longer than eight characters, so filesWithWords looks for each of them.
 */
export const VALUE = 'tr0ub4dor-and-3-staple\nsecond line';

export interface Home {
  readonly core: Core;
  readonly store: SecretStore;
  readonly person: AskedPerson;
  readonly folder: string;
  /**
   * Stops this core and starts another on the same store, person and folder; this home's core is
   * no longer usable.
   */
  again(): Promise<Home>;
}

export async function startHome(
  t: TestContext,
  instead: Partial<HostCapabilities> = {},
  kept = { store: new SecretStore(), person: new AskedPerson(), folder: testFolder(t) },
): Promise<Home> {
  const { store, person, folder } = kept;
  // The overrides come last, so a test can replace even the store or the person.
  const host = testHost(folder, { secretCustody: () => store, freshAuthentication: person, ...instead });
  const core = await startCore(host);
  t.after(() => core.dispose());
  // After a restart the folder may already hold the task.
  if (!core.services.tasks.get('T1')) {
    core.services.tasks.create({ id: 'T1', title: 'Deploy the site', prompt: '', repoId: null });
  }
  const again = async () => {
    await core.dispose();
    return startHome(t, instead, kept);
  };
  return { core, ...kept, again };
}

export async function savedSecret({ core }: Home, label = 'Deploy token', value = VALUE) {
  const view = await core.dispatch('amx:secrets:put', [{ label, value }]);
  const entry = view.entries.find((one) => one.label === label);
  assert.ok(entry, view.message);
  return entry;
}

/** Presses a button of the one card whose id begins so, by what the button is called. */
export async function press({ core }: Home, start: string, label: RegExp): Promise<void> {
  const { cards, cardActions } = core.services;
  // Cards can appear some time after the call that causes them, so this waits for one.
  const card = await until(() => cards.snapshot().find(({ id }) => id.startsWith(start)));
  const action: CardAction | undefined = card.actions.find((one) => label.test(one.label));
  assert.ok(action, `${label} isn't among ${card.actions.map((one) => one.label).join(', ')}`);
  await cardActions.act(card.id, action.id, 'chrome');
}

/** Every file of a folder that holds the words, plain or as base64. */
export function filesWithWords(folder: string, words: string): readonly string[] {
  // Each longer line is searched for by itself, which also finds a value whose line break was
  // escaped. The base64 form is that of the whole value.
  const forms = [
    ...words.split('\n').filter((line) => line.length > 8),
    Buffer.from(words).toString('base64'),
  ];
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((file) => file.isFile())
    .map((file) => join(file.parentPath, file.name))
    .filter((path) => {
      // Latin-1 turns each byte into one character, so ASCII words are found inside binary files
      // too.
      const text = readFileSync(path, 'latin1');
      return forms.some((form) => text.includes(form));
    });
}
