import { hear, tell } from './channel.ts';

/** A typeface or picture that doesn't come is not waited for. */
const SETTLE_LIMIT_MS = 400;
/** How often a body may grow because its frame did. */
const ECHOES_MAX = 3;

let initialized = false;
let told = { height: -1, width: -1 };
let viewport = 0;
let echoes = 0;

/** Tells the window how tall the document is, now and whenever that changes. */
export function followSize(): void {
  const sizes = new ResizeObserver(report);
  sizes.observe(document.body);
  addEventListener('resize', report);
  // What the person or a script changes may make it taller again; only its own frame's height may not, for ever.
  const forget = () => {
    echoes = 0;
  };
  new MutationObserver(forget).observe(document.body, {
    childList: true,
    subtree: true,
    characterData: true,
  });
  for (const type of ['click', 'input', 'load', 'toggle']) addEventListener(type, forget, true);
  void settled().then(() => {
    initialized = true;
    told = { height: -1, width: -1 };
    report();
  });
}

function report(): void {
  const { height } = document.body.getBoundingClientRect();
  const width = innerWidth;
  if (height === told.height && width === told.width) return;
  const grewWithFrame = width === told.width && height > told.height && innerHeight !== viewport;
  viewport = innerHeight;
  echoes = grewWithFrame ? echoes + 1 : echoes;
  if (echoes > ECHOES_MAX) return;
  told = { height, width };
  const live = [...document.querySelectorAll('body script:not([type])')].length > 0;
  tell({ type: 'resize', height, width, initialized, live });
}

/** Resolves once the typefaces and pictures that the body shows are there. */
async function settled(): Promise<void> {
  // Only what has been laid out asks for its typefaces.
  document.body.getBoundingClientRect();
  const pictures = [...document.images].map((picture) => picture.decode().catch(() => {}));
  const limit = new Promise((resolve) => setTimeout(resolve, SETTLE_LIMIT_MS));
  await Promise.race([Promise.all([document.fonts.ready, ...pictures]), limit]);
}

hear('held', ({ held }) => document.documentElement.toggleAttribute('data-amx-held', held));
