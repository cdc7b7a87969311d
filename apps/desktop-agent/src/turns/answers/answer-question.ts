import type { Answer } from '#shared/ai/replies/answers.ts';
import { parseReply } from '#shared/ai/replies/replies.ts';
import { isOneOf, type JsonRecord, membersOf, type Unread } from '#shared/checks.ts';
import { errorCode } from '#shared/coded-error.ts';
import type { PostFacts } from '#shared/publishing/contract.ts';
import { createSecretMask, isNumber, toldIn } from '#shared/secrets/hide-secrets.ts';
import type { EvidenceCache, TaskExecution } from '#shared/turns/execution.ts';
import { isPlainNo } from '#shared/turns/plain-no.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import {
  type AskedPage,
  answerAskPage,
  askPageDisplayAnswer,
  type BrowserAutomation,
} from '../../browser/contract.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import type { PlannerReply } from '../../planner/conversation/plan-conversation-turn.ts';
import { normalizeFollowUpSuggestions } from '../../planner/follow-ups.ts';
import { withWaitingSteps } from '../conversation/waiting-tasks.ts';
import type { AgentTurnOptions } from '../core/types.ts';
import { type ActionExecutors, findExecutor } from '../executors/action-executor.ts';
import { explainMissingAnswer } from '../results/ai-failure.ts';
import { plannedDirectAnswer } from './planned-direct-answer.ts';
import { unverifiedTaskAnswer } from './unverified-answer.ts';

export interface Question {
  readonly message: string;
  readonly planned: PlannedTurn;
  /** The planner's reply as it came, which may hold the answer, and the conversation that it answers. */
  readonly reply?: PlannerReply;
  readonly conversation?: AgentTurnOptions['conversationMessages'];
  /** What earlier steps of the same task found out. */
  readonly taskEvidence?: JsonRecord;
  /** Whether it builds on a step that has read something. Else what is asked about may stand on the open page. */
  readonly buildsOnReading?: boolean;
  /** Later steps of the task use the text as it stands. */
  readonly hasDependentSteps?: boolean;
  readonly turn: Partial<AgentTurnOptions>;
}

export type AnswerQuestion = (question: Question) => Promise<TaskExecution>;

export interface AnswerTools {
  readonly ai: Pick<HostedAI, 'answerWithOpenAI' | 'answerAskPageWithAI' | 'answerFromEvidenceCache'>;
  readonly browserAutomation: Pick<
    BrowserAutomation,
    'readPageForQuestion' | 'readPageText' | 'watchOpenDocuments'
  >;
  readonly executors: ActionExecutors;
}

