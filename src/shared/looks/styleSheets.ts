/*
 * Style sheets are put together here as plain strings while the module loads. Token tables from
 * the colour and scale modules become CSS declarations through two helpers at the end; as hoisted
 * functions, these can be called by the constants above them. The sheets lean on each other's
 * custom properties: spacing reads a text size, a line height and a duration, typography reads
 * colours, and effects reads the focus ring. A document that takes one without those it reads is
 * left with unresolved values.
 */
import { BASE_TOKENS, type Base } from './colorTokens.ts';
import { RADII, SPACING, TEXT_SIZES } from './scaleTokens.ts';

/*
 * The design system's style sheets. Every document of the app is drawn with them: windows, panels, card bodies
 * and the phone's. They hold the tokens and the few rules that all documents share, and draw no control.
 */

export const COLORS_SHEET = `${colorScope(':root, [data-theme="dark"]', 'dark')}
${colorScope('[data-theme="light"]', 'light')}`;

/**
 * The registered properties compute to real lengths and stand at 0px until something declares
 * them. Values that the shell writes need their unit even at zero, because a bare 0 makes the
 * `max()` that reads it invalid. The squeeze is split 46 + 14 + 84 = 144, so the shares must keep
 * that sum. In a window 792 px high it is 72px: the top yields 23px, the lane 7px and the floor
 * 42px, which leaves a floor of 96 - 42 = 54px unless notices or panels need more.
 */
export const SPACING_SHEET = `@property --rail-docked-left { syntax: "<length>"; inherits: true; initial-value: 0px; }
@property --rail-docked-right { syntax: "<length>"; inherits: true; initial-value: 0px; }
@property --prompt-floor-base { syntax: "<length>"; inherits: true; initial-value: 0px; }
@property --prompt-floor { syntax: "<length>"; inherits: true; initial-value: 0px; }
:root {
  ${pixels(SPACING)}
  /* The window's own size at the size that everything is drawn at, which vw and vh don't know. */
  --window-zoom: 1;
  --window-width: calc(100vw / var(--window-zoom));
  --window-height: calc(100vh / var(--window-zoom));

  --rail-width: max(300px, var(--window-width) / 5);
  --prompt-height: calc(var(--space-7) + var(--space-1));
  --prompt-radius: calc(var(--prompt-height) / 2);
  --reply-height: calc(var(--text-sm) * var(--leading-body) + 2 * var(--space-2) + 2px);
  --reply-radius: calc(var(--reply-height) / 2);

  /* Written by the shell while it runs. */
  --prompt-rise: 0px;
  --prompt-growth: 0px;
  --last-turn-lane: 0px;
  --prompt-notices: 0px;
  --prompt-panels: 0px;
  --stage-lift-duration: var(--dur-fast);
  --occupied-rail-left: var(--rail-docked-left);
  --occupied-rail-right: var(--rail-docked-right);

  /* What the stage gives up in a window shorter than 864 px: 144 px at most, in fixed shares. */
  --stage-squeeze: clamp(0px, 864px - var(--window-height), 144px);
  --stage-yield-top: calc(var(--stage-squeeze) * 46 / 144);
  --stage-yield-lane: calc(var(--stage-squeeze) * 14 / 144);
  --prompt-floor-base: max(var(--space-9) - var(--stage-squeeze) * 84 / 144, var(--prompt-notices) + 8px);
  --prompt-floor: max(var(--prompt-floor-base), var(--prompt-panels));
}`;

/**
 * The app's face comes first in each stack, so the script fonts only draw characters that it
 * lacks. The stacks resolve on the root, where they are declared: setting `--font-script-ui` on an
 * inner element doesn't change `--font-ui` there. Each `:root:lang()` rule wins over the plain
 * `:root` by specificity. Arabic also needs the `!important` rule, since spacing set directly on
 * an element would bypass the tracking tokens.
 */
