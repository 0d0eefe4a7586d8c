const VIEWER = '[data-picture-viewer]';

/** Asks the open viewer to save its picture. */
export const SAVE_PICTURE_EVENT = 'save-picture';

export function askToSavePicture(): void {
  document.querySelector(VIEWER)?.dispatchEvent(new CustomEvent(SAVE_PICTURE_EVENT));
}
