/*
 * Decides whether an execution can be shown as a card, and builds that card's data. The kinds are
 * tried in a fixed order: social posts, revenue, sprint status, meetings, balance; null means that
 * no card fits. Each kind first looks for structured output, directly or inside a workflow run,
 * and revenue and sprint status can also be read from the answer's text. Outputs are treated as
 * unread data, so fields are checked or given defaults before they reach a card.
 */
import type { ReportedIssue } from '#shared/ai/replies/forms.ts';
import type { KnownSkillId } from '#shared/catalog/known-ids.ts';
import {
  isRecord,
  type JsonRecord,
  listOf,
  membersOf,
  textOf,
  type Unread,
  type UnreadMembers,
} from '#shared/checks.ts';
import type { CalendarMeeting } from '#shared/integrations/calendar.ts';
import type { SkillOutputs } from '#shared/skills/skill-values.ts';
import {
  type SocialReply,
  socialSections,
  type SocialPost as WrittenSocialPost,
} from '#shared/text/social-sections.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type {
  StructuredResultController,
  StructuredResultControllerFeature,
} from '../../contracts/tasks/answers/result-features.ts';
import type {
  SocialPost,
  SocialResult,
  SprintIssue,
  SprintResult,
  StructuredResult,
} from '../../contracts/tasks/answers/structured-result.ts';
import { meetingJoinUrl } from '../utilities/calendar-utils.ts';
import {
  chartmogulCompactViewModel,
  chartmogulResultViewModel,
  metricsOf,
  parseChartmogulCustomers,
  revenueExecution,
  runOutput,
  voiceModeChartmogulData,
} from './revenue-models.ts';

type Sources = Parameters<StructuredResultControllerFeature['init']>[0];
type Execution = Parameters<StructuredResultController['renderStructuredResult']>[0];
type SprintStatus = Omit<SprintResult, 'kind' | 'noBlockers'>;

const SPRINT_SKILL = 'jira.sprint.yesterday' satisfies KnownSkillId;
/**
 * "Sprint status for Monday. Completed (1): ST-1 Fix login In progress (0): Blockers: none" gives
 * one completed item and an empty progress list. The space after each colon is optional, because
 * an empty list must leave it to the words that follow. The day cannot contain a full stop.
 */
const SPRINT_TEXT =
  /^Sprint status for ([^.]+)\. ?Completed \((\d+)\): ?(.*?) In progress \((\d+)\): ?(.*?) Blockers: ?(.*)$/i;

/** Finds the results that a card tells better than text, and makes what the card shows. */
export function createStructuredResults(sources: Sources): StructuredResultController {
  function chartmogulResultExecution(execution: unknown, text = '') {
    // The parser may give null for the text, in which case only figures inside the execution
    // count.
    return revenueExecution(execution, sources.parseChartmogulMetricSummary(text));
  }

  function renderStructuredResult(execution: Execution, text = ''): StructuredResult | null {
    const known = membersOf<unknown>(execution);
    const social = socialContentOutputForExecution(known);
    if (social) return socialContentViewModel(social, socialContentSourceUrlForExecution(known));
    const revenue = chartmogulResultExecution(known, text);
    // Once revenue is recognised the search ends here, even if the model is null because there are
    // no figures to show.
    if (revenue) return chartmogulResultViewModel(revenue);
    const sprint = sprintStatusForExecution(known, text);
    if (sprint) return sprintStatusViewModel(sprint);
    const action = actionFrom(known.action);
    if (action === 'get_calendar_meetings') return calendarViewModel(listOf(execution?.meetings));
    return action === 'extract_stripe_balance' ? balanceViewModel(known, text) : null;
  }

  // The methods do not use "this", so callers may take them out of the object and call them alone.
  return Object.freeze({
    renderStructuredResult,
    chartmogulResultExecution,
    chartmogulResultViewModel,
    chartmogulCompactViewModel,
    voiceModeChartmogulData,
    parseChartmogulCustomers,
  });
}

