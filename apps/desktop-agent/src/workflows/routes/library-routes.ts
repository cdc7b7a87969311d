import { listOf, textOf } from '#shared/checks.ts';
import { errorCode, errorMessage, failureFacts } from '#shared/coded-error.ts';
import type { WorkflowDefinition, WorkflowRefusal } from '#shared/workflows/contract.ts';
import { throwIfRequestCancelled, withRequestCancellation } from '../../execution/request-cancellation.ts';
import { connectionDomainsFromContexts } from '../../planner/connection-domains.ts';
import { readJsonRequest } from '../../runtime/body-readers.ts';
import type { RouteReply } from '../../runtime/route.ts';
import type { RouteTable } from '../../runtime/route-table.ts';
import { sendJson } from '../../runtime/send-json.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { WorkflowLibrary } from '../library/library.ts';
import { workflowInput } from '../library/saved-record.ts';
import { sanitizeRecording } from '../recording/recording-format.ts';
import type { Replays } from '../replay/replays.ts';

type Services = Pick<RuntimeServices, 'productPolicy' | 'userPlaces' | 'hostedServices'>;

/** Listing, saving and changing workflows. */
export function libraryRoutes(services: Services, library: WorkflowLibrary, replays: Replays): RouteTable {
  const { productPolicy, hostedServices } = services;
  return {
    async 'GET /api/workflows'(_request, reply) {
      const groups = await library.listWorkflowsByDomain(await accountConnectionDomains(services));
      void library.refreshCommunityWorkflowCatalog();
      const presentation = productPolicy.featureProductPolicySnapshot('workflowLibrary');
      sendJson(reply, 200, { ok: true, groups, presentation });
    },
    async 'GET /api/workflows/promoted'(_request, reply) {
      sendJson(reply, 200, { ok: true, workflows: await library.listPromotedWorkflows() });
    },
    async 'GET /api/workflows/public/*'(_request, reply, rest) {
      const workflow = await library.getPublicWorkflow(nameIn(rest));
      if (workflow) sendJson(reply, 200, { ok: true, workflow });
      else sendJson(reply, 404, { ok: false, error: 'This shared workflow is unavailable.' });
    },
    async 'POST /api/workflows/match-recorded'(request, reply) {
      const workflow = await library.findRecordedWorkflow(textOf(readJsonRequest(request).command));
      sendJson(reply, 200, { ok: true, workflow: workflow && recordedMatch(workflow) });
    },

    'POST /api/workflows'(request, reply) {
      const input = workflowInput(readJsonRequest(request));
      const save = async () => {
        await hostedServices.ensureAccess();
        const recording = input.recording
          ? await replays.validateRecordedWorkflowBeforeSave(input)
          : undefined;
        // Who has discarded it meanwhile keeps nothing of it.
        throwIfRequestCancelled();
        return library.saveUserWorkflow({ ...input, recording });
      };
      return answer(reply, 'WORKFLOW_SAVE_FAILED', async () => ({
        ok: true,
        workflow: await withRequestCancellation(request.signal, save),
      }));
    },
    'POST /api/workflows/validate-recording'(request, reply) {
      const input = workflowInput(readJsonRequest(request));
      return answer(reply, 'WORKFLOW_RECORDING_INVALID', async () => {
        const isNamed = Boolean(input.command || input.name);
        if (isNamed) await hostedServices.requestAccess();
        const { steps, risk } = await replays.validateRecordedWorkflowBeforeSave(input);
        const replaced = isNamed ? await library.findReplaced(input) : undefined;
        const replaces = replaced && (replaced.name || replaced.command);
        return { ok: true, validation: { stepCount: steps.length, risk, complete: true, replaces } };
      });
    },
    'POST /api/workflows/update'(request, reply) {
      const body = readJsonRequest(request);
      return answerWorkflow(reply, library.updateUserWorkflow(textOf(body.id), workflowInput(body)));
    },
    'POST /api/workflows/pin'(request, reply) {
      const { id, pinned } = readJsonRequest(request);
      return answerWorkflow(reply, library.setWorkflowPinned(textOf(id), Boolean(pinned)));
    },
    'POST /api/workflows/delete': (request, reply) =>
      answerWorkflow(reply, library.deleteUserWorkflow(textOf(readJsonRequest(request).id))),
    'POST /api/workflows/delete-many'(request, reply) {
      const { ids } = readJsonRequest(request);
      return answer(reply, null, async () => ({
        ok: true,
        workflows: await library.deleteUserWorkflows(listOf(ids)),
      }));
    },
  };
}

/** The sites the account is at home on. What cannot be read counts as none. */
async function accountConnectionDomains({ userPlaces }: Services): Promise<string[]> {
  const [savedApps, summary] = await Promise.all([
    userPlaces.listSavedApps().catch(() => []),
    userPlaces.readBrowserImportSummary().catch(() => null),
  ]);
  return connectionDomainsFromContexts(savedApps, listOf(summary?.topDomains));
}

function recordedMatch({ id, name, command, originalQuery, recording }: WorkflowDefinition) {
  return {
    id,
    name: name || originalQuery || command || 'Saved workflow',
    command: originalQuery || command || name || '',
    browserStartUrl: sanitizeRecording(recording).startUrl,
  };
}

function answerWorkflow(reply: RouteReply, changed: Promise<WorkflowDefinition>): Promise<void> {
  return answer(reply, null, async () => ({ ok: true, workflow: await changed }));
}

/** Answers a failure in its own words. With a `fallbackCode` it also says which it is, and whether a retry may help. */
export async function answer<Payload, const Result extends Payload>(
  reply: RouteReply<Payload>,
  fallbackCode: string | null,
  work: () => Promise<Result>,
  statusOf: (result: Result) => number = () => 200,
): Promise<void> {
  try {
    const result = await work();
    sendJson(reply, statusOf(result), result);
  } catch (error) {
    const failure = { ok: false, error: errorMessage(error) || 'Could not prepare this workflow.' } as const;
    const refusal = fallbackCode && {
      errorCode: errorCode(error) || fallbackCode,
      retryable: failureFacts(error).retryable !== false,
    };
    sendJson<Partial<WorkflowRefusal>>(reply as RouteReply, 400, { ...failure, ...refusal });
  }
}

/** The slug or id at the end of a path; empty when it can't be read. */
export function nameIn(rest: string): string {
  try {
    return decodeURIComponent(rest.replace(/\?.*/s, ''));
  } catch {
    return '';
  }
}
