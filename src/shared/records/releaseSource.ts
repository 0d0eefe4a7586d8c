/** Where a build reads of its releases and fetches them: settings of the build, written by packaging. */
export interface ReleaseSource {
  /** Serves the files of the current feed by their names. */
  readonly feedUrl: string;
  /** Below it, each release has its files at `releases/v<version>/`. */
  readonly downloadBase: string;
  /** The page that lists the releases. */
  readonly releasesUrl: string;
}