/** Answers in words: with what the planner already wrote, else from the page, from what was read before, or anew. */
export function createQuestionAnswering({ ai, browserAutomation, executors }: AnswerTools): AnswerQuestion {
  return async function answerQuestion(question) {
    const { message, planned, reply = {}, conversation, taskEvidence, turn } = question;
    // A bare no asks nothing of the page: the planner has answered it already.
    const isNo = planned.refuses_pending === true && isPlainNo(message);
    // The steps before may have led the page elsewhere, and what they found is what counts.
    const page = isNo || question.buildsOnReading ? null : await readOpenPage(question);
    const pageEvidence = page?.ok ? page.evidence : null;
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
    if (page && !page.ok && !taskEvidence)
      return { ...page, action: 'direct_answer', presentation: 'conversation' };
    try {
      const answer = await ask(question, pageEvidence);
      if (!answer) return await lookUpOnSite(question);
      return {
        ...toExecution(answer),
        ...(page?.ok && !page.isUnread && { evidenceCache: worthKeeping(page.evidence) }),
      };
    } catch (error) {
      if (UNUSABLE_ANSWERS.includes(errorCode(error))) return noAnswer();
      const failure = explainMissingAnswer(error);
      if (failure) return failure;
      throw error;
    }
  };

  /** Has a question answered. Null when it takes clicking on the open page. */
  async function ask(question: Question, pageEvidence: EvidenceCache | null): Promise<Answer | null> {
    const { message, planned, taskEvidence, hasDependentSteps, turn } = question;
    const { screenContext, evidenceCache, responseMode } = turn;
    const conversationMessages = withWaitingSteps(turn, planned);
    const asked = { message, conversationMessages, ...(screenContext && { screenContext }) };
    const requiresCurrentData = planned.requires_current_data === true;
    const used = hasDependentSteps && { hasDependentSteps };
    const post = postOf(evidenceCache);
    const { conversationAttachments: attachments } = turn;
    if (taskEvidence) {
      const read = { taskEvidence, ...(pageEvidence && { pageEvidence }) };
      return ai.answerWithOpenAI({ ...asked, ...used, ...read, attachments, requiresCurrentData });
    }
    if (planned.use_evidence_cache === true && evidenceCache) {
      return ai.answerFromEvidenceCache({ ...asked, evidenceCache });
    }
    if (pageEvidence) {
      const about = {
        pageEvidence,
        forceResearch: requiresCurrentData,
        ...(used && { requestContext: used }),
      };
      // Only the general operation takes files, and it takes a page with them.
      const withFiles = () =>
        ai.answerWithOpenAI({ ...asked, ...used, pageEvidence, attachments, requiresCurrentData });
      const answer = attachments?.length ? withFiles : ai.answerAskPageWithAI;
      const result = await answerAskPage({ ...asked, ...post, ...about, answer });
      return result && { ...result, data: { ...result.data, answer: askPageDisplayAnswer(result.data) } };
    }
    return ai.answerWithOpenAI({
      ...asked,
      ...used,
      ...post,
      requiresCurrentData,
      responseMode,
      attachments,
      sourceWebsiteUrl: turn.sourceWebsiteUrl ?? (turn.activePageContext ? turn.activeBrowserUrl : null),
      routingPlan: planned,
    });
  }

  async function readOpenPage({ message, taskEvidence, turn }: Question): Promise<AskedPage | null> {
    const { activePageContext, activeBrowserPage: page, activeBrowserUrl: url } = turn;
    const { pageWhenAsked, isStepUnconfirmed } = turn;
    if (!activePageContext || !page || !url) return null;
    const now = await browserAutomation.readPageForQuestion(page, url, message);
    const hasMoved = !now.ok && isOneOf(now.reason, ['source_page_unavailable', 'source_page_changed']);
    const before = hasMoved && !taskEvidence ? await pageWhenAsked : null;
    if (before?.ok) return before;
    if (now.ok || !isStepUnconfirmed) return now;
    // An order that was stopped on its way leads the page on. Until then the conversation tells how it stands.
    if (!hasMoved) return null;
    const after = await browserAutomation.readPageForQuestion(page, page.url(), message);
    return after.ok ? after : null;
  }

  /** Hands a question to the agent on the open page, which may only look. */
  async function lookUpOnSite({ message, turn }: Question): Promise<TaskExecution> {
    const execute = findExecutor(executors, 'sandboxed_browser_steps');
    if (!execute || !parseWebUrl(turn.activeBrowserUrl)) return noAnswer();
    const parameters = {
      description: message,
      url_or_query: turn.activeBrowserUrl,
      enforcedRisk: 'read_only',
    };
    return execute({ parameters, browserRuntime: null, turn });
  }
}

/** The text of the post that the conversation was last about. Messages only name it, and it may be wanted otherwise. */
function postOf(evidence: EvidenceCache | null | undefined) {
  const { action, title, visibleText, extractedData } = evidence ?? {};
  if (action !== 'publish_wordpress_document' || !visibleText) return {};
  const { published } = membersOf(extractedData as Unread<PostFacts>);
  const { title: standing, body } = membersOf(published);
  const post = `The post “${title}”:\n\n${visibleText}`;
  if (!body || body === visibleText) return { currentResult: post };
  const onBlog = `What stands on the blog, “${standing}”:\n\n${body}`;
  return { currentResult: `${onBlog}\n\nWhat was put forward since then. ${post}` };
}

const UNUSABLE_ANSWERS = ['AI_RESPONSE_INVALID', 'SOURCE_VERIFICATION_FAILED'];

/** What a follow-up needs of a page: neither the values of its fields nor a picture go into the history. */
function worthKeeping({ sections, imageDataUrl: _picture, ...kept }: EvidenceCache): EvidenceCache {
  // Only the sections tell which words the person has written into a field.
  const withoutWritten = createSecretMask([...toldIn(sections)], isNumber);
  return { ...kept, ...(kept.visibleText && { visibleText: withoutWritten(kept.visibleText) }) };
}

function toExecution(reply: Answer): TaskExecution {
  const { ok, source, data } = reply;
  const answered: Partial<TaskExecution> = {
    action: 'direct_answer',
    source,
    presentation: 'conversation',
    sources: [...data.sources],
    followUpSuggestions: normalizeFollowUpSuggestions({ suggestions: data.followUpSuggestions }),
  };
  const unverified = unverifiedTaskAnswer(reply);
  if (unverified) return { ...answered, ...unverified, ok: false };
  const message = data.answer.trim();
  if (ok && message) {
    const { remark } = data;
    return { ...answered, ok: true, message, output: { answer: message, ...(remark && { remark }) } };
  }
  return { ...answered, ok: false, reason: 'answer_unavailable', retryable: true, message: NO_ANSWER };
}

const noAnswer = () => toExecution(parseReply('answerWithOpenAI', null));

const NO_ANSWER = 'I couldn’t find an answer to this. Try again, or ask in other words.';
