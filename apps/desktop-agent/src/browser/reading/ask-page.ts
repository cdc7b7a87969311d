// A question about the page in front of the user: what is read of the page, and what becomes of the answer.
import type { Page } from 'playwright-core';

import type { AIOperationFacts } from '#shared/ai/operations.ts';
import type { Answer } from '#shared/ai/replies/answers.ts';
import { isSecretField, SENSITIVE_FIELDS } from '#shared/browser/sensitive-fields.ts';
import { withHelper } from '#shared/browser/with-helper.ts';
import { codedError } from '#shared/coded-error.ts';
import { compactAskPageEvidence } from '#shared/policy/context/compact-page.ts';
import { requireFeatureContext } from '../../hosted/ai/context-budgets.ts';
import { readBrowserContext } from '../safety/bounded-read.ts';
import { readAskPage } from './ask-page.in-page.ts';
import type { PolicyReader } from './open-document.ts';

const READ_TIMEOUT_MS = 15_000;

type AskFacts = AIOperationFacts<'answerAskPageWithAI'>;

/** The page's text and structure within the policy's limits. The fallback stands in for a page that gives none. */
export async function collectAskPageContent(page: Page, productPolicy: PolicyReader, fallbackText = '') {
  const limits = requireFeatureContext(productPolicy, 'askPage');
  const evaluate = () =>
    page
      .evaluate(withHelper(isSecretField, readAskPage), { limits, sensitive: SENSITIVE_FIELDS })
      .catch(() => null);
  const read = await readBrowserContext(evaluate, { timeoutMs: READ_TIMEOUT_MS });
  return compactAskPageEvidence({ ...read, visibleText: read?.visibleText || fallbackText }, limits);
}

export interface PageQuestion extends AskFacts {
  readonly answer: (facts: AskFacts) => Promise<Answer>;
}

/** The checked result of the answering operation. Null when it takes the browser to answer. */
export async function answerAskPage({ answer, ...facts }: PageQuestion): Promise<Answer | null> {
  const result = await answer(facts);
  const { ok, data } = result;
  if (!ok) throw codedError('AI_RESPONSE_INVALID', 'Ask could not produce a structured answer.');
  if (data.needs_browser) return null;
  if (!data.answer.trim())
    throw codedError('SOURCE_VERIFICATION_FAILED', 'Ask did not return a usable answer.');
  return result;
}

export function answerVerificationWarning(data: Answer['data']): string {
  return data.verification_status === 'unverified' ? data.verification_warning.trim() : '';
}

/** The answer as it is shown: with the recommendations and sources that it does not link itself, and its warning. */
export function askPageDisplayAnswer(data: Answer['data']): string {
  const answer = data.answer.trim();
  const recommendations = secureLinks(data.recommendations).filter(({ title }) => title);
  const sources = secureLinks(data.sources.map((source) => ({ ...source, reason: '' }))).filter(
    ({ url }) => !recommendations.some((recommended) => recommended.url === url),
  );

  function block(heading: string, links: typeof sources): string {
    const lines = links
      .filter(({ url }) => !answer.includes(url))
      .map(
        ({ title, url, reason }, index) =>
          `${index + 1}. ${linkTo(url, title || url)}${reason && ` — ${reason}`}`,
      );
    return lines.length > 0 ? [heading, ...lines].join('\n') : '';
  }

  const blocks = [block('Recommendations:', recommendations), block('Sources:', sources)];
  return [answer, ...blocks, answerVerificationWarning(data)].filter(Boolean).join('\n\n');
}

function secureLinks(list: Answer['data']['recommendations']) {
  return list
    .map(({ title, url, reason }) => ({ title: title.trim(), url, reason: reason.trim() }))
    .filter(({ url }) => /^https:\/\//i.test(url));
}

/** A link in an answer. A title is a page's own word: it must not end the link and begin another. */
const linkTo = (url: string, title: string) => `[${title.replace(/[[\]\\]/g, '\\$&')}](${url})`;
