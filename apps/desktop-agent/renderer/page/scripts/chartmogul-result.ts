import { publish } from '../publish.ts';
import { createMetricSummaries } from '../utilities/metric-summary.ts';

publish(
  'OrvanChartmogulResult',
  createMetricSummaries(() => window.OrvanApi.json('/api/provider-format/chartmogul')),
);
