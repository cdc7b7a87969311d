import type { ProposedStep, StepPlans } from '../proposed-step.ts';

const NO_PLANS: StepPlans = {
  providerPlan: null,
  codexPlan: null,
  wordpressPlan: null,
  calendarApiPlan: null,
  gmailApiPlan: null,
  dynamicApiPlan: null,
  sandboxPlan: null,
  approvedStep: null,
  inlineApiApprovalContext: null,
  taskPlanContinuation: null,
};

/** A step of a test, as it is put before the user. Steps of different names are different steps. */
export function testStep(
  name: string,
  { plans, ...fields }: Partial<Omit<ProposedStep, 'plans'>> & { readonly plans?: Partial<StepPlans> } = {},
): ProposedStep {
  return {
    threadId: 'thread-1',
    turnId: 'turn-0001',
    command: name,
    privateSession: false,
    permission: { action: 'send_email', risk: 'state_change', domain: 'mail.test', scope: name, label: name },
    subject: { what: name, where: 'mail.test', toWhom: [] },
    voiceProposal: name,
    activeBrowserUrl: null,
    activePageContext: false,
    plans: { ...NO_PLANS, gmailApiPlan: { fingerprint: name }, ...plans },
    pendingTask: { action: 'send_email', description: name },
    hasEarlierSteps: false,
    ...fields,
  };
}
