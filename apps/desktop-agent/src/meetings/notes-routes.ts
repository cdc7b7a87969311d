import { textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { ApiFailure } from '#shared/contracts/routes.ts';
import { ensureHostedAccess } from '../hosted/access/ensure-hosted-access.ts';
import { billingScope } from '../hosted/credits/billing-scope.ts';
import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteHandler, RouteReply } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { RuntimeServices } from '../runtime/services.ts';
import type { MeetingNotes } from './meeting-notes.ts';

const AGENT = 'orvanta.meeting_notes';
const capability = 'agent.orvanta.meeting_note_taker';

export function createMeetingNotesRoutes(
  notes: MeetingNotes,
  services: Pick<RuntimeServices, 'taskUsage' | 'hostedServices' | 'agentsAndSkills' | 'billing'>,
): RouteHandler {
  const { taskUsage, hostedServices, agentsAndSkills, billing } = services;

  return createRouteTable({
    'GET /api/meeting-notes?': (_request, reply) =>
      answer(reply, 200, async () => ({ ok: true, notes: await notes.listMeetingNotes() })),

    'POST /api/meeting-notes': (request, reply) =>
      answer(reply, 201, async () => {
        taskUsage.recordAcceptedTask();
        await ensureHostedAccess(hostedServices, { interactive: true });
        await agentsAndSkills.resolveInstalledAgent(AGENT);
        return { ok: true, note: await notes.createMeetingNote(readJsonRequest(request)) };
      }),

    'POST /api/meeting-notes/:id/captions': (request, reply, id) =>
      answer(reply, 200, async () => {
        const { captions } = readJsonRequest(request);
        return { ok: true, note: await notes.appendMeetingCaptions(id, captions) };
      }),

    /** Finishes a note with its summary. All that this asks of the AI is paid for with the meeting. */
    'POST /api/meeting-notes/:id/finish': (request, reply, id) =>
      answer(reply, 200, async () => {
        if (readJsonRequest(request).failed === true) await notes.markMeetingNoteFailed(id);
        const note = await billingScope.run({ requestId: id, capability }, () => notes.finishMeetingNote(id));
        const isDone = note.summaryStatus === 'completed' && !note.billingFailed;
        billing.settleLater({
          requestId: id,
          capability,
          status: isDone ? 'completed' : 'failed',
          outcome: {},
        });
        return { ok: true, note };
      }),

    'DELETE /api/meeting-notes/:id': (_request, reply, id) =>
      answer(reply, 200, async () => {
        const removed = await notes.deleteMeetingNote(id);
        billing.settleLater({ requestId: id, capability, status: 'failed', outcome: {} });
        return { ok: true, removed };
      }),
  });
}

async function answer<Result extends { readonly ok: true }>(
  reply: RouteReply<Result | ApiFailure>,
  status: number,
  operation: () => Promise<NoInfer<Result>>,
): Promise<void> {
  try {
    sendJson(reply, status, await operation());
  } catch (error) {
    const told = textOf(errorMessage(error)) || 'Meeting notes update failed.';
    sendJson<ApiFailure>(reply, 400, { ok: false, error: told });
  }
}
