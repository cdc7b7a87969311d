import { vi } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import type { WorkflowDefinition, WorkflowRun } from '#shared/workflows/contract.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { SkillsForWorkflows } from '../../skills/contract.ts';
import { openTestRuntime } from '../../testing/open-test-runtime.ts';
import { create } from '../area.ts';
import { testSkills } from './test-skills.ts';

/** The runtime with the skills of `test-skills.ts`, each of which gives its inputs back unless the test says more. */
export async function openTestWorkflows(
  skills: Partial<SkillsForWorkflows> = {},
  replace: (real: RuntimeServices) => Partial<RuntimeServices> = () => ({}),
) {
  const execute = vi.fn<SkillsForWorkflows['executeRegisteredSkill']>(async ({ inputs }) => ({
    ok: true,
    output: inputs,
  }));
  const runtime = await openTestRuntime((real) => {
    const agentsAndSkills: RuntimeServices['agentsAndSkills'] = {
      ...real.agentsAndSkills,
      ...testSkills,
      listKnownSkills: testSkills.loadSkillRegistry,
      resolveSkillRoute: async () => ({
        route: 'api',
        source: 'test',
        credentialStatus: 'not_required',
        message: '',
      }),
      executeRegisteredSkill: execute,
      loadWorkflowCatalog: async () => [],
      fetchCommunityWorkflows: async () => null,
      ...skills,
    };
    const changed = { ...real, agentsAndSkills, ...replace(real) };
    const area = create({ ...changed, services: () => all });
    const all: RuntimeServices = { ...changed, ...area.turn, areaParts: [area, ...real.areaParts] };
    return all;
  });

  /** What a route that has to succeed answers under a name. */
  async function ask<Value>(name: string, url: string, body: JsonRecord): Promise<Value> {
    const reply = await runtime.post(url, body);
    if (reply.status !== 200) throw new Error(String(reply.body.error));
    return reply.body[name] as Value;
  }

  const save = (fields: JsonRecord) => ask<WorkflowDefinition>('workflow', '/api/workflows', fields);
  return {
    ...runtime,
    execute,
    save,
    edit: (fields: JsonRecord) => ask<WorkflowDefinition>('workflow', '/api/workflows/update', fields),
    run: (id: string, inputs: JsonRecord = {}) =>
      ask<WorkflowRun>('run', '/api/workflows/run', { id, inputs }),
    resume: ({ id }: WorkflowRun, how: JsonRecord) =>
      ask<WorkflowRun>('run', '/api/workflows/resume', { runId: id, ...how }),
  };
}