function calendarViewModel(given: readonly CalendarMeeting[]): StructuredResult | null {
  const meetings = given.map((meeting) => ({
    time: meeting.time || 'Upcoming',
    title: meeting.title || 'Untitled meeting',
    titleUrl: meetingJoinUrl(meeting),
    joinUrl: meetingJoinUrl(meeting),
  }));
  // A day without meetings gives no card rather than an empty one.
  return meetings.length > 0 ? { kind: 'calendar', meetings } : null;
}

/** The balances as a card, with only the amounts that the answer tells: the user may have asked for one. */
function balanceViewModel({ balanceBreakdown }: JsonRecord, text: string): StructuredResult | null {
  const { available, incoming } = membersOf(balanceBreakdown);
  // With "$12" available and "$30" incoming, the answer "You have $12 available" shows only the
  // first. An empty amount passes the search, since every text contains it, but is dropped when
  // the metrics are built.
  const told = (amount: unknown) => (text.includes(textOf(amount)) ? textOf(amount) : '');
  const metrics = metricsOf({ Available: told(available), Incoming: told(incoming) });
  return metrics.length > 0 ? { kind: 'stripe', metrics } : null;
}

function sprintStatusForExecution(execution: JsonRecord, text: string): SprintStatus | null {
  const given =
    actionFrom(execution.action) === 'get_jira_sprint_progress'
      ? execution.output
      : sprintStepOutput(execution.run);
  const output = membersOf(given as Unread<SkillOutputs['get_jira_sprint_progress']> | undefined);
  // The date marks usable output. Without it the structured lists are ignored and the answer's
  // text is tried instead.
  if (!output.date) return sprintStatusFromText(text);
  const [completed, progress] = [sprintIssues(output.completed), sprintIssues(output.inProgress)];
  // A blocker is named by its key, and by its summary only when it has no key.
  const blockers = listOf(output.blockers)
    .map(membersOf)
    .map(({ key, summary }) => textOf(key || summary));
  return {
    date: textOf(output.date),
    completed,
    completedCount: completed.length,
    progress,
    progressCount: progress.length,
    blockers: blockers.length > 0 ? blockers.join(', ') : 'None found',
  };
}

function sprintStepOutput(run: unknown): unknown {
  const { workflow, stepRuns, output } = membersOf(run);
  // The workflow links the skill to a step id, and that id then finds the step's run. If the run
  // holds no output, the outputs stored under the same id are used.
  const step = listOf(membersOf(workflow).steps)
    .map(membersOf)
    .find(({ skillId }) => skillId === SPRINT_SKILL);
  if (!step) return null;
  const stepRun = listOf(stepRuns).find((each) => membersOf(each).id === step.id);
  return membersOf(stepRun).output ?? membersOf(output)[textOf(step.id)];
}

function sprintIssues(issues: Unread<readonly ReportedIssue[]> | undefined): SprintIssue[] {
  return listOf(issues)
    .map(membersOf)
    .map(({ key, summary, title, url }) => ({
      key: textOf(key).trim(),
      title: textOf(summary || title || key || 'Untitled issue').trim(),
      url: textOf(url).startsWith('https://') ? textOf(url) : '',
    }));
}

function sprintStatusFromText(text: string): SprintStatus | null {
  // Whitespace is collapsed first, because the pattern expects single spaces and its dots do not
  // match line breaks.
  const found = SPRINT_TEXT.exec(text.replace(/\s+/g, ' ').trim());
  if (!found) return null;
  const [, date = '', completedCount, completed = '', progressCount, progress = '', blockers = ''] = found;
  // The counts are those the text states, not the number of items found in it, so the two can
  // differ if the list is shortened.
  return {
    date,
    completed: listedIssues(completed),
    completedCount: Number(completedCount),
    progress: listedIssues(progress),
    progressCount: Number(progressCount),
    blockers,
  };
}

