/** What the user reads when the account has too few credits for what was asked. */
export const NO_CREDITS =
  'No AI credits are available for this task, so it wasn’t started. Open Billing to review your account and credits, then try again.';
