/*
 * Serves the voice calls: speech to text, a spoken answer to an approval, and a dictated command.
 * A recording is either billed by its length or, when it names a meeting, charged to the
 * reservation of that meeting's note. Failures pass through shared helpers that pick the status,
 * recognise silence and choose words fit for the person. The silence test matters twice, since a
 * quiet piece of a meeting is a normal result while a quiet recording is an error.
 */
import { MODEL_FAILED } from '#shared/ai/operations.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import { errorCode, errorMessage } from '#shared/coded-error.ts';
import { NO_SPEECH } from '#shared/voice/contract.ts';
import type { Runtime } from '../area.ts';
import { ensureHostedAccess } from '../hosted/access/ensure-hosted-access.ts';
import { billingScope } from '../hosted/credits/billing-scope.ts';
import type { MeetingNotes } from '../meetings/contract.ts';
import { readJsonRequest, readVoiceRequest } from '../runtime/body-readers.ts';
import type { RouteHandler } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import { refuseProposal } from '../turns/approvals/move-on.ts';
import { voiceApprovalDecision } from '../turns/permissions/voice-approval.ts';
import { traceOf } from './trace.ts';

type Ground = Pick<
  Runtime,
  'ai' | 'proposals' | 'threadStates' | 'privateThreadStates' | 'billing' | 'hostedServices'
>;

const NOTHING_HEARD =
  'We couldn’t hear speech in that recording. Check your microphone input, then try again.';
/**
 * 62 minutes, counted from the start of the note. Later pieces are refused even if the note was
 * never ended.
 */
const LONGEST_MEETING_MS = 62 * 60_000;

/** Turns speech into text, and text into a yes, a no or an order. */
export function createVoiceRoutes(ground: Ground, meetingNotes: () => MeetingNotes): RouteHandler {
  const { ai, proposals, billing, hostedServices } = ground;
  return createRouteTable({
    async 'POST /api/voice/transcribe'(request, reply) {
      const { audio, mimeType = 'audio/webm', meetingId, ...told } = await readVoiceRequest(request);
      // The length is told by the client. Missing, zero, negative or unreadable values become 1,
      // so billing gets at least one second.
      const seconds = Math.max(1, Number(told.seconds) || 1);
      const trace = traceOf(request);
      trace('transcription_requested', { mimeType, seconds });
      // Wrapped in a function so that the call to the AI starts only inside the billing that
      // surrounds it.
      const transcribe = () => ai.transcribeVoice({ audio, mimeType });
      try {
        await ensureHostedAccess(hostedServices, { interactive: true });
        const text = meetingId
          ? await transcribeMeeting(meetingId, transcribe)
          : await billing.billVoiceTranscription(transcribe, { seconds });
        trace('transcription_succeeded', { transcriptLength: text.length });
        return sendJson(reply, 200, { ok: true, text });
      } catch (error) {
        // A failed piece marks the whole note as failed. An error in marking it is swallowed, so
        // that the person still gets the answer about the first failure.
        if (meetingId)
          await meetingNotes()
            .markMeetingNoteFailed(meetingId)
            .catch(() => {});
        const status = statusOf(error);
        const noSpeech = isSilence(error);
        trace('transcription_failed', { status, noSpeech });
        // This is false when there was speech, and spreading false adds nothing, so the reply then
        // has no code.
        const code = noSpeech && { code: NO_SPEECH };
        return sendJson(reply, status, { ok: false, error: describeFailure(error), ...code });
      }
    },

    async 'POST /api/voice/approval-decision'(request, reply) {
      const decision = await voiceApprovalDecision(readJsonRequest(request), {
        proposals,
        // The refusal needs the proposals and thread states from ground, which is why they are
        // part of Ground although no route here reads the thread states itself.
        refuse: (approvalToken) => refuseProposal(approvalToken, ground),
        interpret: ai.interpretVoiceApproval,
      });
      return sendJson(reply, decision.status, decision.body);
    },

    async 'POST /api/voice/dictation-command'(request, reply) {
      const transcript = textOf(readJsonRequest(request).transcript).trim();
      if (!transcript) {
        return sendJson(reply, 400, { ok: false, error: 'A dictation transcript is required.' });
      }
      const answer = await ai.interpretDictationCommand(transcript);
      // An answer counts as a success unless it says ok false. The status stays 200 in both cases,
      // so a client must look at ok.
      return sendJson(reply, 200, { ...answer, ok: answer.ok !== false });
    },
  });

  /** Has a piece of a meeting written down. The whole meeting is paid for at once, under the id of its note. */
  async function transcribeMeeting(id: string, transcribe: () => Promise<string>): Promise<string> {
    const note = await meetingNotes().findMeetingNote(id);
    // A start time that can't be parsed gives NaN, and the comparison is then false, so such a
    // note counts as not recording.
    const isRecording =
      note && !note.endedAt && Date.now() - Date.parse(note.startedAt) <= LONGEST_MEETING_MS;
    if (!isRecording) throw new Error('Meeting recording is not active.');
    const reservation = { requestId: id, capability: 'agent.orvanta.meeting_note_taker' } as const;
    // The transcription runs inside the scope, so the reservation applies to the calls it makes.
    // Silence turns into an empty text here, before the route can see an error and mark the note
    // as failed.
    return billingScope.run(reservation, transcribe).catch((error) => {
      // Nobody speaks all the time.
      if (isSilence(error)) return '';
      throw error;
    });
  }
}

const isSilence = (error: unknown) => /no speech was detected/i.test(errorMessage(error));

/**
 * The order matters: a message about credits or a person's own model is passed on as it is, then
 * silence gets its hint. Everything else gets a general sentence, so internal text such as a stack
 * trace stays out of the reply.
 */
function describeFailure(error: unknown): string {
  const message = errorMessage(error);
  // Those who run a model of their own are told what is wrong with it.
  if (statusOf(error) === 402 || errorCode(error) === MODEL_FAILED) return message;
  if (isSilence(error)) return NOTHING_HEARD;
  return `${BRAND_NAME} could not process that recording. Try again in a moment.`;
}

/** The status that the service refused with. */
export function statusOf(error: unknown): number {
  // Errors that carry no usable status, such as a plain Error, become 400.
  return Number(membersOf(error).status) || 400;
}
