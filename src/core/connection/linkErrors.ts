/** The home can't be reached now, and nothing was sent. */
export class HomeOutOfReachError extends Error {
  override readonly name: string = 'HomeOutOfReachError';
}

/** The line broke after the request had left: nobody knows whether it arrived, and it isn't sent again. */
export class MaybeArrivedError extends HomeOutOfReachError {
  override readonly name = 'MaybeArrivedError';
}

/** The home answered, and refused. */
export class HomeRefusalError extends Error {
  override readonly name = 'HomeRefusalError';
  readonly status: number | undefined;

  constructor(words: string, status?: number) {
    super(words);
    this.status = status;
  }
}
