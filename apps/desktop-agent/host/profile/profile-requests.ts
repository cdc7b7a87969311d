import { errorMessage } from '#shared/coded-error.ts';
import type { RuntimeRequest, RuntimeRequestAnswer } from '#shared/processes/messages.ts';
import type { LocalProfile } from './local-profile.ts';

type ActivationAnswer = RuntimeRequestAnswer<'orvan-profile:activate'>;

/** What follows an activation, also of the profile that was active already. */
export type AfterActivation = (activation: { readonly changed: boolean }) => unknown;

/** The runtime names the profile it has opened, and the host follows. Never fails: the answer says why not. */
export function createProfileActivation(
  profile: LocalProfile,
  followUps: readonly AfterActivation[],
): (request: RuntimeRequest<'orvan-profile:activate'>) => Promise<ActivationAnswer> {
  return async ({ requestId, profileId }) => {
    const head = { type: 'orvan-profile:activate-result', requestId } as const;
    try {
      const previous = profile.activeLocalProfileId;
      profile.activateLocalProfile(profileId);
      const changed = profile.activeLocalProfileId !== previous;
      for (const followUp of followUps) await followUp({ changed });
      return { ...head, ok: true, profileId: profile.activeLocalProfileId ?? '' };
    } catch (error) {
      return { ...head, ok: false, error: errorMessage(error) };
    }
  };
}
