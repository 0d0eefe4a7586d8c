/*
 * Builds one CSS string, once at load, for a map and everything drawn inside it, with each
 * selector starting from the map's own class. State reaches the sheet as attributes: rules turn a
 * change, a choice or a lit link into the custom properties --change and --way, and lines, shapes
 * and badges take their colour from these. The map is itself the size container, so the 640px
 * query measures the map and not the window, and can restyle only what lies inside it. A coarse
 * pointer gets a still, tappable map until it is expanded.
 */
import { hookAttribute, hookClass } from '../codeNames.ts';

/**
 * Several rules rest on weight and order. The sub line needs .map-drawing before .map-sub, or its
 * fill would lose to the general text rule, and the frame's text ties with that rule and wins by
 * standing later. Opacity is a tie of three: an unchanged item gets 0.6, an unchanged item nested
 * in another is put back to 1, as 0.6 inside 0.6 would show as 0.36, and a link outside the choice
 * drops to 0.2. Moving the earlier rules below the later ones turns these results round.
 */
const MAP = `.${hookClass('map')}`;
/**
 * The class stands twice on purpose of weight: it still matches the same element, but counts as
 * two, and the attribute makes three. So the canvas rule under it weighs four against two for the
 * plain one, and the fixed 440px gives way to the free height of the column. That needs min-height
 * 0 as well, or the canvas could not shrink below its content. The coarse pointer rules ask for
 * the absence of this same attribute, so an expanded map keeps its zoom buttons and takes touch
 * gestures itself, while a map on a card leaves them to the page.
 */
const EXPANDED = `${MAP}${MAP}[${hookAttribute('expanded')}]`;
/**
 * Only a direct child of the map counts as the switch. Two more rules spell out the same child
 * relation and must change along with this one: the expanded rule, which shows the switch with a
 * weight of four against two here, and the :has() rule, which hides .map-full where a map holds no
 * switch. Its offset of 26px is the 16px padding plus 10px, so it sits just inside the canvas
 * corner. Anything marked hidden stays hidden even then, because that rule is !important.
 */
const SWITCH = `${MAP} > [${hookAttribute('expand-switch')}]`;

