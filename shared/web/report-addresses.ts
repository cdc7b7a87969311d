const REPORTS =
  /(^|[/._-])(track\w*|analytics|telemetry|collect|metrics|logs?|beacons?|rum|stats?)([/._-]|$)/i;

/** Pages report there what people do, which changes nothing of theirs. */
export const isReportAddress = (url: string) => REPORTS.test(URL.parse(url)?.pathname ?? '');
