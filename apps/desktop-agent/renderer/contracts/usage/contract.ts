/** Browsing time. */
export interface UsageContract {
  features: {
    browsingInsights: {
      /** Draws the page of browsing time, if the route is its own, and keeps it up to date. */
      activate(route: string): void;
    };
  };
}
