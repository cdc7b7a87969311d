import type { ShownPage } from '../tabs/pages/operations.ts';

/** Site permissions and site information. */
export interface PermissionsContract {
  features: {
    /** All of a site's settings and its questions for permission, not only those about notifications. */
    browserNotifications: SiteInformationFeature;
  };
}

/** The button at the start of the address box, with the site's settings and its questions for permission. */
export interface SiteInformationFeature {
  setPage(page: ShownPage): void;
  /** Closes what is open. A question that is showing counts as dismissed. */
  close(): void;
  isOpen(): boolean;
  dispose(): void;
}
