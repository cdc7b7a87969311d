/** The answers to how somebody heard of the product, in the order they are shown. */
export const ONBOARDING_DISCOVERY_SOURCES = Object.freeze([
  { value: 'google', label: 'Google or another search engine' },
  { value: 'ai_assistant', label: 'AI assistant (ChatGPT, Claude, etc.)' },
  { value: 'linkedin', label: 'LinkedIn' },
  { value: 'x', label: 'X (Twitter)' },
  { value: 'friend_or_colleague', label: 'Friend or colleague' },
  { value: 'blog_newsletter_podcast', label: 'Blog, newsletter or podcast' },
  { value: 'other', label: 'Other' },
  { value: 'dont_remember', label: 'I don’t remember' },
] as const);
export type OnboardingDiscoverySource = (typeof ONBOARDING_DISCOVERY_SOURCES)[number]['value'];

export function isOnboardingDiscoverySource(value: unknown): value is OnboardingDiscoverySource {
  return ONBOARDING_DISCOVERY_SOURCES.some((source) => source.value === value);
}
