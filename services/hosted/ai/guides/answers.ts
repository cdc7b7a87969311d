import { normalizeEvidenceVerification } from '#shared/ai/evidence/verification.ts';
import type { AIOperation } from '#shared/ai/operations.ts';
import { type JsonRecord, listOf, textOf } from '#shared/checks.ts';
import type { OperationResult } from '../operation.ts';
import { choice, flag, list, number, record, text, told } from './form.ts';
import { asData, asMember, asWritten, type OperationGuide } from './guide.ts';

const answerForm = record({
  answer: told(text, 'What the person reads. Markdown. When something is missing, what you need instead.'),
  'needs_input?': told(flag, 'Only the person can tell what is missing.'),
  'needs_browser?': told(flag, 'A website has to be looked at first.'),
  'missing_fields?': list(text),
  'reason?': told(text, 'Why the facts do not answer it.'),
  'sources?': told(
    list(record({ title: text, url: text }), 8),
    'Pages among the facts that the answer rests on.',
  ),
  'followUpSuggestions?': told(list(text, 3), 'What the person may want to ask next, in their words.'),
});

const answerGuide = (purpose: string): OperationGuide => ({
  purpose,
  form: answerForm,
  finish: finishAnswer,
});

export const answerGuides = {
  answerWithOpenAI:
    answerGuide(`Answer the message. pageEvidence, taskEvidence and attachments hold what was read for it; an answer about
them rests on them alone. You cannot look anything up: when the message needs current facts that are not among
the facts, set needs_browser.`),
  answerAskPageWithAI: answerGuide(
    `Answer a question about the page in pageEvidence, from what the page says. When it does not say, tell so.`,
  ),
  answerFromEvidenceCache:
    answerGuide(`Answer the message from what was read before, in evidenceCache. Use general knowledge only when
allowDomainKnowledge is true.`),
  verifyTaskEvidenceWithAI: {
    purpose: `Judge whether the answer does what the request asks, by the evidence alone. Split the request into its
requirements and check each one. Be strict: what the evidence does not show is not satisfied.`,
    form: record({
      satisfies_request: flag,
      reason: text,
      'confidence?': number,
      checks: list(
        record({
          requirement: text,
          satisfied: flag,
          evidence_basis: told(text, 'The words of the evidence that show it.'),
          answer_support: told(text, 'The words of the answer that meet it.'),
        }),
      ),
    }),
    finish(written) {
      const data = normalizeEvidenceVerification(written);
      return { result: { ok: true, data, acceptance: { accepted: data.satisfies_request } } };
    },
  },
  verifyResearchedAnswerRelevanceWithAI: {
    purpose: 'Judge whether the researched answer really answers the request, and not a similar one.',
    form: record({ relevant: flag, reason: text }),
    finish: asData,
  },
  summarizeCompletedExecution: {
    purpose: `Tell the person in one to three sentences what the finished task found or did, from execution alone. When
that says too little, repeat fallback.`,
    form: record({ message: text }),
    finish: asMember('message'),
  },
  suggestNextActions: {
    purpose: 'Suggest what the person may want to do after this task, at most three things, or nothing.',
    form: record({
      nextActions: list(
        record({
          label: told(text, 'A few words.'),
          command: told(text, 'The request, as the person would type it.'),
          risk: choice('read_only', 'navigation', 'draft'),
          'reason?': text,
        }),
        4,
      ),
    }),
    finish: asData,
  },
  answerBrowsingTime: {
    purpose: `Answer a question about how much time went to which websites. Durations are in milliseconds; tell them in
hours and minutes. previousMs is the period before.`,
    form: record({ message: text }),
    finish: asWritten,
  },
} satisfies Partial<Record<AIOperation, OperationGuide>>;

function finishAnswer(written: JsonRecord): OperationResult {
  const answer = textOf(written.answer).trim();
  const { needs_input = false, needs_browser = false } = written;
  const isComplete = answer !== '' && !needs_input && !needs_browser;
  const data = {
    ...written,
    answer,
    needs_input,
    needs_browser,
    needs_research: false,
    result_format: 'text',
    missing_fields: listOf(written.missing_fields),
    sources: listOf(written.sources),
    followUpSuggestions: listOf(written.followUpSuggestions),
  };
  return {
    result: {
      ok: true,
      source: 'model',
      acceptance: { accepted: isComplete },
      ...(!isComplete && { completion: { status: 'incomplete', message: answer } }),
      data,
      billingCompletion: { eligible: isComplete },
    },
    snapshots: isComplete ? [answer] : [],
  };
}
