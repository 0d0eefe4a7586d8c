import type { CardNote } from '../../../../shared/cards/notes.ts';
import type { Slice } from '../slice.ts';

/** A picture that the viewer shows. */
export interface ViewedPicture {
  readonly src: string;
  readonly alt: string;
  /** A drawing of the body's own rather than a picture file. */
  readonly drawing?: boolean;
  /** The part of the card that it belongs to, which a note on one of its places names. */
  readonly part?: Pick<CardNote, 'start' | 'key' | 'kind'> | undefined;
}

/** A recording that the viewer plays. */
export interface ViewedRecording {
  readonly src: string;
  readonly poster: string;
  readonly kind: 'mp4' | 'gif';
  readonly caption: string;
  readonly durationMs: number;
  /** Whether it begins by itself. */
  readonly play: boolean;
}

/** The pictures of one opening, which the viewer pages through. */
export interface ViewerSet {
  readonly index: number;
  readonly pictures: readonly ViewedPicture[];
  /** The card that notes on the pictures go to; without one they can only be looked at. */
  readonly cardId?: string;
  readonly title: string;
  /** Shown in place of the pictures. */
  readonly recording?: ViewedRecording;
}

export interface ViewerSlice {
  readonly viewedPictures: ViewerSet | null;
  readonly viewPictures: (pictures: ViewerSet | null) => void;
}

export const viewerSlice: Slice<ViewerSlice, object> = ({ set }) => ({
  viewedPictures: null,
  viewPictures: (viewedPictures) => set({ viewedPictures }),
});
