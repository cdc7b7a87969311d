// Faults that the compiler must refuse. Nothing runs this file: it fails the type check when one of them gets through.

import type { BillingCapability } from '../ai/billing-capabilities.ts';
import type { AIOperationFacts } from '../ai/operations.ts';
import type { validateProviderPlanningFeedback } from '../ai/planning-feedback.ts';
import type { CallFailure, DisplaySnapshot } from '../ai/replies/capability-reply.ts';
import type { FoundJob, ReportedIssue, SettledInvite } from '../ai/replies/forms.ts';
import { type MembersNamedBy, text } from '../ai/replies/members.ts';
import type { AIReply, UnreadReply, WrittenReply } from '../ai/replies/replies.ts';
import type { HostMethodRows } from '../bridge/host-methods.ts';
import type { AgentInteraction } from '../catalog/agent-interactions.ts';
import { isRecord, listOf, membersOf, type Unread } from '../checks.ts';
import type { Shaped } from '../shapes.ts';
import type { OutputOf } from '../skills/skill-values.ts';
import type { TaskPlan } from '../tasks/task-plan.ts';
import type { SocialPost } from '../text/social-sections.ts';
import type { PendingTask, TaskExecution } from '../turns/execution.ts';
import type { PlannedTask, PlannedTurn } from '../turns/plan.ts';
import type { SpokenAction } from '../voice/auto-browse.ts';
import type { EditorRefusal } from '../writing/editor.ts';
import type { MethodArgument, MethodAt, MethodResult, PageMethods } from './host.ts';
import type { HostedReplies, HostedReplyAt } from './hosted-replies.ts';
import type { KnownTarget, RouteAt, RouteResult } from './routes.ts';

type WrittenInputs = NonNullable<NonNullable<WrittenReply<'authorWorkflowWithAI'>['workflow']>['inputs']>;

type ToldFeedback = Shaped<typeof validateProviderPlanningFeedback>;

export type Refused = [
  // @ts-expect-error: a misspelt member of a plan
  PlannedTurn['missing_feilds'],
  // @ts-expect-error: of its task
  NonNullable<PlannedTurn['task']>['url_or_qeury'],
  // @ts-expect-error: of an execution
  TaskExecution['needsUserImput'],
];

