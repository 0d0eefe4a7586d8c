/** A picture of a card's body, as far as it matters to a viewer. */
export interface BodyPicture {
  readonly src: string;
  /** A diagram drawn by the body rather than a picture file. */
  readonly drawing?: boolean;
  /** Its body has it shown as a picture, also where drawings are controls. */
  readonly asked?: boolean | undefined;
}

const VIEWABLE = /^(?:app-frame:\/\/images\/|data:image\/|blob:)/;

/** The pictures a viewer pages through, with the place of the one that was pressed; nothing when that one is none. */
export function viewablePictures<Picture extends BodyPicture>(
  pressed: number,
  pictures: readonly Picture[],
  drawingsCount = true,
): { readonly index: number; readonly pictures: readonly Picture[] } | undefined {
  const counts = ({ src, drawing, asked }: Picture) =>
    VIEWABLE.test(src) && (drawingsCount || !drawing || asked === true);
  const picture = pictures[pressed];
  if (picture === undefined || !counts(picture)) return undefined;
  return { index: pictures.slice(0, pressed).filter(counts).length, pictures: pictures.filter(counts) };
}
