import type { ReportPresentation } from '#shared/policy/report-presentation.ts';
import { type ProductPolicy, policyUnavailable } from './product-policy.ts';

/** The headings and labels of one kind of report. None is built in. */
export function requireReportPresentation<Kind extends keyof ReportPresentation>(
  productPolicy: Pick<ProductPolicy, 'getDesktopProductPolicy'>,
  kind: Kind,
): NonNullable<ReportPresentation[Kind]> {
  const presentation = productPolicy.getDesktopProductPolicy()?.reportPresentation?.[kind];
  if (!presentation) throw policyUnavailable('Refresh report presentation policy before continuing.');
  return presentation;
}