// @ts-expect-error: a host method's answer of another kind
export const answer: MethodResult<MethodAt<'orvan-clipboard:write-text'>> = 42;
// @ts-expect-error: a misspelt preference
export const preference: Parameters<NonNullable<PageMethods['getUiPreference']>> = ['themeMood'];
// @ts-expect-error: a misspelt capability
export const capability: BillingCapability = 'live_serach';
// @ts-expect-error: a route's answer of another kind
export const status: RouteResult<RouteAt<'GET', '/api/status'>> = { ok: true };
// @ts-expect-error: a route that no contract has
export const target: KnownTarget<'PUT', '/api/status'> = '/api/status';
// @ts-expect-error: a query under a name that the route doesn't read
export const query: KnownTarget<'GET', '/api/proposals?taskId=1'> = '/api/proposals?taskId=1';
// @ts-expect-error: a host method that would lose its second argument on the way
export const row: HostMethodRows['controlDownload'] = { channel: 'x', takes: ['text'], internal: true };
// @ts-expect-error: or whose second argument would arrive as `false`
export const takes: HostMethodRows['controlDownload']['takes'] = ['text', 'flag'];
// @ts-expect-error: or whose second would arrive as the default of its third
export const swapped: HostMethodRows['importChromePasswords']['takes'][1] = 'importBrowser';
// @ts-expect-error: a member of an argument, under a name that no page sends
export const file = (request: MethodArgument<'writtenFile'>) => membersOf(request).filePath;
// @ts-expect-error: an answer that grows under another name, so that every call would fail
export const grown: DisplaySnapshot = { type: 'display.snapshot', content: '' };
// @ts-expect-error: what a failed call says, under a name that the service doesn't write
export const failed = (failure: Unread<CallFailure>) => membersOf(failure).canRetry;
// @ts-expect-error: a misspelt member of an invitation, which nobody could hand on
export const code = (invitation: HostedReplyAt<'/usage/v1/referrals'>) => invitation.kode;
// @ts-expect-error: or which the hosted service gives under another name
export const offer: HostedReplies['GET /public/v1/default-browser-offer'] = { offers: [] };
// @ts-expect-error: what a picture is billed as, which nobody bills
export const picture: WrittenReply<'imageOptions'> = { billingCapability: 'image_generation_big' };
// @ts-expect-error: a misspelt member of a decision, without which the person would never be asked
export const asks: Partial<WrittenReply<'browserMCPDecision'>> = { needsUserInput: true };
// @ts-expect-error: a misspelt member of a reply's list
export const checks = (turn: AIReply<'computerTurn'>) => listOf(turn.calls).map(membersOf)[0]?.safetyCheck;
// @ts-expect-error: a misspelt detail of an invitation, for which the runtime refuses all of it
export const invite: WrittenReply<'normalizeCalendarInvite'>['task'] = { action: '', durationMinute: 30 };
// @ts-expect-error: a misspelt member of an issue in the report on a sprint, which would lose its title
export const title = (issue: Unread<ReportedIssue>) => membersOf(issue).sumary;
// @ts-expect-error: a misspelt member of a found job, which nobody would be offered
export const wanted = (job: Unread<FoundJob>) => membersOf(job).meetPreferences;
// @ts-expect-error: a misspelt member of a longer task, whose steps would never run
export const stepsOf = (plan: TaskPlan) => plan.step;
// @ts-expect-error: a misspelt member of a social post, whose hashtags the person would miss
export const tags = (post: SocialPost) => membersOf(post).hashtag;
// @ts-expect-error: a misspelt limit, which would let a task that may only read change things
export const task: PlannedTask = { enforcedRisk: 'readonly' };
// @ts-expect-error: a misspelt reason, for which nobody waits
export const execution: TaskExecution = { ok: false, reason: 'provider_connection_require' };
// @ts-expect-error: a misspelt action of a result, which loses its buttons and its place in the history
export const done: TaskExecution = { ok: true, action: 'get_calendar_meeting' };
// @ts-expect-error: of a task that waits, which would never go on
export const waiting: PendingTask = { action: 'send_emails' };
// @ts-expect-error: a misspelt member of a reply that may be missing
export const chosen = (reply: UnreadReply<'selectMediaResult'> | null) => membersOf(reply).indx;
// @ts-expect-error: what the cookie policy decides, under another name than the host reads
export const site: WrittenReply<'classifyCookieSites'>['data']['sites'][0] = { id: '1', verdict: 'none' };
// @ts-expect-error: a misspelt field of a spoken command, which would do nothing
export const spoken: SpokenAction = { tab: 'tab-1' };
// @ts-expect-error: a misspelt way to run an agent, which the desktop would refuse
export const runsAs: AgentInteraction = 'job_search_caht';
// @ts-expect-error: a misspelt option of a host method, which the host would never follow
export const option = (options: { readonly withWindow?: boolean }) => membersOf(options).withWindows;
// @ts-expect-error: a misspelt member of a meeting, which would have no title in the answer
export const meetings = ({ meetings }: TaskExecution) => listOf(meetings).map((meeting) => meeting.tilte);
// @ts-expect-error: the same where it was asked whether it is a record
export const records = ({ meetings }: TaskExecution) => listOf(meetings).filter(isRecord)[0]?.tilte;
// @ts-expect-error: a proposal of a kind that has no card, so that the person would approve it unseen
export const proposed: TaskExecution = { ok: false, approvalPreview: { kind: 'text_files' } };
// @ts-expect-error: why an editor did nothing, in a word for which the panel has no sentence
export const refusal: EditorRefusal = { ok: false, reason: 'in_lists' };
// @ts-expect-error: a misspelt member of what an automation asks for, which nobody would have to fill in
export const asked: WrittenInputs = { type: 'object', properties: {}, requird: ['company'] };
// @ts-expect-error: a misspelt output of a skill, which the next step of an automation would not find
export const found: OutputOf<'get_external_calendar_meeting'> = { meeting: {}, externalAttendes: [] };
// @ts-expect-error: a misspelt time zone in the schema of a reply, so that the invitation has another time
export const zone: MembersNamedBy<SettledInvite> = { timezoned: text };
// @ts-expect-error: a fact about a job under a name that the service refuses
export const job: AIOperationFacts<'analyzeJobListingWithAI'>['job'] = { title: '', companyName: '' };
// @ts-expect-error: why a connected app's answer was refused, under a name for which the planner is refused
export const feedback: ToldFeedback = { kind: 'unowned_input', missingField: '', allowedFields: [] };
