import { isRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { DISCARDED, type ProposalStanding, type ProposalState } from '#shared/turns/proposal.ts';

/** What the AI is told of a step that was decided. */
export type DecidedStep = Pick<ProposalStanding, 'state' | 'subject' | 'question'> &
  Partial<Pick<ProposalStanding, 'note'>>;

const LONGEST_NAME = 200;

/**
 * With what became of the steps of automations that the person had to approve. Only the conversation knows of it: the
 * answer that tells of the run, which comes after the decision, lists its steps.
 */
export function withDecidedRuns(
  conversation: readonly unknown[],
  proposals: readonly DecidedStep[],
): DecidedStep[] {
  const messages = conversation.map(membersOf).filter(({ text }) => textOf(text).trim());
  /** The card of an automation names no place of its own. */
  const isProposal = (what: string, shown: unknown) =>
    isRecord(shown) ? textOf(shown.where) !== '' : proposals.some(({ subject }) => subject.what === what);
  let question = 0;
  const ofRuns = messages.flatMap(({ role, decision }, at): DecidedStep[] => {
    if (role === 'user') question += 1;
    const { isApproved, text, what, shown } = membersOf(decision);
    const name = textOf(what);
    if (!name || isProposal(name, shown)) return [];
    const stepOf = (state: ProposalState, named: string): DecidedStep => ({
      ...{ state, question },
      subject: { what: named.slice(0, LONGEST_NAME), where: '', toWhom: [] },
    });
    if (isApproved !== true) return text === DISCARDED ? [stepOf('refused', name)] : [];
    const outcome = messages.slice(at + 1).find(({ planSteps }) => listOf(planSteps).length > 0);
    const done = listOf(outcome?.planSteps)
      .map(membersOf)
      .filter(({ status }) => status === 'done');
    return done.map(({ title }) => stepOf('done', textOf(title)));
  });
  const placeOf = (step: DecidedStep) => step.question ?? Number.MAX_SAFE_INTEGER;
  return [...ofRuns, ...proposals].sort((one, other) => placeOf(one) - placeOf(other));
}
