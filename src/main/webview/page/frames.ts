import { servedAddress } from './addresses.ts';
import { servedMarkup } from './markup.ts';

interface Frame {
  src: string;
  srcdoc: string;
  removeAttribute(name: 'src' | 'srcdoc'): void;
}

/**
 * The one way in which a page gives a frame its document: by an address on one of the app's own schemes, or
 * by its markup. Setting `src` or `srcdoc` past it leaves the frame empty, since the browser knows no such scheme.
 */
export function showInFrame(
  frame: Frame,
  shown: { readonly address: string } | { readonly markup: string },
): void {
  if ('address' in shown) {
    frame.removeAttribute('srcdoc');
    frame.src = servedAddress(shown.address);
  } else {
    frame.removeAttribute('src');
    frame.srcdoc = servedMarkup(shown.markup);
  }
}
