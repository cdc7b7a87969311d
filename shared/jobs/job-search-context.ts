import { type LimitsOf, limitsWithin, listOf, membersOf, textOf } from '../checks.ts';

export const JOB_SEARCH_CEILINGS = { messages: 12, messageChars: 3_000, totalChars: 12_000 } as const;
export type JobSearchContextBudget = LimitsOf<typeof JOB_SEARCH_CEILINGS>;

export interface JobSearchMessage {
  role: 'user' | 'assistant';
  text: string;
}

export function validateJobSearchContext(value: unknown): JobSearchContextBudget {
  return limitsWithin(JOB_SEARCH_CEILINGS, value, 'Invalid Job Search context budget.');
}

/** The latest of the conversation that fits the budget, oldest first. */
export function compactJobSearchContext(
  conversation: unknown,
  budget: JobSearchContextBudget,
): JobSearchMessage[] {
  const limits = validateJobSearchContext(budget);
  const history: JobSearchMessage[] = [];
  let size = 0;
  for (const entry of listOf(conversation).slice(-limits.messages).reverse()) {
    const { role, text } = membersOf(entry);
    if (role !== 'user' && role !== 'assistant') continue;
    const message: JobSearchMessage = { role, text: textOf(text).trim().slice(0, limits.messageChars) };
    if (!message.text) continue;
    size += JSON.stringify(message).length;
    if (size > limits.totalChars) break;
    history.push(message);
  }
  return history.reverse();
}
