/*
 * Wires the workflow area together: the library, the run engine, the authoring of drafts and the
 * replays are created once and shared by the routes and by conversation turns. Turns reach them
 * through the savedWorkflows object, and the routes get the same instances through parts, so both
 * see the same drafts and runs. Other areas are reached through services(), which is called at the
 * time of use and not while this area is being built.
 */
import type { Runtime, RuntimeArea } from '../area.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { createWorkflowAuthoring } from './authoring/authoring.ts';
import { createWorkflowLibrary } from './library/library.ts';
import { createReplays } from './replay/replays.ts';
import { libraryRoutes } from './routes/library-routes.ts';
import { authoringRoutes, replayRoutes, runRoutes } from './routes/run-routes.ts';
import { createRunEngine } from './runs/run-engine.ts';
import type { SavedWorkflows } from './saved-workflows.ts';
import { executeBackendWorkflowPlan } from './turns/backend-plan.ts';
import { executeComposedWorkflowTurn, executeKnownComposedWorkflowTurn } from './turns/composed-turns.ts';
import {
  evidenceFromRecordedReplay,
  recordedFollowupTeachingResult,
  recordedWorkflowTaskResult,
} from './turns/replay-results.ts';
import { findRefusedSteps, findWaitingRuns } from './turns/waiting-run.ts';

export function create(runtime: Runtime): RuntimeArea {
  const { rootDir, ai, billing, browser, services, environment, serverOrigin, host } = runtime;
  const { productPolicy, releasePolicy, appRootDir, runtimeVersion } = runtime;
  // A function and not a value, so that each use asks for the current services and building this
  // area does not depend on them.
  const skills = () => services().agentsAndSkills;
  const library = createWorkflowLibrary({
    rootDir,
    skills,
    productPolicy,
    releasePolicy,
    environment,
    appRootDir,
    runtimeVersion,
    // Tells the host that the workflows changed, so that it can react without polling.
    announce: () => host.send({ type: 'orvan-workflows:changed' }),
  });
  const engine = createRunEngine({ rootDir, billing, skills });
  const authoring = createWorkflowAuthoring({ ai, library, skills });
  const replays = createReplays({
    rootDir,
    ai,
    billing,
    browser,
    library,
    environment,
    serverOrigin,
    // While there is no browser work to adapt the replay, the caller gets an ordinary failed
    // result with an empty trace and not an exception.
    adaptRecordedWorkflowReplay: async (...request) =>
      services().browserWork?.adaptRecordedWorkflowReplay(...request) ?? { ok: false, trace: [] },
  });
  const parts = { library, engine, authoring, replays };

  // These are taken off the library and called on their own, so they must not rely on this.
  const { findRecordedWorkflow, listUserWorkflows, getUserWorkflow, getWorkflow } = library;
  const savedWorkflows: SavedWorkflows = {
    findRecordedWorkflow,
    listUserWorkflows,
    getUserWorkflow,
    getWorkflow,
    // Every message is matched, so a catalog that is out of reach must not fail the turn.
    findComposedWorkflow: (message) => library.findComposedWorkflow(message).catch(() => null),
    replayRecordedWorkflow: replays.replayRecordedWorkflow,
    recordedWorkflowTaskResult,
    evidenceFromRecordedReplay,
    recordedFollowupTeachingResult,
    // The functions from turns/ hold no engine of their own. These wrappers bind the shared engine
    // and fetch the services anew on each call, so a turn needs to pass only its own arguments.
    findWaitingRuns: (runIds) => findWaitingRuns(engine, services(), runIds),
    findRefusedSteps: (runIds) => findRefusedSteps(engine, services(), runIds),
    executeKnownComposedWorkflowTurn: (turn) => executeKnownComposedWorkflowTurn(engine, services(), turn),
    executeComposedWorkflowTurn: (turn) => executeComposedWorkflowTurn(engine, services(), turn),
    executeBackendWorkflowPlan: (turn) => executeBackendWorkflowPlan(services(), turn),
  };

  return {
    turn: { savedWorkflows },
    routes: [
      { step: 3, name: 'workflowAuthoring', create: (all) => createRouteTable(authoringRoutes(all, parts)) },
      {
        step: 23,
        name: 'workflows',
        // The three groups become one table. They are spread in order, so if two groups used the
        // same key, the later one would replace the earlier without a warning.
        create: (all) =>
          createRouteTable({
            ...libraryRoutes(all, library, replays),
            ...runRoutes(all, parts),
            ...replayRoutes(all, parts),
          }),
      },
    ],
  };
}
