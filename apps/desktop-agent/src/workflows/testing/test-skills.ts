import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import { isPendingApproval, type WorkflowRun } from '#shared/workflows/run.ts';

function skill(
  id: string,
  risk: SkillManifest['risk'],
  required: string[] = [],
  action = actionFrom(id),
): SkillManifest {
  const properties = { text: { title: 'Text' }, to: { type: 'string', title: 'To', format: 'email' } };
  const inputSchema = { type: 'object', properties, required } as const;
  return { id, name: id, action, risk, domains: [], executionPreference: ['api'], inputSchema };
}

const skills = [
  skill('think', 'read_only'),
  skill('read', 'read_only'),
  skill('create', 'state_change'),
  skill('send', 'state_change', ['to']),
  { ...skill('invite', 'state_change', [], 'send_calendar_invite'), provider: 'google_workspace' },
];

/** `think` may run beside other steps; `create`, `send` and `invite` write. */
export const testSkills = {
  loadSkillRegistry: async () => ({ skills }),
  independentAISkill: ({ id }: SkillManifest) => id === 'think',
};

/** What approves the request that a run has stopped with. */
export function approval({ pending }: WorkflowRun) {
  if (!isPendingApproval(pending))
    throw new Error(`The run waits for no approval, but for ${pending?.type}.`);
  return { approved: true, approvalToken: pending.token };
}
