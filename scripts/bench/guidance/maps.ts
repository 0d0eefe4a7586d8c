import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fillMapPart } from '../../../src/shared/cardMarkup/mapPart.ts';
import type { Card } from '../../../src/shared/cards/card.ts';
import { CALM, PageStage } from '../../../test/standins/page.ts';
import { atMost, type Figure, median } from '../../figures.ts';

const BOXES = 300;
const ROUNDS = 9;
const PART = readFileSync(
  join(import.meta.dirname, '../../../resources/runbooks/architecture/advanced-architecture/map.html'),
  'utf8',
);
/** Stands behind the map, and tells once what was drawn before it has been painted. */
const TELLS = `<script>requestAnimationFrame(() => setTimeout(() => parent.postMessage('painted', '*')))</script>`;
const HEARD = `new Promise((resolve) => addEventListener('message', function hear({ data }) {
  if (data !== 'painted') return;
  removeEventListener('message', hear);
  resolve(true);
}))`;

/** From the moment in which the window hears of a card until its map is painted, the card's own document included. */
export async function* measureMaps(): AsyncGenerator<Figure> {
  const cards: Card[] = [];
  const stage = new PageStage(CALM, {
    'amx:cards:list': () => cards,
    'amx:cards:thread': (cardId) => ({ cardId, messages: [] }),
  });
  try {
    const { window, person } = await stage.open('window');
    const name = (at: number) => `module ${at % BOXES}`;
    const maps = {
      src: {
        boxes: Array.from({ length: BOXES }, (_, at) => ({ name: name(at), sub: 'does one thing' })),
        links: Array.from({ length: 2 * BOXES }, (_, at) => ({ from: name(at), to: name(7 * at + 1) })),
      },
    };
    const body = fillMapPart(PART, JSON.stringify({ maps }), false) + TELLS;
    const times: number[] = [];
    for (let round = 0; round <= ROUNDS; round += 1) {
      cards.splice(0, cards.length, cardOf(`card-${round}`, body));
      const painted = person.read(HEARD);
      const from = performance.now();
      window.push('amx:cards', [...cards]);
      await painted;
      times.push(performance.now() - from);
    }
    // The first card also waits for what the browser reads once.
    yield atMost(`guidance: a map of ${BOXES} boxes, drawn on its card`, median(times.slice(1)), 'ms', 500);
  } finally {
    await stage.close();
  }
}

function cardOf(id: string, body: string): Card {
  return {
    ...{ id, title: id, body, actions: [], offerId: id, author: 'crewmate', priority: 30 },
    ...{ meta: '', status: 'ready', createdAt: 1 },
  };
}
