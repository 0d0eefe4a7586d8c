export interface Size {
  readonly width: number;
  readonly height: number;
}

/** A place marked on a picture, in the picture's own pixels. */
export interface PictureBox extends Size {
  readonly x: number;
  readonly y: number;
}

/** The box that marking a place with the keys begins with: a quarter of each side, in the middle. */
export function middleBox({ width, height }: Size): PictureBox {
  const box = { width: Math.max(1, Math.round(width / 4)), height: Math.max(1, Math.round(height / 4)) };
  return { x: Math.round((width - box.width) / 2), y: Math.round((height - box.height) / 2), ...box };
}

/** How far one press of an arrow key moves or sizes the box. */
export function keyStep({ width, height }: Size): number {
  return Math.max(1, Math.round(Math.max(width, height) / 100));
}

export function movedBox(picture: Size, box: PictureBox, right: number, down: number): PictureBox {
  return {
    ...box,
    x: within(box.x + right, 0, picture.width - box.width),
    y: within(box.y + down, 0, picture.height - box.height),
  };
}

/** The box with its right and bottom edges moved; its top left corner stays. */
export function sizedBox(picture: Size, box: PictureBox, wider: number, taller: number): PictureBox {
  return {
    ...box,
    width: within(box.width + wider, 1, picture.width - box.x),
    height: within(box.height + taller, 1, picture.height - box.y),
  };
}

function within(value: number, least: number, most: number): number {
  return Math.max(least, Math.min(value, most));
}
