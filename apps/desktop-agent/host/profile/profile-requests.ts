import { errorMessage } from '#shared/coded-error.ts';
import type { RuntimeRequest, RuntimeRequests } from '#shared/processes/messages.ts';
import type { LocalProfile } from './local-profile.ts';

type Request = Pick<RuntimeRequest<'orvan-profile:activate'>, 'profileId'>;
type Answer = RuntimeRequests['orvan-profile:activate']['answer'];

/** What follows an activation, also of the profile that was active already. */
export type AfterActivation = (activation: { readonly changed: boolean }) => unknown;

/** Has the host follow the runtime to the profile that it has opened. Never fails: the answer says why not. */
export function createProfileActivation(
  profile: LocalProfile,
  followUps: readonly AfterActivation[],
): (request: Request) => Promise<Answer> {
  return async ({ profileId }) => {
    try {
      const previous = profile.activeLocalProfileId;
      profile.activateLocalProfile(profileId);
      const changed = profileId !== previous;
      for (const followUp of followUps) await followUp({ changed });
      return { ok: true, profileId };
    } catch (error) {
      return { ok: false, error: errorMessage(error) };
    }
  };
}