/** How a map on a card looks. Its drawing is as high on every card, and takes the free height of a full screen. */
export const MAP_PART_STYLE: string = `
${MAP} { container-type: inline-size; margin-top: var(--space-3); font-family: var(--font-ui); }
${MAP} [hidden] { display: none !important; }
${MAP} .map-canvas {
  position: relative;
  height: 440px;
  border: 1px solid var(--line-1);
  border-radius: var(--radius-m);
  background: var(--bg-1);
  overflow: hidden;
}
${MAP} .map-drawing { display: block; width: 100%; max-width: none; height: 100%; margin: 0; cursor: grab; user-select: none; touch-action: none; }
${MAP} .map-drawing:active { cursor: grabbing; }
${MAP} .map-drawing:focus { outline: none; }
${MAP} .map-drawing:focus-visible { outline: 2px solid var(--accent); outline-offset: -3px; box-shadow: none; border-radius: var(--radius-m); }
${MAP} marker path { fill: context-stroke; }
${MAP} .map-drawing text { font-family: var(--font-ui); text-anchor: middle; fill: var(--fg-1); pointer-events: none; }
${MAP} .map-frame rect { fill: var(--bg-0); fill-opacity: 0.35; stroke: var(--line-2); }
${MAP} .map-frame text { text-anchor: start; font-size: 12px; fill: var(--fg-2); }

${MAP} .map-item { cursor: pointer; }
${MAP} .map-shape, ${MAP} .map-behind { fill: var(--bg-2); stroke: var(--line-2); stroke-width: 1.2; }
${MAP} .map-item:hover > .map-shape { fill: var(--bg-3); }
${MAP} .map-label { font-size: 13px; font-weight: var(--weight-semibold); }
${MAP} .map-drawing .map-sub { font-size: 11px; fill: var(--fg-2); }
${MAP} .map-drawing .map-leads { font-size: 13px; fill: var(--fg-3); }
${MAP} [data-kind="ext"] > .map-shape { fill: var(--bg-1); stroke-dasharray: 4 3; }
${MAP} [data-kind="mach"] > .map-shape, ${MAP} .map-pill > .map-shape { stroke: color-mix(in srgb, var(--captain) 55%, transparent); }
${MAP} .map-drawing .map-pill text { font-size: 11px; fill: var(--fg-2); }
${MAP} .map-pill > .map-shape { fill: var(--captain-dim); stroke-width: 1; }

${MAP} .map-link { --way: var(--fg-3); cursor: pointer; }
${MAP} .map-line { fill: none; stroke: var(--way); stroke-width: 1.2; }
${MAP} .map-reach { fill: none; stroke: transparent; stroke-width: 12; }
${MAP} .map-drawing .map-words { font-size: 11px; fill: var(--fg-2); paint-order: stroke; stroke: var(--bg-1); stroke-width: 5px; stroke-linejoin: round; }
${MAP} .map-drawing [data-chosen] .map-words:not([data-lit]) { opacity: 0.2; }
${MAP} .map-link:hover { --way: var(--accent); }

${MAP} [data-change="added"] { --change: var(--ok); }
${MAP} [data-change="removed"] { --change: var(--danger); }
${MAP} [data-change="changed"] { --change: var(--warn); }
${MAP} span[data-change] { color: var(--change); white-space: nowrap; }
${MAP} .map-item[data-change]:not([data-change="same"]) > :is(.map-shape, .map-behind) { stroke: var(--change); }
${MAP} .map-link[data-change]:not([data-change="same"]) { --way: var(--change); }
${MAP} [data-change="removed"] > :is(.map-shape, .map-line) { stroke-dasharray: 5 4; }
${MAP} :is(.map-item, .map-link)[data-change="same"]:not([data-lit]) { opacity: 0.6; }
${MAP} .map-item .map-item[data-change="same"] { opacity: 1; }
${MAP} .map-badge circle { fill: var(--change); }
${MAP} .map-drawing .map-badge text { fill: var(--on-accent); font-size: 12px; font-weight: var(--weight-semibold); }

${MAP} [data-chosen] .map-link:not([data-lit]) { opacity: 0.2; }
${MAP} .map-link[data-lit]:not([data-change]), ${MAP} .map-link[data-lit][data-change="same"] { --way: var(--accent); }
${MAP} .map-item[data-current] > .map-shape { stroke: var(--accent); stroke-width: 2.4; }

${MAP} :is(.map-bar, .map-status) { display: flex; align-items: center; gap: 6px; margin-top: 6px; font-size: var(--text-sm); }
${MAP} .map-status { min-height: 27px; }
${MAP} button { flex: none; margin: 0; padding: 2px 9px; border-radius: var(--radius-s); background: var(--bg-2); line-height: 1.6; }
${MAP} button:disabled { color: var(--fg-3); border-color: transparent; }
${MAP} button[aria-pressed="true"] { border-color: var(--accent); background: var(--accent-dim); }
${MAP} .map-trail { display: flex; flex: 1; align-items: baseline; min-width: 0; overflow: hidden; color: var(--fg-3); white-space: pre; }
${MAP} .map-trail button { padding: 2px 4px; border-color: transparent; background: none; color: var(--fg-2); }
${MAP} .map-trail button:hover { color: var(--accent); }
${MAP} .map-trail [aria-current] { flex: 0 1 auto; overflow: hidden; color: var(--fg-1); text-overflow: ellipsis; }
${MAP} :is(.map-zoom, .map-compared, .map-steps) { display: flex; flex: none; align-items: center; gap: 4px; }
${MAP} .map-compared button { max-width: 160px; overflow: hidden; text-overflow: ellipsis; }
${MAP} .map-live { display: -webkit-box; flex: 1; min-width: 0; overflow: hidden; color: var(--fg-2); line-height: 1.45; -webkit-box-orient: vertical; -webkit-line-clamp: 1; }
${MAP} .map-position { color: var(--fg-2); font-variant-numeric: tabular-nums; }

${MAP} .map-box { margin-top: 8px; padding: 12px 14px; border: 1px solid var(--line-1); border-radius: var(--radius-m); font-size: var(--text-sm); }
${MAP} .map-box > :empty { display: none; }
${MAP} .map-box > * + * { margin-top: 12px; }
${MAP} [data-compared] { display: flex; flex-wrap: wrap; gap: 4px; }
${MAP} [data-changes] { display: grid; grid-template-columns: repeat(3, minmax(0, 1fr)); gap: 12px; }
${MAP} [data-changes] > div { display: grid; align-content: start; gap: 2px; }
${MAP} [data-changes] button { overflow: hidden; padding-inline: 0; border: 0; background: none; text-align: start; text-overflow: ellipsis; white-space: nowrap; }
${MAP} [data-changes] button:hover { color: var(--accent); }
${MAP} .map-box dl { display: grid; grid-template-columns: max-content 1fr; gap: 3px 14px; }
${MAP} .map-problems { margin-top: 8px; padding: 8px 12px; border-radius: var(--radius-s); background: var(--danger-dim); color: var(--fg-1); font-size: var(--text-sm); }
${MAP} .map-tap { display: none; position: absolute; inset: auto 10px 10px auto; padding: 3px 10px; border-radius: var(--radius-pill); background: var(--bg-3); font-size: var(--text-sm); pointer-events: none; }

${SWITCH} { display: none; }
${MAP}:not(:has(> [${hookAttribute('expand-switch')}])) .map-full { display: none; }
${EXPANDED} { display: flex; flex-direction: column; padding: 16px; }
${EXPANDED} > [${hookAttribute('expand-switch')}] { display: block; position: absolute; z-index: 1; top: 26px; right: 26px; margin: 0; }
${EXPANDED} .map-canvas { flex: 1; height: auto; min-height: 0; }
${EXPANDED} .map-full { display: none; }
${EXPANDED} .map-box { max-height: 40vh; overflow: auto; }

@container (max-width: 640px) {
  ${MAP} .map-bar .map-compared { display: none; }
  ${MAP} .map-full { width: 30px; padding-inline: 0; overflow: hidden; text-indent: 40px; white-space: nowrap; }
  ${MAP} .map-full::before { content: "\\2922"; display: block; float: left; width: 28px; margin-right: -28px; text-align: center; text-indent: 0; }
  ${MAP} .map-live { -webkit-line-clamp: 2; line-height: 1.3; }
  ${MAP} [data-changes] { grid-template-columns: 1fr; }
}
@media (pointer: coarse) {
  ${MAP}:not([${hookAttribute('expanded')}]) :is(.map-zoom) { display: none; }
  ${MAP}:not([${hookAttribute('expanded')}]) .map-tap { display: block; }
  ${MAP}:not([${hookAttribute('expanded')}]) .map-drawing { touch-action: auto; cursor: pointer; }
}
`;
