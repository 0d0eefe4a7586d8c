import { PLANES } from '../../../shared/stage/orbit/planes.ts';
import { PROGRAM_PX, stageMarks } from '../../../shared/stage/orbit/stageMarks.ts';
import type { OrbitFrame } from '../../../shared/stage/orbitFrame.ts';

import { FIGURE_PX, FLATNESS, reachOf } from './fitCrew.ts';

const NAME_PX = { letter: 6.2, longest: 92, height: 15, above: 10 } as const;
/** The word that tells what a crewmate does, under its glyph. */
const WORD_PX = { letter: 7, height: 16, under: 12 } as const;
/** An arrow's head ends so near the glyph that it leads to. */
const ARROW_PX = 6;
const GROUP_NAME_PX = 24;
/** A name comes back only where it has so much room around it, or it would flicker. */
const EASE_PX = 6;

interface Box {
  /** The mark that it belongs to. */
  readonly element: HTMLElement;
  /** Its middle. */
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

interface Name extends Box {
  readonly isShown: boolean;
}

/**
 * Moves marks and names to what is painted, without a component being drawn anew. Of names that would lie over each other
 * one shows, and none lies over somebody else's glyph; on a stage with two orbits each shows only while its crewmate is pointed at.
 */
export function placeMarks(layer: HTMLElement, frame: OrbitFrame, scale: number): void {
  const places = new Map(stageMarks(frame).map((mark) => [mark.id, mark]));
  const crew = new Map(frame.crew.map((crewmate) => [crewmate.id, crewmate]));
  const names: Name[] = [];
  const taken: Box[] = [];
  for (const element of layer.children) {
    if (!(element instanceof HTMLElement)) continue;
    if (placeGroup(element, frame, scale)) continue;
    const place = places.get(element.dataset.crewPlace ?? '');
    element.toggleAttribute('data-painted', place !== undefined);
    if (!place) continue;
    const crewmate = crew.get(place.id);
    const glyph = (crewmate?.size ?? PROGRAM_PX) * scale;
    const [x, y] = [place.x * scale, place.y * scale];
    element.style.transform = `translate(${x.toFixed(2)}px, ${y.toFixed(2)}px)`;
    element.style.setProperty('--glyph', `${glyph.toFixed(1)}px`);
    const isWhole = crewmate !== undefined && crewmate.unfold * crewmate.alpha > 0.9;
    const around = glyph + 2 * ARROW_PX;
    taken.push({ element, x, y, width: around, height: around });
    const word = element.dataset.stateWord?.length ?? 0;
    if (word > 0) {
      const under = y + glyph / 2 + WORD_PX.under;
      taken.push({ element, x, y: under, width: word * WORD_PX.letter, height: WORD_PX.height });
    }
    const isShown = element.hasAttribute('data-named');
    const letters = element.dataset.modelName?.length ?? 0;
    if (isWhole && letters && frame.count <= PLANES.crowdedFrom) {
      const width = Math.min(NAME_PX.longest, letters * NAME_PX.letter);
      const above = y - glyph / 2 - NAME_PX.above;
      names.push({ element, x, y: above, width, height: NAME_PX.height, isShown });
    } else if (isShown) element.removeAttribute('data-named');
  }
  showNames(names, taken);
}

/** The name of a group stands under it, and the way to other pages under them all. Answers whether it was one of these. */
function placeGroup(element: HTMLElement, frame: OrbitFrame, scale: number): boolean {
  const { crewGroup, crewPages } = element.dataset;
  if (crewPages !== undefined) {
    // The steerwright itself may reach further down than small groups beside it.
    const under = Math.max(reachOf(frame).down, FIGURE_PX / 2 + GROUP_NAME_PX) * scale;
    element.style.transform = `translate(-50%, ${under.toFixed(1)}px)`;
    return true;
  }
  if (crewGroup === undefined) return false;
  const group = frame.clustered?.find(({ id }) => id === crewGroup);
  element.toggleAttribute('data-painted', group !== undefined);
  if (group) {
    const under = group.y + group.radius * FLATNESS + GROUP_NAME_PX;
    element.style.transform = `translate(${(group.x * scale).toFixed(1)}px, ${(under * scale).toFixed(1)}px) translate(-50%)`;
  }
  return true;
}

function showNames(names: readonly Name[], taken: readonly Box[]): void {
  const placed: Box[] = [...taken];
  for (const name of names.toSorted((one, other) => Number(other.isShown) - Number(one.isShown))) {
    const ease = name.isShown ? 0 : EASE_PX;
    const isFree = placed.every(
      ({ element, x, y, width, height }) =>
        element === name.element ||
        Math.abs(x - name.x) > (width + name.width) / 2 + ease ||
        Math.abs(y - name.y) > (height + name.height) / 2 + ease,
    );
    if (isFree) placed.push(name);
    if (isFree !== name.isShown) name.element.toggleAttribute('data-named', isFree);
  }
}
