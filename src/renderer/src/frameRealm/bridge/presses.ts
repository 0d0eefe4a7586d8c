import { hookAttribute, hookAttributes, hookSelector } from '../../../../shared/codeNames.ts';
import { TYPING_CONTROL_SELECTOR } from '../../../../shared/keyboard/typingControls.ts';
import { wordsRange } from './annotation.ts';
import { hear, tell } from './channel.ts';
import { focusOn } from './keyboard.ts';

const PLAY = `[${hookAttribute('play')}]`;
const LIT_MS = 1_600;

/** Takes the person's own presses on links and on words to begin a message with. A script's presses do nothing. */
addEventListener('click', (event) => {
  const pressed = event.target instanceof Element ? event.target : null;
  const link = pressed?.closest('a[href], area[href]');
  if (link) event.preventDefault();
  if (!event.isTrusted) return;
  const draft = pressed?.closest(`button${hookSelector('draft')}`);
  const words = hookAttributes('draft')
    .map((name) => draft?.getAttribute(name))
    .find(Boolean);
  if (words) tell({ type: 'draft', words });
  const recording = pressed?.closest(PLAY)?.closest(hookSelector('demo'));
  const src = hookAttributes('demo')
    .map((name) => recording?.getAttribute(name))
    .find(Boolean);
  if (src) tell({ type: 'demo', src });
  const href = link?.getAttribute('href');
  if (!href) return;
  if (href.startsWith('#'))
    document.getElementById(decoded(href.slice(1)))?.scrollIntoView({ behavior: 'smooth' });
  else tell({ type: 'link', href });
});

/** The window keeps what is under the pointer in its place for as long as a press lasts. */
for (const [type, pressed] of [
  ['pointerdown', true],
  ['pointerup', false],
  ['pointercancel', false],
] as const) {
  addEventListener(type, ({ isTrusted }) => isTrusted && tell({ type: 'pointer', pressed }), true);
}

/** A key that types nothing here may be one of the app's. */
addEventListener('keydown', (event) => {
  if (!event.isTrusted || event.defaultPrevented) return;
  const focused = document.activeElement;
  if (event.key !== 'Escape' && focused?.matches(TYPING_CONTROL_SELECTOR)) return;
  const { key, code, metaKey: meta, ctrlKey: ctrl, altKey: alt, shiftKey: shift, repeat } = event;
  const press = { key, code, meta, ctrl, alt, shift, repeat, composing: event.isComposing };
  tell({ type: 'key', press });
});

hear('move', ({ key }) => {
  const target = document.activeElement ?? document.body;
  target.dispatchEvent(new KeyboardEvent('keydown', { key, code: key, bubbles: true, cancelable: true }));
});

/** Shows a part of the body, and lights it for a moment. */
hear('reveal', ({ seq, start, keyboard, span }) => {
  const part = document.querySelector<HTMLElement>(hookSelector('target', String(start)));
  tell({ type: 'revealed', seq, found: part !== null });
  if (!part) return;
  for (let fold = part.closest('details'); fold; fold = fold.parentElement?.closest('details') ?? null) {
    fold.open = true;
  }
  const words = span && wordsRange({ start, span });
  const at = words?.startContainer.parentElement ?? part;
  at.scrollIntoView({ block: 'center', behavior: 'smooth' });
  if (keyboard) {
    part.tabIndex = -1;
    focusOn(part);
  }
  part.setAttribute('data-amx-lit', '');
  setTimeout(() => part.removeAttribute('data-amx-lit'), LIT_MS);
});

function decoded(fragment: string): string {
  try {
    return decodeURIComponent(fragment);
  } catch {
    return fragment;
  }
}
