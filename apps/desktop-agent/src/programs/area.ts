import type { Runtime, RuntimeArea } from '../area.ts';
import type { DynamicPrograms, Programs } from './dynamic-programs.ts';
import { createProgramExecutors } from './executors.ts';
import { executeDynamicApiGoal } from './goals/execute-goal.ts';
import { builtInProvider } from './requests/providers.ts';
import { runApprovedPlan } from './runs/run-plan.ts';
import type { ProgramTools } from './runs/types.ts';

export function create({ rootDir, ai, productPolicy, credentials, areas }: Runtime): RuntimeArea<Programs> {
  const tools: ProgramTools = {
    rootDir,
    ai,
    productPolicy,
    credentials,
    google: () => areas.integrations.google,
  };
  const dynamicPrograms: DynamicPrograms = {
    runApprovedDynamicApiPlan: (plan, connection) => runApprovedPlan(tools, plan, connection),
  };
  return {
    service: {
      dynamicApiConnectionMetadata(service) {
        const provider = builtInProvider(service, productPolicy);
        return provider ? { id: provider.id, label: provider.label } : null;
      },
      executeDynamicApiGoal: (goal, options) => executeDynamicApiGoal(tools, goal, options),
    },
    turn: { dynamicPrograms },
    executors: createProgramExecutors(tools, () => areas.providers.apis),
  };
}
