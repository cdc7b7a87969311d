/** The error of what cannot be done until the service's settings are there again. The message asks to refresh them. */
export function policyUnavailable(message: string): Error & { readonly code: string } {
  return Object.assign(new Error(message), { code: 'PRODUCT_POLICY_UNAVAILABLE' });
}
