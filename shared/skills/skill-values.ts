// What skills are told and what they give, by the names that they tell and workflows bind to.
import type { AnyFacts } from '../ai/operations.ts';
import type { ReplyForms } from '../ai/replies/forms.ts';
import type { UnreadMembers } from '../checks.ts';
import type { CalendarMeeting, MeetingAttendee } from '../integrations/calendar.ts';
import type { JobSearchInputs } from '../jobs/job-search.ts';
import type { PreparedPost } from '../publishing/contract.ts';
import type { SocialReply } from '../text/social-sections.ts';
import type { TaskInputs } from '../turns/plan.ts';

/** What a skill is told: as an action, or for a question to the AI. */
export type SkillInputs = TaskInputs & AnyFacts & UnreadMembers<JobSearchInputs>;

type Found<Operation extends keyof ReplyForms> = ReplyForms[Operation] extends { readonly data: infer Data }
  ? Data
  : never;

/** What the skill of an action gives to later steps, and to the card that shows its result. */
export interface SkillOutputs {
  get_calendar_meetings: { readonly meetings: readonly CalendarMeeting[] };
  get_external_calendar_meeting: {
    readonly meeting: CalendarMeeting;
    /** Those who are not of the person's own organisation. */
    readonly externalAttendees: readonly Pick<MeetingAttendee, 'email'>[];
  };
  get_meeting_conversation_context: { readonly available: boolean; readonly summary?: string };
  research_meeting_participants: Found<'researchMeetingParticipantsWithAI'>;
  compose_meeting_brief: {
    readonly brief: Found<'composeMeetingBriefWithAI'>;
    readonly markdown: string;
  };
  get_jira_sprint_progress: Omit<ReplyForms['summarizeJiraSprint'], 'ok' | 'message'> & {
    readonly date: string;
    readonly siteUrl: string;
  };
  critique_url_ux: Found<'critiqueUxWithAI'>;
  extract_page_entities: Found<'extractPageEntitiesWithAI'>;
  research_public_entities: Found<'researchPublicEntitiesWithAI'>;
  generate_market_intelligence_report: Found<'generateMarketIntelligenceReportWithAI'>;
  repurpose_social_content: SocialReply & { readonly markdown: string };
  prepare_content_document: Pick<PreparedPost, 'documentId' | 'revision' | 'title' | 'path' | 'body'>;
  prepare_wordpress_publish: PreparedPost;
}

/** An action's output before anybody has looked at what the members hold. */
export type OutputOf<Action extends keyof SkillOutputs> = {
  readonly [Name in keyof SkillOutputs[Action]]: unknown;
};
