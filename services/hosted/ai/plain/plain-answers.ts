import type { AIOperation, AnyFacts } from '#shared/ai/operations.ts';
import type { Answer } from '#shared/ai/replies/answers.ts';
import type { WrittenReply } from '#shared/ai/replies/replies.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { ActionId } from '#shared/turns/action-definitions.ts';
import type { EvidenceCache } from '#shared/turns/execution.ts';
import { conversationPlan, type PlanResult, refusedPlan } from '../conversation-plan.ts';
import type { AnswerOperation, OperationFailure, OperationReply, OperationResult } from '../operation.ts';
import { namedDestination } from './named-destination.ts';
import { quoteWithPages } from './quote-passages.ts';

const NO_MODEL = `No language model is connected, so ${BRAND_NAME} can’t answer this. Home shows how to connect one, below the field for tasks.`;

/** Does what needs no language model, and says so of everything else. Nothing is ever made up. */
export const answerPlainly: AnswerOperation = ({ operation, facts }) => {
  const answers: Readonly<Record<string, ((facts: AnyFacts) => OperationReply) | undefined>> = PLAIN_ANSWERS;
  const answer = answers[operation];
  return answer ? answer(membersOf(facts)) : NOT_POSSIBLE;
};

const PLAIN_ANSWERS: {
  readonly [Operation in AIOperation]?: (
    facts: AnyFacts,
  ) => OperationResult<WrittenReply<Operation>> | OperationFailure;
} = {
  planConversationTurn: planPlainly,
  answerWithOpenAI: ({ message, pageEvidence, taskEvidence, attachments }) =>
    quote(message, [pageEvidence, taskEvidence, ...listOf(attachments)]),
  answerAskPageWithAI: ({ message, pageEvidence }) => quote(message, [pageEvidence]),
  answerFromEvidenceCache: ({ message, evidenceCache }) => quote(message, [evidenceCache]),
  summarizeCompletedExecution: ({ fallback }) => ({ result: textOf(fallback) }),
  interpretCookieInstruction: () => ({ result: { ok: true, data: { understood: false, reply: NO_MODEL } } }),
  suggestNextActions: () => ({ result: { ok: true, data: { nextActions: [] } } }),
  // Answers from earlier steps. Nothing was ever learnt from any.
  browserMCPDecision: ({ kind }) =>
    kind === 'cache_feedback' ? { result: { checkpointMatched: false } } : NOT_POSSIBLE,
};

const NOT_POSSIBLE: OperationFailure = {
  status: 503,
  error: { message: NO_MODEL, code: 'AI_SERVICE_UNAVAILABLE', retryable: false },
};

function planPlainly(facts: AnyFacts): PlanResult {
  const destination = namedDestination(textOf(facts.message));
  if (destination) {
    const data = conversationPlan({
      status: 'ready',
      action: 'open_url' satisfies ActionId,
      task: { url_or_query: destination.url },
      effect: 'navigate',
      outcome: destination.outcome,
    });
    return { result: { ok: true, data } };
  }
  // Without a ready answer the application reads the page and asks about its text.
  if (facts.activePageContext === true) {
    return {
      result: {
        ok: true,
        data: conversationPlan({ status: 'ready', action: 'direct_answer' satisfies ActionId }),
      },
    };
  }
  return refusedPlan(NO_MODEL);
}

type Quotation = WrittenReply<'answerWithOpenAI'>;
type Source = Answer['data']['sources'][number];

type Quoted = EvidenceCache & { readonly text: string };

/** Quotes what answers a question: of a page, of what was kept of one, or of a file. */
function quote(message: unknown, given: readonly unknown[]): OperationResult<Quotation> {
  const sources = given.map((source) => membersOf(source as Unread<Quoted>));
  const texts = sources.map(({ visibleText, text }) => textOf(visibleText || text));
  const passages = quoteWithPages(textOf(message), texts.join('\n'));
  const accepted = passages.length > 0;
  const answer = accepted ? passages.map((passage) => `> ${passage}`).join('\n\n') : NO_MODEL;
  const pages = sources.filter(({ url }) => /^https?:/.test(textOf(url)));
  const quoted = accepted
    ? pages.map(({ title, url }): Source => ({ title: textOf(title ?? url), url: textOf(url) }))
    : [];
  return {
    result: {
      ok: true,
      source: 'quotation',
      acceptance: { accepted },
      ...(!accepted &&
        ({ completion: { status: 'incomplete', message: answer } } satisfies Partial<Quotation>)),
      data: {
        answer,
        needs_input: false,
        needs_browser: false,
        needs_research: false,
        result_format: 'text',
        missing_fields: [],
        sources: quoted,
        followUpSuggestions: [],
      },
      billingCompletion: { eligible: false },
    },
    snapshots: accepted ? [answer] : [],
  };
}
