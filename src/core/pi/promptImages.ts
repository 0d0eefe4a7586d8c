import type { ImageContent } from '@earendil-works/pi-ai';
import type { PromptPicture } from '../session/contract.ts';

/** A prompt's pictures as the runtime takes them. */
export function imagesOf(pictures: readonly PromptPicture[] = []): ImageContent[] {
  return pictures.map(({ mimeType, data }) => ({ type: 'image', mimeType, data }));
}
