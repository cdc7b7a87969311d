import type { AIReply } from '#shared/ai/replies/replies.ts';
import { isFilledText, isOneOf } from '#shared/checks.ts';
import { isPlainNo } from '#shared/turns/plain-no.ts';
import { isPlainYes } from '#shared/turns/plain-yes.ts';
import type { BodyOf } from '../../runtime/body-readers.ts';
import type { Proposals } from '../approvals/proposals.ts';

interface VoiceApprovalCollaborators {
  proposals: Pick<Proposals, 'peek' | 'hear' | 'expectWords'>;
  refuse: (approvalToken: string) => Promise<unknown>;
  /** What a spoken reply means for the proposal it answers. */
  interpret: (reply: { message: string; proposal: string }) => Promise<AIReply<'interpretVoiceApproval'>>;
}

interface VoiceApprovalAnswer {
  status: number;
  body: { ok: boolean; decision?: VoiceDecision; reason?: string; error?: string };
}

const DECISIONS = ['approve', 'reject', 'other'] as const;
type VoiceDecision = (typeof DECISIONS)[number] | 'unclear';

/** Stands for the window that was spoken to. */
const SPOKEN = 'spoken';

/** How sure the interpreter must be of a decision. */
const CERTAINTY = 0.95;

/** Tells what a spoken reply decides about a waiting step. It runs nothing: an approved step is granted apart. */
export async function voiceApprovalDecision(
  request: BodyOf<'POST /api/voice/approval-decision'>,
  { proposals, refuse, interpret }: VoiceApprovalCollaborators,
): Promise<VoiceApprovalAnswer> {
  const { approvalToken, transcript, threadId } = request;
  const isReply =
    isShortText(approvalToken, 200) && isFilledText(transcript, 2000) && typeof threadId === 'string';
  if (!isReply) {
    return { status: 400, body: { ok: false, error: 'A pending review and spoken reply are required.' } };
  }

  const approval = await proposals.peek(approvalToken);
  const proposal = approval?.threadId === threadId ? approval.voiceProposal : null;
  if (!isFilledText(proposal)) return expired();

  // Nobody approves by a press what these words may change or refuse.
  const reply = proposals.hear(threadId, transcript, { wasExpected: false });
  let understood: VoiceDecision = 'unclear';
  try {
    const meaning = await interpret({ message: transcript.trim(), proposal }).catch(() => ({}));
    const said = replyDecision(transcript.trim(), meaning);
    // A yes waits for that, too, when the step is taken.
    if (said === 'reject') await reply.untilHeardBefore(approvalToken);
    const waiting = await proposals.peek(approvalToken);
    if (!waiting) {
      // The step was decided in another way meanwhile.
      understood = 'other';
      return expired();
    }
    // Whoever is changing it means what they see, and not what was prepared.
    const isChanged = Object.keys(waiting.draft?.values ?? {}).length > 0;
    const decision = said === 'approve' && isChanged ? 'other' : said;
    if (decision === 'reject') await refuse(approvalToken);
    understood = decision;
    return { status: 200, body: { ok: true, decision } };
  } finally {
    // They come again, as a message of their own.
    if (understood === 'other') proposals.expectWords(threadId, SPOKEN, 1);
    reply.end(understood !== 'unclear');
  }
}

/**
 * What a reply decides, as the interpreter has understood it. Where that is uncertain, a mere yes is asked for again, and
 * words that may say more go on as a message: whoever corrects a step would otherwise approve it as it was.
 */
export function replyDecision(
  words: string,
  { decision, confidence }: AIReply<'interpretVoiceApproval'>,
): VoiceDecision {
  const isCertain = typeof confidence === 'number' && confidence >= CERTAINTY;
  if (isCertain && isOneOf(decision, DECISIONS)) return decision;
  if (decision === 'reject' && isPlainNo(words)) return 'reject';
  return isPlainYes(words) ? 'unclear' : 'other';
}

const isShortText = (value: unknown, longest: number): value is string =>
  typeof value === 'string' && value.length <= longest;

const expired = (): VoiceApprovalAnswer => ({ status: 409, body: { ok: false, reason: 'approval_expired' } });
