/** Gives a part of the body the keyboard, as soon as the window has given it to the frame. */
export function focusOn(part: HTMLElement): void {
  const take = () => part.focus({ preventScroll: true });
  if (document.hasFocus()) take();
  else addEventListener('focus', take, { once: true });
}
