/** The History and the Downloads page. */
export interface PageToolsContract {
  features: {
    browserLibrary: {
      /** The page of this route, if it is one of the two, is drawn and kept up to date. */
      activate(route: string): void;
    };
  };
}
