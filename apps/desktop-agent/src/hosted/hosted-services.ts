/** The way to the account that hosted features need. */
export interface HostedServices {
  /** Restores access, or joins the attempt under way. Null without access; never fails. */
  ensureAccess(): Promise<object | null>;
}
