/*
 * Draws a map of 300 boxes on a card in a real page and times it from inside the card's document.
 * The map is wrapped between two scripts: the first notes the time, the last posts the elapsed
 * milliseconds to the parent window, where a listener picks them up. Each round puts a new card in
 * place of the last and pushes the list to the window.
 */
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
/** Stand before and behind the map, and tell how long it took from its first line until it was painted. */
const BEGINS = '<script>window.begun = performance.now()</script>';
/**
 * The timeout set inside the frame callback runs after that callback, giving the browser the
 * chance to paint first. Both times come from the same document's clock, so they can be
 * subtracted.
 */
const TELLS = `<script>requestAnimationFrame(() => setTimeout(() =>
  parent.postMessage({ painted: performance.now() - begun }, '*')))</script>`;
/**
 * Other messages are passed over, and the listener removes itself once it has its number, so
 * rounds do not pile up listeners.
 */
const HEARD = `new Promise((resolve) => addEventListener('message', function hear({ data }) {
  if (data.painted === undefined) return;
  removeEventListener('message', hear);
  resolve(data.painted);
}))`;

/** How long the document of a card takes for a map. */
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
    const body = BEGINS + fillMapPart(PART, JSON.stringify({ maps }), false) + TELLS;
    const times: number[] = [];
    for (let round = 0; round <= ROUNDS; round += 1) {
      cards.splice(0, cards.length, cardOf(`card-${round}`, body));
      // The listener is requested before the card is pushed, so that a quick drawing is not
      // missed.
      const painted = person.read(HEARD);
      window.push('amx:cards', [...cards]);
      times.push(Number(await painted));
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