export const TYPOGRAPHY_SHEET = `:root {
  --font-ui-face: "Space Grotesk";
  --font-text-face: var(--font-ui-face);
  --font-mono-face: "JetBrains Mono";
  --font-script-ui: system-ui;
  --font-script-mono: ui-monospace;
  --font-ui: var(--font-ui-face), var(--font-script-ui), system-ui, sans-serif;
  --font-text: var(--font-text-face), var(--font-script-ui), system-ui, sans-serif;
  --font-mono: var(--font-mono-face), var(--font-script-mono), ui-monospace, monospace;
  ${pixels(TEXT_SIZES)}
  --leading-tight: 1.15;
  --leading-body: 1.55;
  --tracking-label: 0.09em;
  --tracking-display: -0.02em;
  --weight-light: 300;
  --weight-regular: 400;
  --weight-medium: 500;
  --weight-semibold: 600;
}
:root:lang(zh-Hans) {
  --font-script-ui: "PingFang SC", "Hiragino Sans GB", "Noto Sans CJK SC", "Microsoft YaHei";
  --font-script-mono: "PingFang SC", "Noto Sans Mono CJK SC";
}
:root:lang(zh-Hant) {
  --font-script-ui: "PingFang TC", "Noto Sans CJK TC", "Microsoft JhengHei";
  --font-script-mono: "PingFang TC", "Noto Sans Mono CJK TC";
}
:root:lang(ja) {
  --font-script-ui: "Hiragino Sans", "Hiragino Kaku Gothic ProN", "Noto Sans CJK JP", "Yu Gothic UI";
  --font-script-mono: "Hiragino Sans", "Noto Sans Mono CJK JP";
}
:root:lang(ko) {
  --font-script-ui: "Apple SD Gothic Neo", "Noto Sans CJK KR", "Malgun Gothic";
  --font-script-mono: "Apple SD Gothic Neo", "Noto Sans Mono CJK KR";
}
:root:lang(ar) {
  --font-script-ui: "Geeza Pro", "SF Arabic", "Noto Sans Arabic", "Segoe UI";
  --font-script-mono: "Geeza Pro", "Noto Sans Arabic";
}
/* Tracking spaces out glyphs that are set evenly, and breaks the joins of Arabic letters. */
:root:is(:lang(zh), :lang(ja), :lang(ko), :lang(ar)) {
  --tracking-label: 0em;
  --tracking-display: 0em;
}
:root:lang(ar) body * {
  letter-spacing: 0 !important;
}
body {
  background: var(--bg-0);
  color: var(--text-body);
  font-family: var(--font-ui);
  font-size: var(--text-base);
  line-height: var(--leading-body);
  -webkit-font-smoothing: antialiased;
}
a {
  color: var(--accent);
  text-decoration: none;
}
a:hover {
  color: var(--accent-strong);
}`;

/**
 * Order matters where selectors weigh the same: the light shadows must follow the `:root` ones,
 * and the reduced-motion and forced-colours blocks must follow what they override. `--dur-fade`
 * keeps its 160ms under reduced motion, as do the two waiting times, which move nothing. The
 * scrollbar's thumb shows 10 - 2 × 3 = 4px wide, because its background stops at the transparent
 * border; the hover rule sets `background-color` alone, as the shorthand would reset that
 * clipping.
 */
export const EFFECTS_SHEET = `:root {
  ${pixels(RADII)}
  --blur-overlay: blur(16px);
  --acrylic-blur: none;

  --ease-drift: cubic-bezier(0.25, 0.1, 0.25, 1);
  --ease-out: cubic-bezier(0.32, 0.72, 0, 1);
  --dur-fast: 160ms;
  --dur-med: 360ms;
  --dur-slow: 700ms;
  --dur-fade: 160ms;
  --dur-quick: 200ms;
  --dur-page: 300ms;
  --dur-arrive: 420ms;
  --dur-popover-out: 120ms;
  --dur-summary-out: 100ms;
  --delay-label: 500ms;
  --hold-key-reminder: 5000ms;
  --move-page: 32px;
  --move-arrive: 12px;
  --move-drop: 10px;
  --move-stack: 8px;
  --move-summary: 8px;
  --scale-arrive: 0.98;
  --scale-stack: 0.97;
  --scale-pop: 0.94;
}
:root, [data-theme="dark"] {
  --shadow-1: 0 1px 2px rgba(0, 0, 0, 0.35);
  --shadow-2: 0 8px 30px -12px rgba(0, 0, 0, 0.6);
  --shadow-card: 0 12px 40px -16px rgba(0, 0, 0, 0.65), inset 0 1px 0 rgba(150, 180, 255, 0.06);
  --acrylic-shadow: inset 0 1px 0 rgba(255, 255, 255, 0.1), 0 24px 48px -24px rgba(0, 0, 0, 0.6);
}
[data-theme="light"] {
  --shadow-1: 0 1px 2px rgba(20, 30, 60, 0.1);
  --shadow-2: 0 8px 30px -12px rgba(20, 30, 60, 0.18);
  --shadow-card: 0 12px 40px -16px rgba(20, 30, 60, 0.22);
  --acrylic-shadow: inset 0 1px 0 rgba(255, 255, 255, 0.9), 0 12px 32px -12px rgba(20, 30, 60, 0.28),
    0 2px 8px -2px rgba(20, 30, 60, 0.1);
}
/* Only what is pure opacity may still take time. */
@media (prefers-reduced-motion: reduce) {
  :root {
    --dur-fast: 0ms;
    --dur-med: 0ms;
    --dur-slow: 0ms;
    --dur-quick: 0ms;
    --dur-page: 0ms;
    --dur-arrive: 0ms;
    --dur-popover-out: 0ms;
    --dur-summary-out: 0ms;
  }
}
:focus-visible {
  outline: none;
  box-shadow: var(--focus-ring);
}
/* A bar for scrolling is its thumb alone. */
::-webkit-scrollbar {
  width: 10px;
  height: 10px;
}
::-webkit-scrollbar-thumb {
  border: 3px solid transparent;
  border-radius: 5px;
  background: var(--line-2) padding-box;
}
::-webkit-scrollbar-thumb:hover {
  background-color: var(--fg-3);
}
::-webkit-scrollbar-corner {
  background: none;
}
/* Shadows aren't drawn where the person's system chooses every colour. */
@media (forced-colors: active) {
  :focus-visible {
    outline: 2px solid Highlight;
  }
}`;

