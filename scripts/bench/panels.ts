/*
 * Measures what panels cost the window: its first frame with and without rails, a task change, a
 * saved panel file, and typing beside a panel that never yields. The first figure compares two
 * prepared homes, and the rest share one core and one open window. Panels report what they have
 * painted through the personal store, and a round ends when the expected words arrive there. The
 * endless loop has to come last, as its panel is never given back.
 */
import { cpSync, mkdtempSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Core } from '../../src/core/index.ts';
import { DEFAULT_LAYOUT } from '../../src/shared/records/layout.ts';
import { write } from '../../test/standins/gitRepos.ts';
import { openWindow } from '../../test/standins/homeWindow.ts';
import { ModelServer } from '../../test/standins/modelServer.ts';
import { TalkingHome } from '../../test/standins/talkingHome.ts';
import { atMost, type Figure, median } from '../figures.ts';
import { paints } from './window/observedStart.ts';

const TASKS = 500;
const ROUNDS = 15;
const STARTS = 7;
const TASKS_PANEL = join(import.meta.dirname, '../../src/panels/now');
/**
 * An expression as text, to be evaluated in the window and built into longer ones below.
 */
const FIELD = 'document.querySelector("[data-message-field=main-message]")';

/** Draws the Tasks panel, and keeps the newest round that its rows say, once they are painted. */
const WATCHED_TASKS = `import { useEffect } from 'react';
import Tasks from './tasks.tsx';

export default function Watched(props) {
  useEffect(() => {
    let last;
    const look = () => requestAnimationFrame(() => setTimeout(() => {
      const round = /Round \\d+/.exec(document.body.textContent)?.[0];
      if (round !== last) props.store.set('seen', (last = round));
    }));
    new MutationObserver(look).observe(document.body, { childList: true, subtree: true, characterData: true });
  }, []);
  return <Tasks {...props} />;
}`;

/** Says what it is once it is drawn, and then, if it is asked to, keeps its process busy for ever. */
const SAYS = (words: string, after = '') => `import { useEffect } from 'react';
export default function Says({ store }) {
  useEffect(() => {
    requestAnimationFrame(() => setTimeout(async () => { await store.set('seen', '${words}'); ${after} }));
  }, []);
  return <p>${words}</p>;
}`;

