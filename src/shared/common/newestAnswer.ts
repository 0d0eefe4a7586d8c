/** Where the answers of reads that overlap are taken: never one that is older than what was taken already. */
export interface NewestAnswer {
  /** Begins a read. What it gives back says, once the answer is there, whether the answer still counts. */
  readonly begin: () => () => boolean;
  /** Something newer than every read under way has come by itself. */
  readonly overtake: () => void;
}

export function newestAnswer(): NewestAnswer {
  let begun = 0;
  let taken = 0;
  return {
    begin() {
      begun += 1;
      const number = begun;
      return () => {
        if (number < taken) return false;
        taken = number;
        return true;
      };
    },
    overtake() {
      begun += 1;
      taken = begun;
    },
  };
}
