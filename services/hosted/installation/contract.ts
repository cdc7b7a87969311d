export interface HostedDownloads {
  /**
   * Publishes the packages in this folder as a release feed below `/updates/`. Their names tell it which version
   * and computer they are for, like `orvanta-1.2.3-linux-x64.tar.gz`.
   */
  publishDownloads(folder: string): void;
}
