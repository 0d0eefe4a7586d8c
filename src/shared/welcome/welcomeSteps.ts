/** How the welcome looks. Until its script has run, every part shows. */
export const WELCOME_STYLE = `
.welcome { display: grid; gap: var(--space-3); }
.picture { position: relative; border: 1px solid var(--line-1); border-radius: var(--radius-m); background: var(--bg-0); overflow: hidden; }
.picture svg { display: block; width: 100%; fill: var(--line-2); }
.part { fill: var(--bg-2); stroke: var(--line-2); }
.press { fill: var(--accent); }
.mark { fill: none; stroke: var(--wire-accent); stroke-width: 2; stroke-linejoin: round; }
.needle { fill: var(--fg-1); }
.label { position: absolute; display: grid; place-items: center; font-size: var(--text-sm); font-weight: var(--weight-medium); line-height: 1.2; text-align: center; pointer-events: none; }
.says { margin: 0; }
.picture [data-chapter] { transition: opacity var(--dur-med) var(--ease-out); }
[data-stepped] .picture [data-later] { opacity: 0.3; }
[data-stepped] .label[data-later] { opacity: 0; }
[data-stepped] .picture [data-earlier] { opacity: 0.55; }
[data-stepped] .words { display: grid; }
[data-stepped] .says { grid-area: 1 / 1; }
[data-stepped] .says:is([data-later], [data-earlier]) { visibility: hidden; }
.steps { display: flex; align-items: center; gap: var(--space-2); max-width: 520px; }
.steps[hidden] { display: none; }
.steps i { width: 7px; height: 7px; box-sizing: border-box; border: 1px solid var(--line-2); border-radius: 50%; }
.steps i[data-now] { border-color: var(--accent); background: var(--accent); }
.count { margin-inline-end: auto; color: var(--fg-3); font-family: var(--font-mono); font-size: var(--text-xs); }
.steps button[disabled] { opacity: 0.45; }
.starters { display: flex; flex-wrap: wrap; align-items: center; gap: var(--space-2); padding-top: var(--space-3); border-top: 1px solid var(--line-1); }
.starters span { color: var(--fg-2); font-size: var(--text-sm); }
`;

/** Shows the parts one chapter at a time. */
export const WELCOME_SCRIPT = `
const root = document.querySelector('.welcome');
const steps = root.querySelector('.steps');
const [back, next] = steps.querySelectorAll('button');
const last = steps.querySelectorAll('i').length - 1;
let chapter = 0;
const show = () => {
  for (const part of root.querySelectorAll('[data-chapter]')) {
    part.toggleAttribute('data-later', part.dataset.chapter > chapter);
    part.toggleAttribute('data-earlier', part.dataset.chapter < chapter);
  }
  steps.querySelectorAll('i').forEach((ring, place) => ring.toggleAttribute('data-now', place === chapter));
  steps.querySelector('.count').textContent = chapter + 1 + ' / ' + (last + 1);
  back.disabled = chapter === 0;
  next.disabled = chapter === last;
};
steps.addEventListener('click', ({ target }) => {
  const step = { back: -1, next: 1 }[target.dataset.step];
  if (!step) return;
  chapter = Math.max(0, Math.min(last, chapter + step));
  show();
  if (target.disabled) (target === next ? back : next).focus();
});
root.dataset.stepped = '';
steps.hidden = false;
show();
`;
