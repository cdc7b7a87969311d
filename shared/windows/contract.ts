import type { AreaContract, Done } from '../contracts/area-contract.ts';

export interface WindowsContract extends AreaContract {
  methods: {
    setOnboardingWindow(onboarding: boolean): Done;
    openExternalUrl(url: string): Done;
    /** Opens a service's sign-in page as the selected tab. */
    openAuthorizationUrl(url: string): Done & { readonly pageId?: string };
  };
}
