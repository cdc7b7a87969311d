/*
 * Lists the features for connected services with their types; only `connectionWorkflow` has an
 * interface of its own, and the others are `PendingFeature`.
 */
import type { ConnectionWorkflowFeature } from './connection-workflow.ts';
import type { PendingFeature } from './pending-feature.ts';

/** Connected apps and services, and the widgets that show their data. */
export interface ConnectionsFeatures {
  connectedApps: PendingFeature;
  connectionSetup: PendingFeature;
  connectionWorkflow: ConnectionWorkflowFeature;
  mcpConnectionFlow: PendingFeature;
  mcpConnectionTask: PendingFeature;
  domainMcp: PendingFeature;
  workspaceAsk: PendingFeature;
  googleConnectionsController: PendingFeature;
  integrationStatusController: PendingFeature;
  wordpressConnections: PendingFeature;
  taskInlineJira: PendingFeature;
  taskInlineJiraController: PendingFeature;
  codexSetup: PendingFeature;
  /**
   * `RENAMED_GLOBALS` has an entry for this key, so its global is `OrvanCalendarFeature` and not
   * the derived `OrvanCalendar`. `music` likewise becomes `OrvanMediaFeature`.
   */
  calendar: PendingFeature;
  music: PendingFeature;
}