/**
 * The keyframes name only their start, so each element ends at its own style. The disclosure's
 * transition stands on the open state alone, which makes closing immediate. With `--dur-fast` at
 * 0ms under reduced motion, all of these show their end state at once.
 */
export const REVEALS_SHEET = `@keyframes in-place-drift {
  from { opacity: 0; transform: translateY(-4px); }
}
@keyframes in-place-fade {
  from { opacity: 0; }
}
[data-in-place-reveal="drift"] {
  animation: in-place-drift var(--dur-fast) var(--ease-out);
}
[data-in-place-reveal="fade"] {
  animation: in-place-fade var(--dur-fast) var(--ease-out);
}
/* A native disclosure moves only when it opens: what is open from the start has nothing to move from. */
details:not([open])::details-content {
  opacity: 0;
  transform: translateY(-4px);
  visibility: hidden;
}
details[open]::details-content {
  transition: opacity var(--dur-fast) var(--ease-out), transform var(--dur-fast) var(--ease-out),
    visibility var(--dur-fast);
}`;

/**
 * The names that say what a colour is for stand in each scope, so that they read that scope's colours; so do the
 * rings and glows made of them.
 */
function colorScope(selector: string, base: Base): string {
  const colors = Object.entries(BASE_TOKENS[base]).map(([name, value]) => `${name}: ${value};`);
  // `base` is both the key of the token table and the CSS keyword for `color-scheme`, which native
  // controls follow. A `var()` resolves on the element that declares it and is inherited as a
  // finished value, so aliases on the root alone would give a light element inside a dark page the
  // dark colours. Replacing `--fg-2` on a scope's own element moves `--text-muted` with it.
  return `${selector} {
  color-scheme: ${base};
  ${colors.join('\n  ')}
  --surface-card: var(--bg-2);
  --surface-input: var(--bg-1);
  --text-body: var(--fg-1);
  --text-muted: var(--fg-2);
  --text-faint: var(--fg-3);
  --focus-ring: 0 0 0 1px var(--line-2), 0 0 24px -6px var(--accent-glow);
  --focus-ring-inset: inset 0 0 0 1px var(--line-2), inset 0 0 24px -6px var(--accent-glow);
  --glow-accent: 0 0 32px -8px var(--accent-glow);
  --acrylic-bg: var(--bg-2);
  --acrylic-border: var(--line-1);
}`;
}

/**
 * Turns { '--space-1': 4 } into `--space-1: 4px;`, one declaration to a line in the scale's own
 * order. Every number gets the unit, so ratios such as line heights and weights can't come through
 * here and are written out in their sheet.
 */
function pixels(scale: Readonly<Record<string, number>>): string {
  return Object.entries(scale)
    .map(([name, px]) => `${name}: ${px}px;`)
    .join('\n  ');
}
