/** Tells the stage of a press in a body, whose own events never leave its frame. */
export const POINTER_IN_BODY = 'pointer-in-body';

export function pointerInBody(pressed: boolean): CustomEvent<boolean> {
  return new CustomEvent(POINTER_IN_BODY, { bubbles: true, detail: pressed });
}