function listedIssues(list: string): SprintIssue[] {
  const items = list.split(';').map((item) => item.trim());
  return items.filter(Boolean).map((item) => {
    // "ST-1 Fix login" becomes the key "ST-1" and the title "Fix login". An item without a key, or
    // with nothing after it, keeps its whole text as title.
    const [, key = '', rest] = /^([A-Z][A-Z0-9]*-\d+) ?(.*)$/.exec(item) ?? [];
    return { key, title: rest || item };
  });
}

function sprintStatusViewModel(status: SprintStatus): SprintResult {
  // This has to match "None found", which is written above when the list of blockers is empty, as
  // well as the usual wordings in text. Changing one means changing the other.
  const noBlockers = /^(?:none(?: found)?|no blockers?)\.?$/i.test(status.blockers);
  return { ...status, kind: 'sprint', noBlockers };
}

/** Older ones keep their posts by platform. */
type SocialOutput = UnreadMembers<SocialReply & Record<'linkedinPosts' | 'xPosts', unknown>>;

function socialContentOutputForExecution({ action, output, run }: JsonRecord): JsonRecord | undefined {
  // The skill's own action is settled here: its output is used if it is a record, and the run is
  // not searched otherwise.
  if (actionFrom(action) === 'repurpose_social_content') return isRecord(output) ? output : undefined;
  // Newer outputs are known by their sections. Older ones need both platform lists, since one
  // alone is not accepted.
  const hasPosts = ({ sections, linkedinPosts, xPosts }: SocialOutput) =>
    Array.isArray(sections) || (Array.isArray(linkedinPosts) && Array.isArray(xPosts));
  return runOutput(run, 'orvan.social-content.repurpose', hasPosts);
}

function socialContentSourceUrlForExecution({ run, inputs, input }: JsonRecord): string {
  // The run's inputs come before those of the execution. The field may also hold the text of a
  // post, so the first value that is an https address is taken, and without one there is no source
  // link.
  const given = [membersOf(run).inputs, inputs, input].map((each) => textOf(membersOf(each).blogPost).trim());
  return given.find((url) => /^https:\/\//i.test(url)) ?? '';
}

function socialContentViewModel(output: JsonRecord, sourceUrl: string): SocialResult {
  // Numbers start at 1 in each section. Together with the section's id they tell the download
  // names apart.
  const sections = socialSections(output).map((section) => ({
    ...section,
    posts: section.posts.map((post, index) => socialPost(post, section.id, index + 1)),
  }));
  return { kind: 'social', sections, sourceUrl };
}

function socialPost(written: WrittenSocialPost, sectionId: string, number: number): SocialPost {
  const post = membersOf(written);
  const text = textOf(post.text).trim();
  // Leading hash signs are removed and a single one is added back, so "AI", "#AI" and "## AI" all
  // become "#AI". A tag that consists only of signs disappears.
  const tags = listOf(post.hashtags).map((tag) => textOf(tag).trim().replace(/^#+/, '').trim());
  const hashtags = tags.flatMap((tag) => (tag ? [`#${tag}`] : [])).join(' ');
  // Only base64 data marked as PNG, JPEG or WebP gives a type. Without one the image and its
  // rationale are emptied together, while the alternative text stays.
  const type = /^data:image\/(png|jpeg|webp);base64,/i.exec(textOf(post.imageDataUrl))?.[1]?.toLowerCase();
  const { altText, rationale } = membersOf(post.visual);
  // The second draft of a section "x" with a JPEG is saved as "x-draft-2.jpg"; without a type the
  // name ends in png. The copied text puts a blank line before the hashtags and leaves it out when
  // either part is empty.
  return {
    angle: textOf(post.angle) || `Draft ${number}`,
    text,
    hashtags,
    copyText: [text, hashtags].filter(Boolean).join('\n\n'),
    imageDataUrl: type ? textOf(post.imageDataUrl) : '',
    imageAltText: textOf(altText) || 'Generated visual for this social post',
    imageRationale: type ? textOf(rationale) : '',
    downloadFilename: `${sectionId}-draft-${number}.${type?.replace('jpeg', 'jpg') ?? 'png'}`,
  };
}
