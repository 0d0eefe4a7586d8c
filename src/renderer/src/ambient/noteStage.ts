/** Where the notes of one piece of music sound. */
export interface NoteStage {
  readonly context: BaseAudioContext;
  /** Leads a node through a stereo panner into its destination, and answers the panner. */
  readonly panned: (node: AudioNode, pan: number, destination: AudioNode) => StereoPannerNode;
  /**
   * Plays a note's sources from its start to its end. When the last of them has ended, nothing of the note is left
   * connected: so the one that sounds longest comes last.
   */
  readonly run: (
    sources: readonly AudioScheduledSourceNode[],
    nodes: readonly AudioNode[],
    start: number,
    end: number,
  ) => void;
}

/** A stage with a way to silence everything that is still to sound on it. */
export function createNoteStage(context: BaseAudioContext): NoteStage & { readonly end: () => void } {
  /** What lets go of each note, with its sources. */
  const sounding = new Map<() => void, readonly AudioScheduledSourceNode[]>();
  return {
    context,
    panned(node, pan, destination) {
      const panner = new StereoPannerNode(context, { pan });
      node.connect(panner).connect(destination);
      return panner;
    },
    run(sources, nodes, start, end) {
      const last = sources.at(-1);
      const free = () => {
        for (const node of [...sources, ...nodes]) node.disconnect();
        sounding.delete(free);
      };
      if (!last) {
        free();
        return;
      }
      sounding.set(free, sources);
      last.addEventListener('ended', free, { once: true });
      for (const source of sources) {
        source.start(start);
        source.stop(end);
      }
    },
    end() {
      for (const [free, sources] of [...sounding]) {
        // The browser keeps a source, heard or not, until it has stopped.
        for (const source of sources) source.stop();
        free();
      }
    },
  };
}