export default async function* (): AsyncGenerator<Figure> {
  const root = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  // Run from the front, while later ends are put before earlier ones. What was started last is
  // closed first, and the folder goes when nothing uses it any more.
  const ends: (() => unknown)[] = [() => rmSync(root, { recursive: true, force: true, maxRetries: 5 })];
  try {
    const model = await ModelServer.start();
    ends.unshift(() => model.close());
    const seated = async (name: string) => {
      const home = await TalkingHome.start(join(root, name), `${model.url}/v1`);
      return home.core;
    };

    for (const name of ['railed', 'bare']) {
      const core = await seated(name);
      const hiddenPanels = name === 'bare' ? ({ activity: true, now: true } as const) : {};
      await core.dispatch('amx:settings:layout:set', [{ ...DEFAULT_LAYOUT, hiddenPanels }]);
      // The core lets go of the folder before paints gets it. That first start of each home is not
      // timed.
      await core.dispose();
      await paints(join(root, name));
    }
    const ratios: number[] = [];
    for (let start = 0; start < STARTS; start += 1) {
      const bare = await paints(join(root, 'bare'));
      // Each start is compared with the one just before it, so a computer that slows down in
      // between weighs on both. 120 ms against 100 gives 1.2, just at the ceiling.
      ratios.push((await paints(join(root, 'railed'))).frameMs / bare.frameMs);
    }
    yield atMost(
      'panels: first frame of the window with rails',
      median(ratios),
      'times as long as without',
      1.2,
    );

    const core = await seated('home');
    ends.unshift(() => core.dispose());
    const { tasks } = core.services;
    tasks.atomic(() => {
      for (let place = 0; place < TASKS; place += 1) {
        const id = `live-${place}`;
        tasks.create({ id, title: `Mend ${id}`, prompt: '', repoId: null, startPolicy: 'on-request' });
      }
    });
    await core.dispatch('amx:task:pin', ['live-7', true]);
    const panels = new MeasuredPanels(core);
    await panels.begin();
    const { person, until } = await openWindow({ after: (end) => void ends.unshift(end) }, { core });
    // Waits out the first drawing, so that loading the panels does not fall into the first round.
    await panels.says('words', 'Drawn');

    // Only live-7 is ever named after a round, so the first such words in the panel's text are the
    // newest title.
    const changes = await rounds(async (round) => {
      tasks.updateFields('live-7', { title: `Round ${round}` }, 'captain');
      await panels.says('tasks', `Round ${round}`);
    });
    yield atMost(`panels: a task change in the Tasks panel, among ${TASKS}`, changes, 'ms', 200);

    const saves = await rounds(async (round) => {
      // The words differ in each round. With the same ones, says would find the value left by the
      // round before and resolve at once.
      panels.write('words', SAYS(`Saved ${round}`));
      await panels.says('words', `Saved ${round}`);
    });
    yield atMost('panels: a saved panel.tsx, drawn anew', saves, 'ms', 1_000);

    // The panel stores its words first and enters the loop only after that, so the wait for Busy
    // can still end.
    panels.write('words', SAYS('Busy', 'for (;;);'));
    await panels.says('words', 'Busy');
    await until(`${FIELD} && !${FIELD}.disabled`);
    await person.read(`${FIELD}.focus()`);
    const keys = await rounds(async (round) => {
      await person.press('a');
      // Nothing empties the field between rounds, so its length tells that the key has arrived:
      // round 0 waits for one letter, round 14 for fifteen.
      await until(`${FIELD}.value.length === ${round + 1}`);
    });
    yield atMost('panels: a key typed beside an endless loop', keys, 'ms', 100);
  } finally {
    for (const end of ends) await end();
  }
}

/** Panels of the captain's own that keep what they have painted, the Tasks panel among them. */
class MeasuredPanels {
  readonly #core: Core;

  constructor(core: Core) {
    this.#core = core;
  }

  async begin(): Promise<void> {
    const { personalWorkspace, personalExtensions, paths } = this.#core.services;
    await personalWorkspace.seed();
    const copy = join(paths.personalWorkspaceDir, 'tasks');
    cpSync(TASKS_PANEL, copy, { recursive: true });
    // The watching page takes the name panel.tsx and imports the real panel as tasks.tsx, so the
    // copy has to make room first.
    renameSync(join(copy, 'panel.tsx'), join(copy, 'tasks.tsx'));
    this.write('tasks', WATCHED_TASKS);
    this.write('words', SAYS('Drawn'));
    // Comes last, when the files of both panels are in place.
    await personalExtensions.refresh();
  }

  write(id: string, page: string): void {
    // The inner write is the imported helper and not this method, which is reached only through
    // this.
    write(join(this.#core.services.paths.personalWorkspaceDir, id, 'panel.tsx'), page);
  }

  /** Resolves once the panel has painted these words. */
  says(id: string, words: string): Promise<void> {
    const { personalStore } = this.#core.services;
    return new Promise((resolve) => {
      const look = () => {
        // Any change in the store leads here, so most calls may concern another panel or older
        // words and must leave the promise open.
        if (personalStore.get(id, 'seen') !== words) return;
        stop();
        resolve();
      };
      const stop = personalStore.subscribe(look);
      // Looks once itself, for words that were painted before the call. It comes after the
      // subscription, so no change slips between the two, and only then is stop ready to be
      // called.
      look();
    });
  }
}

/** The median time of a round, in milliseconds. */
async function rounds(work: (round: number) => Promise<void>): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const from = performance.now();
    await work(round);
    times.push(performance.now() - from);
  }
  return median(times);
}
