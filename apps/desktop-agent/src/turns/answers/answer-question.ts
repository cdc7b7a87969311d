import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { EvidenceCache, TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import type { BrowserAutomation } from '../../browser/browser-automation.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import { normalizeFollowUpSuggestions } from '../../planner/follow-ups.ts';
import type { AgentTurnOptions } from '../core/types.ts';
import { explainMissingAnswer } from '../results/ai-failure.ts';
import { plannedDirectAnswer } from './planned-direct-answer.ts';
import { unverifiedTaskAnswer } from './unverified-answer.ts';

export interface Question {
  readonly message: string;
  readonly planned: PlannedTurn;
  /** The planner's reply as it came, which may hold the answer, and the conversation that it answers. */
  readonly reply?: JsonRecord;
  readonly conversation?: AgentTurnOptions['conversationMessages'];
  /** What earlier steps of the same task found out. */
  readonly taskEvidence?: JsonRecord;
  readonly turn: Partial<AgentTurnOptions>;
}

export type AnswerQuestion = (question: Question) => Promise<TaskExecution>;

export interface AnswerTools {
  readonly ai: Pick<HostedAI, 'answerWithOpenAI' | 'answerAskPageWithAI' | 'answerFromEvidenceCache'>;
  readonly browserAutomation: Pick<BrowserAutomation, 'readBrowserPageSource'>;
}

/** Answers in words: with what the planner already wrote, else from the page, from what was read before, or anew. */
export function createQuestionAnswering({ ai, browserAutomation }: AnswerTools): AnswerQuestion {
  return async function answerQuestion(question) {
    const { message, planned, reply, conversation, taskEvidence, turn } = question;
    // The steps before may have led the page elsewhere, and what they found is what counts.
    const page = taskEvidence ? null : await readOpenPage(turn);
    const pageEvidence = page?.ok ? evidenceOf(page) : null;
    const context = {
      ...turn,
      message,
      conversationMessages: conversation,
      pageEvidence,
      routingPlan: planned,
    };
    const written = plannedDirectAnswer(reply, context);
    if (written) return toExecution(written);
    // What a page says can only be told by who has read it.
    if (page && !page.ok) return { ...page, action: 'direct_answer', presentation: 'conversation' };
    try {
      const execution = toExecution(await ask(question, pageEvidence));
      return pageEvidence ? { ...execution, evidenceCache: pageEvidence } : execution;
    } catch (error) {
      const failure = explainMissingAnswer(error);
      if (failure) return failure;
      throw error;
    }
  };

  async function ask(question: Question, pageEvidence: EvidenceCache | null): Promise<JsonRecord> {
    const { message, planned, taskEvidence, turn } = question;
    const { conversationMessages, screenContext, evidenceCache, responseMode } = turn;
    const asked = { message, conversationMessages, ...(screenContext && { screenContext }) };
    const requiresCurrentData = planned.requires_current_data === true;
    if (taskEvidence) return ai.answerWithOpenAI({ ...asked, taskEvidence, requiresCurrentData });
    if (planned.use_evidence_cache === true && evidenceCache) {
      return ai.answerFromEvidenceCache({ ...asked, evidenceCache });
    }
    if (pageEvidence) {
      return ai.answerAskPageWithAI({ ...asked, pageEvidence, forceResearch: requiresCurrentData });
    }
    return ai.answerWithOpenAI({
      ...asked,
      requiresCurrentData,
      responseMode,
      attachments: turn.conversationAttachments,
      sourceWebsiteUrl: turn.sourceWebsiteUrl ?? (turn.activePageContext ? turn.activeBrowserUrl : null),
      routingPlan: planned,
    });
  }

  async function readOpenPage(turn: Question['turn']): Promise<TaskExecution | null> {
    const { activePageContext, activeBrowserPage: lockedPage, activeBrowserUrl: requestedUrl } = turn;
    if (!activePageContext || !lockedPage || !requestedUrl) return null;
    return browserAutomation.readBrowserPageSource({ lockedPage, requestedUrl, rootDir: turn.rootDir });
  }
}

function evidenceOf({ output }: TaskExecution): EvidenceCache {
  const { sourceUrl, title, content } = membersOf(output);
  return {
    action: 'read_page_content',
    url: textOf(sourceUrl),
    title: textOf(title),
    visibleText: textOf(content),
    capturedAt: new Date().toISOString(),
  };
}

function toExecution(reply: JsonRecord): TaskExecution {
  const data = membersOf(reply.data);
  const answered = {
    action: 'direct_answer',
    source: textOf(reply.source),
    presentation: 'conversation',
    sources: listOf(data.sources),
    followUpSuggestions: normalizeFollowUpSuggestions({ suggestions: data.followUpSuggestions }),
  };
  const unverified = unverifiedTaskAnswer(reply);
  if (unverified) return { ...answered, ...unverified, ok: false };
  const message = textOf(data.answer).trim();
  if (reply.ok === true && message) return { ...answered, ok: true, message, output: { answer: message } };
  return { ...answered, ok: false, reason: 'answer_unavailable', retryable: true, message: NO_ANSWER };
}

const NO_ANSWER = 'I couldn’t find an answer to this. Try again, or ask in other words.';
