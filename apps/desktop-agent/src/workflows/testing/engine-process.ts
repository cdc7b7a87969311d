// The run engine in a process that a test can kill. Its skills are requests to the test's own server.

import type { StepCall } from '../runs/execute-step.ts';
import { createRunEngine } from '../runs/run-engine.ts';
import { testSkills } from './test-skills.ts';

const [rootDir = '', server = ''] = process.argv.slice(2);
const engine = createRunEngine({
  rootDir,
  billing: { billTask: (_name, work) => work() },
  skills: () => testSkills,
});
const calls = {
  preflightSkill: async () => ({ ok: true }),
  senderOf: async () => null,
  async executeSkill({ step, inputs }: StepCall) {
    const reply = await fetch(`${server}/${step.id}`, { method: 'POST', body: JSON.stringify(inputs) });
    return { ok: true, output: await reply.json() };
  },
};

process.on('message', async (message: string) => {
  const { workflow, runId, ...how } = JSON.parse(message);
  process.send?.(
    await (workflow
      ? engine.startWorkflowRun(workflow, {}, calls)
      : engine.resumeWorkflowRun(runId, { ...how, ...calls })),
  );
});
