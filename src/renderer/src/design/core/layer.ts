/**
 * Where what floats above an element is drawn: the modal dialog that the element is in, since everything outside it
 * is out of reach, else the page.
 */
export function layerOf(element: Element | null): Element {
  return element?.closest('dialog') ?? document.body;
}
