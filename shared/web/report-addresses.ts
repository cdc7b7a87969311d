const REPORTS =
  /(^|[/._-])(track\w*|analytics|telemetry|collect|metrics|logs?|beacons?|rum|stats?|pageviews?|impressions?|heartbeat)([/._-]|$)/i;

/** Whether an address only takes reports of what people do on a page. Sending one changes nothing of theirs. */
export const isReportAddress = (url: string) => REPORTS.test(URL.parse(url)?.pathname ?? '');
