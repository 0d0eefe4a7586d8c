import {
  welcomeActivity,
  welcomeCard,
  welcomeMessageBox,
  welcomeSteerwright,
  welcomeTasks,
} from '../i18n/messages.ts';

/** The drawing's own size; everything in it is placed in these pixels. */
export const PICTURE = { width: 960, height: 300 } as const;

/** Where a label stands: its middle, and the side of the square that its words have. */
export interface LabelPlace {
  readonly x: number;
  readonly y: number;
  readonly size: number;
}

/** A part of the window as the picture shows it. */
export interface PicturePart {
  readonly drawing: string;
  readonly label: () => string;
  readonly place: LabelPlace;
}

const lines = (x: number, y: number, widths: readonly number[], gap = 22) =>
  widths
    .map((width, row) => `<rect x="${x}" y="${y + row * gap}" width="${width}" height="6" rx="3"/>`)
    .join('');
const box = (x: number, y: number, width: number, height: number, radius: number) =>
  `<rect class="part" x="${x}" y="${y}" width="${width}" height="${height}" rx="${radius}"/>`;

export const STEERWRIGHT: PicturePart = {
  drawing:
    '<path class="mark" d="M480 14l24 14v28l-24 14-24-14v-28z"/><path class="needle" d="M480 27l6 26-6-4-6 4z"/>',
  label: welcomeSteerwright,
  place: { x: 480, y: 86, size: 240 },
};
export const CARD: PicturePart = {
  drawing: `${box(310, 106, 340, 112, 14)}${lines(332, 124, [140])}<rect class="press" x="332" y="192" width="64" height="14" rx="5"/>`,
  label: welcomeCard,
  place: { x: 480, y: 160, size: 160 },
};
export const MESSAGE_BOX: PicturePart = {
  drawing: `${box(310, 238, 340, 42, 21)}<circle class="press" cx="629" cy="259" r="10"/>`,
  label: welcomeMessageBox,
  place: { x: 470, y: 259, size: 200 },
};
export const TASKS: PicturePart = {
  drawing: `${box(700, 20, 236, 260, 14)}${lines(724, 90, [160, 188, 120, 172, 140], 36)}`,
  label: welcomeTasks,
  place: { x: 818, y: 54, size: 150 },
};
export const ACTIVITY: PicturePart = {
  drawing: `${box(24, 20, 236, 260, 14)}${lines(48, 90, [188, 140, 176, 110, 184], 36)}`,
  label: welcomeActivity,
  place: { x: 142, y: 54, size: 150 },
};

/** A label's box over the picture, however large that is drawn. */
export function placeStyle({ x, y, size }: LabelPlace): string {
  const share = (length: number, of: number) => `${Math.round((length / of) * 10_000) / 100}%`;
  return [
    `left: ${share(x - size / 2, PICTURE.width)}`,
    `top: ${share(y - size / 2, PICTURE.height)}`,
    `width: ${share(size, PICTURE.width)}`,
    'aspect-ratio: 1',
  ].join('; ');
}
