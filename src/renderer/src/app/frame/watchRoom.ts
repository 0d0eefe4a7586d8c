/** What stands in a rail. */
export const RAIL_CONTENTS_SELECTOR = '[data-rail] > *';

const GATE = '[data-first-run-gate="open"]';
const EDGES = `[data-rail], [data-topbar], [data-prompt-dock], ${GATE}`;

export interface Room {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

/** The room that the rails, the top bar and what stands below leave on the home stage, in the page's pixels. */
export function measureRoom(): Room {
  const boxOf = (selector: string) => {
    const box = document.querySelector(selector)?.getBoundingClientRect();
    return box && box.width > 0 && box.height > 0 ? box : undefined;
  };
  const gate = boxOf(GATE);
  const left = boxOf('[data-rail="left"]')?.right ?? 0;
  const right = boxOf('[data-rail="right"]')?.left ?? innerWidth;
  // The questions of a first start stand in the middle of the window, and the steerwright stands over them.
  const beside = gate && Math.max(left, innerWidth - right);
  return {
    left: beside ?? left,
    top: boxOf('[data-topbar]')?.bottom ?? 0,
    right: beside === undefined ? right : innerWidth - beside,
    bottom: (gate ?? boxOf('[data-prompt-dock]'))?.top ?? innerHeight,
  };
}

/**
 * Calls the listener whenever the room on the stage may have changed, until the returned function is called: with the
 * size of whatever stands round it, with anything that changes inside, and with the attributes of the page's root.
 */
export function watchRoom(listener: () => void): () => void {
  const watched = new Set<Element>();
  const sizes = new ResizeObserver(listener);
  const follow = () => {
    const now = new Set(document.querySelectorAll(`${EDGES}, ${RAIL_CONTENTS_SELECTOR}`));
    for (const element of watched.difference(now)) sizes.unobserve(element);
    for (const element of now.difference(watched)) sizes.observe(element);
    watched.clear();
    for (const element of now) watched.add(element);
  };
  const changes = new MutationObserver(() => {
    follow();
    listener();
  });
  changes.observe(document.documentElement, { attributes: true });
  for (const edge of document.querySelectorAll(EDGES)) {
    changes.observe(edge, {
      attributeFilter: [
        'class',
        'data-side-panel-collapsed',
        'data-side-panel-folded',
        'data-side-panel-placement-y',
        'hidden',
        'style',
      ],
      childList: true,
      subtree: true,
    });
  }
  follow();
  return () => {
    sizes.disconnect();
    changes.disconnect();
  };
}
