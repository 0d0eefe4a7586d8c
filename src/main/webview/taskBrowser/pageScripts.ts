// What runs inside a page for the app: each a function's own text, with nothing from outside it.

/** Called on a field, or on whatever else holds text that can be edited. */
export const SELECT_ALL = `function () {
  if (typeof this.select === 'function') return this.select();
  const range = document.createRange();
  range.selectNodeContents(this);
  const selection = getSelection();
  selection.removeAllRanges();
  selection.addRange(range);
}`;

/** Called on a list with the text of the option to choose, and on a field whose value no keyboard types in one go. */
export const CHOOSE = `function (wanted) {
  const tell = () => {
    for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true }));
    return { kind: 'chosen' };
  };
  const examples = {
    ...{ date: '2026-12-31', time: '23:59', 'datetime-local': '2026-12-31T23:59', month: '2026-12', week: '2026-W52' },
    ...{ color: '#ff8800', range: this.max || '100' },
  };
  const example = this instanceof HTMLInputElement ? examples[this.type] : undefined;
  if (example !== undefined) {
    const before = this.value;
    const set = (value) => Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value').set.call(this, value);
    this.focus();
    set(wanted);
    if (this.value === wanted.toLowerCase() || this.value === wanted) return tell();
    set(before);
    return { kind: 'malformed', example };
  }
  if (!(this instanceof HTMLSelectElement)) {
    const isPressed = this instanceof HTMLInputElement && /^(?:checkbox|radio|button|submit|reset|image|file)$/.test(this.type);
    const isOther = (this instanceof HTMLButtonElement || this instanceof HTMLAnchorElement) && !this.isContentEditable;
    return { kind: isPressed || isOther || this.readOnly === true || this.disabled === true ? 'takes-no-text' : 'not-a-list' };
  }
  if (this.multiple && wanted === '') {
    for (const option of this.options) option.selected = false;
    return tell();
  }
  const plain = (text) => text.replace(/\\s+/g, ' ').trim();
  const options = [...this.options];
  const same = (change) => options.find(({ text }) => change(plain(text)) === change(plain(wanted)));
  const option = same((text) => text) ?? same((text) => text.toLowerCase());
  if (!option || option.disabled) return { kind: 'no-match', options: options.map(({ text }) => plain(text)) };
  this.focus();
  if (this.multiple) option.selected = true;
  else this.selectedIndex = option.index;
  return tell();
}`;

/** Whether an element stands on the page and is drawn nowhere. */
export const IS_HIDDEN = `function () {
  const element = this instanceof Element ? this : this.parentElement;
  return Boolean(element?.isConnected) && element.getClientRects().length === 0;
}`;

/**
 * Called on an element with a point of the window: whether a click there goes to something that lies over it. Its label, and
 * what belongs to the same link or button, do as it does.
 */
export const IS_COVERED = `function (x, y) {
  const isUnder = (element, x, y) => {
    const isIn = ({ left, right, top, bottom }) => x >= left && x <= right && y >= top && y <= bottom;
    if (![...element.getClientRects()].some(isIn)) return false;
    let hit = element.ownerDocument.elementFromPoint(x, y);
    for (let root = hit?.shadowRoot; root; root = hit.shadowRoot) {
      const inner = root.elementFromPoint(x, y);
      if (inner?.getRootNode() !== root) break;
      hit = inner;
    }
    if (!hit || hit.contains(element)) return false;
    if (hit.closest('label')?.control === element || element.control === hit) return false;
    if (element.closest('a, button, label, summary')?.contains(hit)) return false;
    for (let node = hit; node; node = node.assignedSlot ?? node.parentNode ?? node.host) if (node === element) return false;
    return true;
  };
  const frames = [];
  for (let view = this.ownerDocument.defaultView; view?.frameElement; view = view.parent) frames.unshift(view.frameElement);
  for (const frame of frames) {
    if (isUnder(frame, x, y)) return true;
    const { left, top } = frame.getBoundingClientRect();
    x -= left + frame.clientLeft;
    y -= top + frame.clientTop;
  }
  return isUnder(this.nodeType === 1 ? this : this.parentElement, x, y);
}`;

/**
 * Readies the page to tell when the wheel has moved it: answers whether it will move at all. The second one is the promise
 * of that end.
 */
export const AWAIT_SCROLL = (down: boolean, limit: number): string => `(() => {
  const moves = (element) => {
    const room = element.scrollHeight - element.clientHeight;
    const shown = element === document.scrollingElement || /auto|scroll/.test(getComputedStyle(element).overflowY);
    return shown && room > 1 && (${down} ? element.scrollTop < room - 1 : element.scrollTop > 0);
  };
  let element = document.elementFromPoint(innerWidth / 2, innerHeight / 2) ?? document.scrollingElement;
  const isFrame = element?.tagName === 'IFRAME';
  while (element && !moves(element)) element = element.parentElement;
  if (!element && !isFrame) return false;
  globalThis.scrolled = new Promise((resolve) => {
    document.addEventListener('scrollend', resolve, { once: true, capture: true });
    setTimeout(resolve, ${limit});
  });
  return true;
})()`;
export const SCROLL_ENDED = 'globalThis.scrolled';

/** Resolves once the page has drawn what it was just told. */
export const NEXT_FRAME = 'new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))';

interface Retouch {
  readonly png: string;
  readonly crop: { readonly x: number; readonly y: number; readonly width: number; readonly height: number };
  readonly covered: readonly Retouch['crop'][];
}

/** Cuts a picture to size and paints over parts of it; answers the new one as base64. */
export const RETOUCH = ({ png, crop, covered }: Retouch): string => `(async () => {
  const bytes = Uint8Array.from(atob('${png}'), (character) => character.charCodeAt(0));
  const picture = await createImageBitmap(new Blob([bytes], { type: 'image/png' }));
  const { x, y, width, height } = ${JSON.stringify(crop)};
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d');
  context.drawImage(picture, -x, -y);
  context.fillStyle = '#808080';
  for (const box of ${JSON.stringify(covered)}) context.fillRect(box.x - x, box.y - y, box.width, box.height);
  const made = new Uint8Array(await (await canvas.convertToBlob({ type: 'image/png' })).arrayBuffer());
  let text = '';
  for (let at = 0; at < made.length; at += 8192) text += String.fromCharCode(...made.subarray(at, at + 8192));
  return btoa(text);
})()`;
