import type { ProviderConnectionStatus } from './tools.ts';

/** Google Cloud Billing cannot be connected in this build, or is used through the browser for now. */
export interface GoogleCloudUnavailable {
  readonly ok: boolean;
  readonly configured: false;
  readonly connected: false;
  readonly error: string;
  readonly mode?: 'browser_fallback';
  readonly provider?: string;
}

export type GoogleCloudStatus = ProviderConnectionStatus | GoogleCloudUnavailable;

export interface GoogleCloudSignIn {
  readonly ok: true;
  readonly needsLogin: true;
  /** The link is for the system's browser. */
  readonly externalLogin: boolean;
  readonly authorizationUrl: string;
  readonly provider?: string;
}

/** Whether a project holds a billing export. */
export type GoogleCloudPreflight =
  | {
      readonly ok: true;
      readonly connected: true;
      readonly ready: boolean;
      readonly projectId: string;
      readonly datasetCount: number;
      readonly datasets: readonly string[];
      readonly billingTables: readonly { readonly datasetId: string; readonly tableId: string }[];
      readonly message: string;
    }
  | { readonly ok: false; readonly connected: boolean; readonly ready?: false; readonly error: string };
