import type { Host, HostArea } from '../area.ts';

export function create({ areas, preferences: choices }: Host): HostArea {
  return {
    // The page gives the window its full size when the first run is over.
    connect: () =>
      void areas.windows.listen({ showsOnboarding: () => !choices.getUiPreference('onboardingState') }),
  };
}
