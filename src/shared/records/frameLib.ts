/** Each file of the frame library by its path, with the sha256 that this build pinned for it. */
export type FrameLibPins = Readonly<Record<string, string>>;
