export interface HostedJobs {
  /**
   * Lets it read these lists of jobs: addresses with blanks between them, or the public lists when none are named.
   * Until then it says that it has no source.
   */
  readJobLists(addresses?: string): void;
  /** The names of the lists. */
  sources(): readonly string[];
}
