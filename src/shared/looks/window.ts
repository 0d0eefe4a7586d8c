import { CARD_WIDTHS, type CardWidth } from '../cards/card.ts';

/** In pixels; the widest card takes what the stage has, up to this. */
export const CARD_WIDTH_PX = { regular: 560, wide: 800, full: 1040 } as const satisfies Readonly<
  Record<CardWidth, number>
>;

/** How wide a card asks to be; one that names no width is wide. */
export function cardWidthPx(width: CardWidth = 'wide'): number {
  return CARD_WIDTH_PX[width];
}

export function widerCardWidth(one: CardWidth, other: CardWidth = one): CardWidth {
  return CARD_WIDTHS.indexOf(other) > CARD_WIDTHS.indexOf(one) ? other : one;
}

/** Whether the system's own material shows through the window. */
export type WindowMaterial = 'translucent' | 'opaque';

const MATERIAL_ARGUMENT = '--zw-window-material=';

/** How the program tells a window's page script about the material. */
export function windowMaterialArgument(material: WindowMaterial): string {
  return MATERIAL_ARGUMENT + material;
}

// Waits for the app on a Mac.
export function windowMaterialFromArgv(argv: readonly string[]): WindowMaterial {
  return argv.includes(windowMaterialArgument('translucent')) ? 'translucent' : 'opaque';
}

/** Asks the window's page, in its address, to be the cards' own window. */
export const CARDS_PAGE = 'cards';
/** Stands on the root of the page that is it. */
export const CARD_OVERLAY_ATTRIBUTE = 'data-card-overlay';
