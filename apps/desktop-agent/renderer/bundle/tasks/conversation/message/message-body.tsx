import type { ConversationMessage } from '../../../../contracts/tasks/conversation/conversation.ts';
import { answerContent } from '../../answers/answer-content.ts';
import { CalendarInvitationCard } from '../../answers/invitations/calendar-invitation-card.tsx';
import { RevenueSummary } from '../../answers/revenue-summary.tsx';
import { StructuredResultContent } from '../../answers/structured/structured-result-content.tsx';
import { isJobSearchResult, JobSearchResultsBody } from './job-search-results.tsx';
import { MarkdownBody } from './markdown-body.tsx';
import { ResponseIndicator } from './response-indicator.tsx';
import { UserMessageText } from './user-message-text.tsx';

export interface MessageBodyProps {
  readonly message: ConversationMessage;
  /** As much of the text as shows already. */
  readonly shownText: string;
}

/** What a message says, in the form that tells it best. */
export function MessageBody({ message, shownText }: MessageBodyProps) {
  const { role, text, state, isLiveStreaming, calendarEvent, chartmogul } = message;
  if (role === 'user') return <UserMessageText text={text} />;
  if (state === 'responding') return <ResponseIndicator title={message.activityTitle} />;
  if (isLiveStreaming) return <MarkdownBody text={shownText} isGrowing />;
  if (calendarEvent) return <CalendarInvitationCard event={calendarEvent} sent />;
  if (chartmogul) {
    return (
      <div className="message-structured-result">
        <RevenueSummary model={chartmogul} />
      </div>
    );
  }
  if (message.content) {
    return (
      <div className="message-structured-result">
        <StructuredResultContent content={message.content} handlers={answerContent.handlers} />
      </div>
    );
  }
  if (message.resultLayout === 'job_search_results' || isJobSearchResult(shownText)) {
    return <JobSearchResultsBody text={shownText} />;
  }
  return <MarkdownBody text={shownText} isGrowing={shownText !== text} />;
}
