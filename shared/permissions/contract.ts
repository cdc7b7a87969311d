import type { AreaContract, Done } from '../contracts/area-contract.ts';
import type { Decision, PromptDecision } from './decisions.ts';

/** Site permissions. Every method that names an origin is served only for that of the selected tab. */
export interface PermissionsContract extends AreaContract {
  methods: {
    respondNotificationPermission(requestId: string, decision: PromptDecision): Done;
    getBrowserNotificationPermission(origin: string): OriginPermission & { readonly supported: boolean };
    setBrowserNotificationPermission(origin: string, decision: Decision): PermissionChange;
    getBrowserLocationPermission(origin: string): OriginPermission;
    setBrowserLocationPermission(origin: string, decision: Decision): PermissionChange;
    getBrowserSitePermissions(origin: string): Done & {
      readonly permissions?: readonly SitePermissionEntry[];
      readonly incognito?: boolean;
    };
    setBrowserSitePermission(origin: string, permission: string, decision: Decision): PermissionChange;
    /** Signs in with what the person typed: on the next page of this origin that asks, and on nothing after it. */
    offerTypedSignIn(origin: string, username: string, password: string): Done;
    openBrowserNotificationSettings(): Done & { readonly supported: boolean };
  };
  events: {
    notificationPermissionRequest:
      | PermissionQuestion
      | { readonly requestId: string; readonly cancelled: true };
  };
}

export interface OriginPermission extends Done {
  readonly origin?: string;
  readonly permission: Decision;
}

export interface PermissionChange extends Done {
  readonly permission?: Decision;
  readonly permissions?: readonly SitePermissionEntry[];
}

/** A capability that a site has asked for, or that has a decision for it. */
export interface SitePermissionEntry {
  readonly id: string;
  readonly label: string;
  /** What is saved. */
  readonly permission: Decision;
  /** What applies. */
  readonly default: Decision;
  readonly chooser: boolean;
  readonly automatic: boolean;
}

export interface PermissionQuestion {
  readonly requestId: string;
  readonly origin: string;
  /** Of the page that waits for the answer. */
  readonly tabId?: string | undefined;
  /** A capability's id, `notifications`, `display-capture` or `cookies`. */
  readonly permission: string;
  readonly label?: string | undefined;
  readonly description?: string | undefined;
  /** The site around it, when embedded content asks. */
  readonly embeddingOrigin?: string | undefined;
  readonly filePath?: string | undefined;
}
