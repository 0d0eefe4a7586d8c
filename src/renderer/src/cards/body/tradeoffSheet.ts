/*
 * Builds the style rules for a question's options, drawn either as a scatter in a plane of cells
 * or as rings with a legend. The selectors are put together from hook attributes once, when the
 * module loads, and the rules are one constant string. In a ring chart a shape and its legend
 * entry take their colour from the variable --way, so one rule colours both.
 */
import { hookAttribute } from '../../../../shared/codeNames.ts';

/**
 * Gives an attribute selector that also asks for the value, so the rules for 'rings' leave a
 * 'scatter' chart alone.
 */
const chart = (kind: 'scatter' | 'rings') => `[${hookAttribute('tradeoff-chart')}="${kind}"]`;
const axis = (way: 'up' | 'across') => `[${hookAttribute('tradeoff-axis')}="${way}"]`;
const PLANE = `[${hookAttribute('tradeoff-plane')}]`;
const CELL = `[${hookAttribute('tradeoff-cell')}]`;
const PICK = `[${hookAttribute('tradeoff-pick')}]`;
const SHAPE = `[${hookAttribute('tradeoff-shape')}]`;
const CURRENT = `[${hookAttribute('tradeoff-current')}]`;
/**
 * An option can be both current and recommended. The recommended rules come later with equal
 * weight, so their border colour and fill win, while the dashes of the current one stay.
 */
const RECOMMENDED = `[${hookAttribute('tradeoff-recommended')}]`;

/** The other ways of a ring chart, each in a colour of its own. */
const OTHERS = ['--hot', '--captain', '--danger', '--fg-2'];
/**
 * With four colours, place 0 gives 4n + 1, so the first and fifth child take --hot, and place 3
 * gives 4n + 4 for the fourth and eighth. A shape and its legend entry match in colour only if
 * they stand at the same place among their siblings. The :where() adds no specificity, so the
 * rules for the current and the recommended option override these.
 */
const otherWays = OTHERS.map(
  (color, place) =>
    `:where(${chart('rings')} :is(${SHAPE}, ${PICK}):nth-child(${OTHERS.length}n + ${place + 1})) { --way: var(${color}); }`,
);

const TABLE = `[${hookAttribute('tradeoff-table')}]`;

/** Draws the chart of a question's options: what the code does now is dashed, what is recommended is lit. */
export const TRADEOFF_RULES = `
${chart('scatter')} {
  display: grid;
  grid-template-columns: auto 1fr;
  gap: 6px 8px;
  max-width: 640px;
  margin-top: var(--space-3);
  color: var(--fg-2);
  font-size: var(--text-sm);
}
${axis('up')} { writing-mode: vertical-rl; rotate: 180deg; text-align: center; }
${axis('up')}::after, ${axis('across')}::after { content: " →"; color: var(--fg-3); }
${axis('across')} { grid-column: 2; text-align: center; }
${PLANE} {
  display: grid;
  grid-template-columns: repeat(3, minmax(0, 1fr));
  gap: 1px;
  border: 1px solid var(--line-1);
  border-radius: var(--radius-m);
  background: var(--line-1);
  overflow: hidden;
}
${CELL} {
  display: flex;
  flex-flow: column;
  align-items: center;
  justify-content: center;
  gap: 4px;
  min-height: 56px;
  padding: 6px;
  background: var(--bg-2);
}
${CELL} > ${PICK} {
  max-width: 100%;
  box-sizing: border-box;
  padding: 3px 9px;
  border: 1px solid var(--line-2);
  border-radius: var(--radius-m);
  background: var(--bg-3);
  color: var(--fg-1);
  line-height: 1.3;
  text-align: center;
}
${CELL} > ${CURRENT} { border-style: dashed; border-color: var(--fg-3); background: none; color: var(--fg-2); }
${CELL} > ${RECOMMENDED} { border-color: var(--accent); background: var(--accent-dim); }

${TABLE} { margin-block: var(--space-3); }

${chart('rings')} { margin-top: var(--space-3); color: var(--fg-2); font-size: var(--text-sm); }
${chart('rings')} > svg { display: block; width: 100%; max-width: 520px; margin: 0 auto; }
${chart('rings')} > svg > g:first-child :is(polygon, path) { fill: none; stroke: var(--line-1); }
${chart('rings')} text { fill: var(--fg-2); font-size: 12px; }
${otherWays.join('\n')}
${chart('rings')} ${CURRENT} { --way: var(--fg-3); }
${chart('rings')} ${RECOMMENDED} { --way: var(--accent); }
${SHAPE} { fill: color-mix(in srgb, var(--way) 12%, transparent); stroke: var(--way); stroke-width: 1.5; stroke-linejoin: round; }
${SHAPE}${CURRENT} { stroke-dasharray: 4 3; }
${chart('rings')} > div { display: flex; flex-wrap: wrap; justify-content: center; gap: 4px var(--space-4); }
${chart('rings')} ${PICK} { color: var(--fg-1); }
${chart('rings')} ${PICK}::before {
  content: "";
  display: inline-block;
  width: 14px;
  margin-inline-end: 6px;
  border-top: 2px solid var(--way);
  vertical-align: 4px;
}
${chart('rings')} ${PICK}${CURRENT}::before { border-top-style: dashed; }
`;
