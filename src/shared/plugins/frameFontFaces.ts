import { TYPEFACES_SHEET } from '../looks/typefaces.ts';
import { frameFontUrl } from './frameAddresses.ts';

const FONT_ADDRESS = /url\(\s*(["']?)\.\.\/assets\/fonts\/([\w.-]+)\1\s*\)/g;

/** The app's typefaces as a frame loads them, or another sheet of faces from the same folder. */
export function frameFontFaces(sheet: string = TYPEFACES_SHEET): string {
  return sheet.replace(FONT_ADDRESS, (_, _quote, file: string) => `url(${frameFontUrl(file)})`);
}
