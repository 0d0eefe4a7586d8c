import type { FrameBridge } from '../../frameRealm/frameBridge.ts';
import { MapView } from './mapView.ts';
import { readMapData } from './readMapData.ts';

/** Draws the map of a part of a card's body, or says there why it can't. */
export async function mountMap(part: Element, amx: FrameBridge): Promise<void> {
  try {
    const block = part.querySelector<HTMLScriptElement>('script[data-map]');
    if (!block) throw new Error('it has no data block');
    const data = readMapData(block, amx);
    // What is there at once is drawn before the body is shown first.
    new MapView(part, data instanceof Promise ? await data : data, amx);
  } catch (error) {
    const problems = part.querySelector<HTMLElement>('.map-problems');
    if (!problems) return;
    const reason = error instanceof Error ? error.message : String(error);
    problems.textContent = `The map data could not be read: ${reason}`;
    problems.hidden = false;
  }
}
