import { isRecord, listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { SavedMessage } from '#shared/turns/history.ts';
import { DISCARDED, type ProposalStanding, type ProposalState } from '#shared/turns/proposal.ts';
import type { RefusedStep } from '../../workflows/contract.ts';
import { contentInShort } from './shown-proposals.ts';

/** What the AI is told of a step that was decided. */
export type DecidedStep = Pick<ProposalStanding, 'state' | 'subject' | 'question'> &
  Partial<Pick<ProposalStanding, 'note' | 'about' | 'given'>>;

const LONGEST_NAME = 200;

/**
 * The decided steps, with those of automations. Only the conversation knows of these: the answer that tells of the run,
 * which comes after the decision, lists its steps. What was left out of a run that went on without it only the run
 * knows.
 */
export function withDecidedRuns(
  conversation: readonly unknown[],
  proposals: readonly DecidedStep[],
  leftOut: readonly RefusedStep[] = [],
): DecidedStep[] {
  const messages = listOf(conversation as unknown as Unread<readonly SavedMessage[]>)
    .map(membersOf)
    .filter(({ text }) => textOf(text).trim());
  /**
   * Whether a decision was about a proposal, and not about a step of an automation, whose card names no place of its
   * own.
   */
  const isProposal = (what: string, shown: unknown) =>
    isRecord(shown) ? textOf(shown.where) !== '' : proposals.some(({ subject }) => subject.what === what);
  let question = 0;
  const ofRuns = messages.flatMap(({ role, decision }, at): DecidedStep[] => {
    if (role === 'user') question += 1;
    const { isApproved, text, what, shown } = membersOf(decision);
    const name = textOf(what);
    if (!name || isProposal(name, shown)) return [];
    const stepOf = (state: ProposalState, named: string, about = ''): DecidedStep => ({
      state,
      question,
      ...(about && { about }),
      subject: { what: named.slice(0, LONGEST_NAME), where: '', toWhom: [] },
    });
    const about = contentInShort(membersOf(shown).approvalPreview);
    if (isApproved !== true) return text === DISCARDED ? [stepOf('refused', name, about)] : [];
    const outcome = messages.slice(at + 1).find(({ planSteps }) => listOf(planSteps).length > 0);
    return listOf(outcome?.planSteps)
      .map(membersOf)
      .flatMap(({ title, status, isUnconfirmed }) => {
        const state = isUnconfirmed === true ? 'unknown' : status === 'done' && 'done';
        return state ? [stepOf(state, textOf(title))] : [];
      });
  });
  const ofOthers = leftOut.map(({ runId, name, about }): DecidedStep => {
    const asked = messages.findIndex(({ waitingRunId }) => waitingRunId === runId);
    const questions = messages.slice(0, Math.max(0, asked)).filter(({ role }) => role === 'user').length;
    const subject = { what: name.slice(0, LONGEST_NAME), where: '', toWhom: [] };
    return { state: 'refused', subject, about, ...(questions > 0 && { question: questions }) };
  });
  const placeOf = (step: DecidedStep) => step.question ?? Number.MAX_SAFE_INTEGER;
  return [...ofRuns, ...ofOthers, ...proposals].sort((one, other) => placeOf(one) - placeOf(other));
}
