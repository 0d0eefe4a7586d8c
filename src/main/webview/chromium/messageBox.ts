/*
 * Turns a message box into a `data:` address that holds the whole page, and reads the person's
 * answer from the address that the page asks for next. The form submits by GET, so pressing the
 * second button leads to the answer address with `?press=1`, and `pressedButton` takes the 1 out
 * again. Page and reader agree through the shared address and field name. `fitToMessage` works on
 * the open window, since the height of the text is known only once it is laid out.
 */
import { z } from 'zod';
import { webviewCloseMessage } from '../../../shared/i18n/messages.ts';
import type { MessageBox } from '../webview.ts';
import type { ChromiumWindow } from './window.ts';

export const MESSAGE_BOX_SIZE = { width: 460, height: 180 } as const;
/**
 * `.invalid` is a reserved name that resolves nowhere, so no real site can be mistaken for an
 * answer.
 */
const ANSWER_ADDRESS = 'https://answer.invalid/';
const ANSWER_FIELD = 'press';
const MARKS = { info: 'i', question: '?', warning: '!', error: '×' } as const;

/** The box as a page that needs no script: a press sends a form, whose address names the button. */
export function messageBoxPage(box: MessageBox): string {
  // An empty list counts as none, so the box has at least one button to press.
  const labels = box.buttons?.length ? box.buttons : [webviewCloseMessage()];
  const buttons = labels.map((label, index) => {
    const first = index === (box.defaultButton ?? 0) ? ' autofocus' : '';
    // The index is sent, not the label, so two buttons with the same words stay apart.
    return `<button name="${ANSWER_FIELD}" value="${index}"${first}>${escaped(label)}</button>`;
  });
  const page = `<!doctype html><meta charset="utf-8"><title>${escaped(box.title)}</title><style>${STYLE}</style>
<form action="${ANSWER_ADDRESS}"><i class="${box.type}">${MARKS[box.type]}</i>
<main><h1>${escaped(box.message)}</h1>${box.detail ? `<p>${escaped(box.detail)}</p>` : ''}</main>
<footer>${buttons.join('')}</footer></form>`;
  // Unencoded, the first `#` of a colour in the style would end the page and begin a fragment.
  return `data:text/html;charset=utf-8,${encodeURIComponent(page)}`;
}

/** Which button sent the form, or null for an address that is no answer. */
export function pressedButton(address: string): number | null {
  if (!address.startsWith(ANSWER_ADDRESS)) return null;
  return Number(new URL(address).searchParams.get(ANSWER_FIELD));
}

/** Makes the box as high as its words and puts it in the middle of the screen. */
export async function fitToMessage(window: ChromiumWindow): Promise<void> {
  // The window's frame is added to the form: a form of 150 in a window that is 180 high outside
  // and 148 inside gives 182.
  const measured = await window.evaluate(`new Promise((resolve) => {
    const measure = () => resolve({
      height: document.querySelector('form').offsetHeight + outerHeight - innerHeight,
      left: (screen.availWidth - outerWidth) / 2,
    });
    if (document.readyState === 'complete') measure();
    else addEventListener('load', measure);
  })`);
  const { height, left } = z.object({ height: z.number(), left: z.number() }).parse(measured);
  const { width } = MESSAGE_BOX_SIZE;
  await window.setBounds({ width, height, left: Math.round(left), top: height });
}

/**
 * One pass replaces all four characters, so the `&` of a new reference isn't escaped again.
 */
function escaped(text: string): string {
  return text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);
}

const STYLE = `
:root { color-scheme: light dark; font: 14px/1.45 system-ui, sans-serif; }
body { margin: 0; }
form { display: grid; grid-template-columns: auto 1fr; gap: 4px 16px; padding: 24px; }
i { display: grid; place-items: center; width: 32px; height: 32px; border-radius: 50%; color: #fff;
  background: #4a6fa5; font: 600 18px/1 system-ui, sans-serif; }
i.warning { background: #b7791f; }
i.error { background: #b83232; }
main { overflow-wrap: anywhere; white-space: pre-line; }
h1 { margin: 4px 0 0; font-size: 15px; }
p { margin: 8px 0 0; opacity: .8; }
footer { grid-column: 1 / -1; display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; padding-top: 16px; }
button { min-width: 80px; padding: 6px 14px; border: 1px solid color-mix(in srgb, currentcolor 35%, transparent);
  border-radius: 6px; background: transparent; color: inherit; font: inherit; }
button:focus { outline: none; border-color: #4a6fa5; background: #4a6fa5; color: #fff; }
`;
