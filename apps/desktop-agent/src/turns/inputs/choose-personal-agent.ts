import { isIntegerWithin, matches } from '#shared/checks.ts';
import type { AgentsAndSkills, PersonalAgent } from '../../skills/contract.ts';
import type { TurnRequest } from './turn-request.ts';

/** The agent of the user's own that is to answer, as it was saved or as it is being drafted. */
export async function choosePersonalAgent(
  { personalAgentId, personalAgentRevision: revision, personalAgentDraftId }: TurnRequest,
  { resolve, resolveDraft }: AgentsAndSkills['personalAgents'],
): Promise<PersonalAgent | null> {
  if (personalAgentId && personalAgentDraftId) {
    throw new Error('Choose either a saved personal agent or a draft preview.');
  }
  if (personalAgentDraftId) {
    if (matches(personalAgentDraftId, /^draft-[0-9a-f-]{36}$/)) return resolveDraft(personalAgentDraftId);
    throw new Error('Invalid personal agent draft ID.');
  }
  if (!personalAgentId) return null;
  const isKnown = matches(personalAgentId, /^user-agent-[0-9a-f-]{36}$/);
  if (isKnown && isIntegerWithin(revision, 1, Number.MAX_SAFE_INTEGER)) {
    return resolve(personalAgentId, revision);
  }
  throw new Error('A valid personal agent ID and revision are required.');
}
