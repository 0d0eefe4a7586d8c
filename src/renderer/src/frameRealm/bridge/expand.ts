import { hookAttribute, hookSelector } from '../../../../shared/codeNames.ts';
import { hear, tell } from './channel.ts';

const EXPANDED = hookAttribute('expanded');
const SWITCH = hookAttribute('expand-switch');

/** The part that fills the window, or has asked to. */
let part: HTMLElement | undefined;
let labels: { readonly more: string; readonly less: string } | undefined;

/** Each part that may fill the window gets a switch for that, once the window says that it lets parts do so. */
hear('caps', ({ expand }) => {
  if (!expand || labels) return;
  labels = expand;
  for (const each of document.querySelectorAll<HTMLElement>(hookSelector('expand'))) {
    each.prepend(switchOf(each));
  }
});

hear('expanded', ({ expanded }) => {
  part?.toggleAttribute(EXPANDED, expanded);
  document.documentElement.toggleAttribute(EXPANDED, expanded);
  const pressed = part?.querySelector(`:scope > [${SWITCH}]`);
  if (labels && pressed) pressed.ariaLabel = expanded ? labels.less : labels.more;
  if (!expanded) part?.scrollIntoView({ block: 'nearest' });
});

/** What the part's own switch does. The window looks whether the person pressed something. */
export function expand(element: Element): void {
  const owner = element.closest<HTMLElement>(hookSelector('expand'));
  if (!owner?.querySelector(`:scope > [${SWITCH}]`)) return;
  part = owner;
  tell({ type: 'expand', expanded: !owner.hasAttribute(EXPANDED) });
}

function switchOf(owner: HTMLElement): HTMLButtonElement {
  const made = document.createElement('button');
  made.type = 'button';
  made.setAttribute(SWITCH, '');
  made.ariaLabel = labels?.more ?? '';
  made.addEventListener('click', (event) => {
    if (event.isTrusted) expand(owner);
  });
  return made;
}
