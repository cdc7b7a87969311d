import { listOf, membersOf, textOf } from '#shared/checks.ts';
import type { ProposalStanding } from '#shared/turns/proposal.ts';

/** What the AI is told of a step that was decided. */
export type DecidedStep = Pick<ProposalStanding, 'state' | 'subject' | 'question'>;

const LONGEST_NAME = 200;

/**
 * With what automations have done that the person had approved. Only the conversation knows of it: the answer that tells
 * of the run, which comes after the decision, lists its steps.
 */
export function withApprovedRuns(
  conversation: readonly unknown[],
  proposals: readonly DecidedStep[],
): DecidedStep[] {
  const messages = conversation.map(membersOf).filter(({ text }) => textOf(text).trim());
  const isProposal = (what: string) => proposals.some(({ subject }) => subject.what === what);
  let question = 0;
  const ofRuns = messages.flatMap(({ role, decision }, at): DecidedStep[] => {
    if (role === 'user') question += 1;
    const { isApproved, what } = membersOf(decision);
    if (isApproved !== true || isProposal(textOf(what))) return [];
    const outcome = messages.slice(at + 1).find(({ planSteps }) => listOf(planSteps).length > 0);
    const done = listOf(outcome?.planSteps)
      .map(membersOf)
      .filter(({ status }) => status === 'done');
    return done.map(({ title }) => ({
      ...{ state: 'done', question },
      subject: { what: textOf(title).slice(0, LONGEST_NAME), where: '', toWhom: [] },
    }));
  });
  const placeOf = (step: DecidedStep) => step.question ?? Number.MAX_SAFE_INTEGER;
  return [...ofRuns, ...proposals].sort((one, other) => placeOf(one) - placeOf(other));
}
