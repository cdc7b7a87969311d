import { isFilledText, type JsonRecord, listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import type { ReadBrowserPageSource } from '../../browser/contract.ts';
import type { MailMetadata } from '../../integrations/contract.ts';
import { isGmailSourceUrl } from '../../integrations/contract.ts';
import type { BrowserPage } from '../../runtime/browser-runtimes.ts';
import { plannedAction } from '../planned-action.ts';

/** One mail that is open, small enough to plan with. */
export interface PlannerPageEvidence {
  readonly sourceUrl: string;
  readonly title: string;
  readonly content: string;
  readonly metadata: unknown;
}

export interface PlannerPageRequest {
  readonly planned: PlannedTurn;
  readonly activePageContext: boolean;
  readonly pendingTask: PendingTask | null;
  readonly activeBrowserPage: BrowserPage | null;
  readonly activeBrowserUrl: string | null;
  readonly readSource: ReadBrowserPageSource;
}

const MOST_CONTENT = 8192;
const MOST_EVIDENCE = 16_384;

/**
 * The open mail that an invitation is to be prepared from. Whatever is longer or only partly there is left to the
 * preparation itself, and so is every failure.
 */
export async function capturePlannerPageSource(
  request: PlannerPageRequest,
): Promise<PlannerPageEvidence | null> {
  const { activeBrowserPage: page, activeBrowserUrl: url, activePageContext, pendingTask } = request;
  if (!preparesInvitation(request.planned) || !activePageContext || pendingTask) return null;
  if (!page || !url || !isGmailSourceUrl(url) || page.url() !== url) return null;
  try {
    const { ok, output } = membersOf(await request.readSource({ lockedPage: page, requestedUrl: url }));
    const evidence = ok === true && mailEvidence(url, membersOf(output));
    return evidence && JSON.stringify(evidence).length <= MOST_EVIDENCE ? evidence : null;
  } catch {
    return null;
  }
}

function preparesInvitation(planned: PlannedTurn): boolean {
  return (
    planned.requires_private_data === true &&
    Boolean(planned.source_requests?.private_read) &&
    plannedAction(planned) === 'send_calendar_invite'
  );
}

function mailEvidence(
  sourceUrl: string,
  { title, content, metadata, truncated }: JsonRecord,
): PlannerPageEvidence | null {
  const messages = listOf(membersOf(metadata as Unread<MailMetadata>).messages).map(membersOf);
  const [message] = messages;
  const isWhole = messages.length === 1 && message?.bodyVisible === true && message.bodyComplete !== false;
  if (truncated || !isWhole || !isFilledText(content, MOST_CONTENT)) return null;
  return { sourceUrl, title: textOf(title), content, metadata };
}
