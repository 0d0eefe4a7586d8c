import { TYPEFACE_FILES, type TypefaceFile } from '../../../../shared/looks/typefaces.ts';
import { toBase64 } from '../../attachments/base64.ts';

/** Each file is read once a window, also one that can't be read. */
const faces = new Map<string, Promise<string | undefined>>();

/** A typeface of the app's as a "data:" address, which a picture may carry; nothing for a file that isn't the app's. */
export async function cardFace(file: string): Promise<string | undefined> {
  if (!TYPEFACE_FILES.some((face) => face.file === file)) return undefined;
  const read = faces.get(file) ?? readFace(file).catch(() => undefined);
  faces.set(file, read);
  return read;
}

/** The rules of the typefaces that a drawing's words are in. */
export async function facesOf(drawing: string): Promise<string> {
  const used = TYPEFACE_FILES.filter(({ family }) => drawing.includes(family));
  const rules = await Promise.all(used.map(ruleOf));
  return rules.join('');
}

async function ruleOf({ file, family, style, range }: TypefaceFile): Promise<string> {
  const address = await cardFace(file);
  if (address === undefined) return '';
  return `@font-face{font-family:"${family}";font-style:${style};font-weight:300 700;src:url(${address}) format("woff2");unicode-range:${range}}`;
}

async function readFace(file: string): Promise<string | undefined> {
  const answer = await fetch(`fonts/${file}`);
  if (!answer.ok) return undefined;
  const bytes = new Uint8Array(await answer.arrayBuffer());
  return `data:font/woff2;base64,${toBase64(bytes)}`;
}
