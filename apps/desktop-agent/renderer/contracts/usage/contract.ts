/** Browsing time. */
export interface UsageContract {
  features: {
    browsingInsights: {
      /** Its page is drawn and kept up to date while it is shown. */
      activate(route: string): void;
    };
  };
}
