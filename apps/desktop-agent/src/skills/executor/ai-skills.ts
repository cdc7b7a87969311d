// Skills that are one question to the hosted AI, and need no page.

import type { ReplyForms } from '#shared/ai/replies/forms.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import {
  type JsonRecord,
  listOf,
  membersOf,
  pick,
  textOf,
  type Unread,
  type UnreadMembers,
} from '#shared/checks.ts';
import { maskText } from '#shared/secrets/typed-secrets.ts';
import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import type { OutputOf, SkillInputs } from '#shared/skills/skill-values.ts';
import { resolveSocialImagePlan } from '#shared/text/social-image-plan.ts';
import { type ActionId, isActionId } from '#shared/turns/action-definitions.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import { runDependencySteps } from '../../execution/dependency-steps.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { requireReportPresentation } from '../../hosted/policy/report-presentation.ts';
import { asInCalendar, formatMeetingBriefMarkdown, publicResearchSubjects } from '../../meetings/contract.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import {
  formatPublicResearchResult,
  formatSocialContentMarkdown,
  normalizeSocialContent,
} from '../reports/result-formats.ts';
import type { SkillExecutionResult } from '../skills-for-workflows.ts';

export type AISkillTools = Pick<RuntimeServices, 'ai' | 'productPolicy'>;

/**
 * One operation in two halves: `ask` picks the inputs that the AI gets, and `present` turns a
 * successful reply into a message. `present` does not see the inputs, so whatever it needs of them
 * `ask` has to add to its reply.
 */
interface AISkill {
  ask(inputs: SkillInputs, tools: AISkillTools): Promise<SkillReply>;
  /** Without an output of its own, the data is the output. */
  present(data: JsonRecord, tools: AISkillTools, reply: SkillReply): Presented | Promise<Presented>;
}

/** What the replies of all these operations have in common. */
type SkillReply = { readonly [Name in 'ok' | 'data' | 'error']?: unknown };

/** Holds `present` to the data that `ask` gets. */
function skillOf<Reply extends SkillReply>(skill: {
  ask(inputs: SkillInputs, tools: AISkillTools): Promise<Reply>;
  present(
    data: NonNullable<Reply['data']> extends Unread<infer Data> ? UnreadMembers<Data> : JsonRecord,
    tools: AISkillTools,
    reply: Reply,
  ): Presented | Promise<Presented>;
}): AISkill {
  // The cast drops the type of the skill's own reply. It holds as long as `present` is only given
  // the reply that `ask` of the same skill returned, as `executeBackendSkill` does.
  return skill as AISkill;
}

type Presented = { readonly message: string; readonly output?: unknown };

/**
 * With one attendee and no companies this gives "1 attendee" and "0 companies".
 */
const counted = (list: unknown, one: string, many: string) =>
  `${listOf(list).length} ${listOf(list).length === 1 ? one : many}`;

/**
 * An action listed here can count as independent and run beside other steps. `SOCIAL_CONTENT` is
 * kept out, since it needs the article's page to be captured first.
 */
const BACKEND_AI_SKILLS: Readonly<Partial<Record<ActionId, AISkill>>> = {
  extract_page_entities: skillOf({
    ask: (inputs, { ai }) => ai.extractPageEntitiesWithAI(pick(inputs, ['request', 'page', 'entitySchema'])),
    present: ({ entities }) => ({
      message: `Extracted ${listOf(entities).length} entities from the supplied page evidence.`,
    }),
  }),
  research_public_entities: skillOf({
    ask(inputs, { ai }) {
      const { target, maxResults, minimumResults, subjects } = inputs;
      // The target is masked before it is cut to 120 characters, since half a secret might no
      // longer be recognised as one. Of the subjects only the number is logged.
      runtimeLog.info('public-research:start', {
        target: maskText(textOf(target)).slice(0, 120),
        maxResults: maxResults ?? minimumResults,
        subjects: listOf(subjects).length,
      });
      const facts = pick(inputs, ['subjects', 'target', 'maxResults', 'minimumResults', 'criteria']);
      return logged('public-research:end', ai.researchPublicEntitiesWithAI(facts));
    },
    present: (data) => ({ message: formatPublicResearchResult(data) }),
  }),
  generate_market_intelligence_report: skillOf({
    ask({ subjects, criteria }, { ai }) {
      // A list that the user typed holds the bare name.
      const [company] = listOf(subjects);
      // An entry like `{ name: 'Acme' }` gives "Acme"; an entry without a name is passed on as it
      // is. Only the first subject is researched, and the criteria go along as the competitors.
      const facts = { companyWebsite: membersOf(company).name ?? company, competitors: criteria };
      return logged('market-scout:research:end', ai.generateMarketIntelligenceReportWithAI(facts));
    },
    present: ({ reportMarkdown }) => ({ message: textOf(reportMarkdown) }),
  }),
  research_meeting_participants: skillOf({
    // The attendees are first turned into public subjects, so their mail addresses are not sent; a
    // company's domain may be.
    ask: ({ externalAttendees }, { ai, productPolicy }) =>
      ai.researchMeetingParticipantsWithAI({
        subjects: publicResearchSubjects(externalAttendees, productPolicy),
      }),
    // It may come from what a model knows, without a look at any source.
    present: ({ people, companies }) => ({
      message:
        listOf(people).length + listOf(companies).length > 0
          ? `Found something about ${counted(people, 'attendee', 'attendees')} and ${counted(companies, 'company', 'companies')}.`
          : 'Found nothing about the attendees and their companies.',
    }),
  }),
  compose_meeting_brief: skillOf({
    // The meeting is put beside the reply because `present` needs it for the heading and has no
    // other way to it.
    ask: async (inputs, { ai }) => ({
      ...(await ai.composeMeetingBriefWithAI(pick(inputs, ['meeting', 'internalContext', 'research']))),
      meeting: inputs.meeting,
    }),
    present(brief, { productPolicy }, { meeting }) {
      // The calendar's facts are merged in for the markdown only. The `brief` in the output stays
      // what the AI returned.
      const markdown = formatMeetingBriefMarkdown({ ...asInCalendar(meeting), ...brief }, productPolicy);
      const output = { brief, markdown } satisfies OutputOf<'compose_meeting_brief'>;
      return { output, message: `Meeting brief ready.\n\n${markdown}` };
    },
  }),
};

/** Makes posts of an article, which its inputs must hold as `sourcePage`. */
export const SOCIAL_CONTENT = skillOf({
  ask: (inputs, { ai }) =>
    ai.repurposeSocialContentWithAI(pick(inputs, ['blogPost', 'brandVoice', 'sourcePage'])),
  async present(data, { ai, productPolicy }, { imagePlan }) {
    const content = normalizeSocialContent(data);
    // Written before the pictures are made, so the message never holds their image data.
    const markdown = formatSocialContentMarkdown(
      content,
      requireReportPresentation(productPolicy, 'socialContent'),
    );
    // The plan says which posts get a picture. Each becomes a step named by its place, as "0" and
    // "1" for two posts, and no step waits for another.
    await runDependencySteps({
      steps: resolveSocialImagePlan(content, imagePlan).map((post, place) => ({ id: String(place), post })),
      completed: new Set(),
      dependencies: () => [],
      mode: () => 'parallel',
      checkCancelled: throwIfRequestCancelled,
      async execute({ post }) {
        // A post can do without its picture.
        const image = await ai
          .generateImageWithAI({ prompt: post.visual?.prompt, profile: 'social' })
          .catch(() => null);
        // A rejected request and a reply that is not ok end alike: the post keeps its text and
        // gets no picture. A picture without a type is taken for a PNG.
        if (image?.ok)
          post.imageDataUrl = `data:${image.mimeType || 'image/png'};base64,${image.imageBase64}`;
      },
    });
    // Has to come after the steps, which write the pictures into the posts of this same `content`.
    const output = { ...content, markdown } satisfies OutputOf<'repurpose_social_content'>;
    return { output, message: `Social drafts ready.\n\n${markdown}` };
  },
});

/**
 * An action name need not be a known action id, so it is checked before the lookup. A known action
 * without an entry gives undefined as well.
 */
export function backendAISkill(action: ActionName): AISkill | undefined {
  return isActionId(action) ? BACKEND_AI_SKILLS[action] : undefined;
}

/** Whether it only asks the hosted AI, and so may run beside other steps. */
export function independentAISkill({ risk, action }: SkillManifest): boolean {
  return risk === 'read_only' && backendAISkill(action) !== undefined;
}

/**
 * A reply that is not ok becomes a result that the person can act on, while an error thrown by
 * `ask` or `present` goes on to the caller.
 */
export async function executeBackendSkill(
  skill: AISkill,
  inputs: SkillInputs,
  tools: AISkillTools,
): Promise<SkillExecutionResult> {
  const reply = await skill.ask(inputs, tools);
  if (reply.ok === true) {
    // The order matters: an `output` from `present` replaces the raw data. A meeting brief
    // therefore yields `{ brief, markdown }`, and public research yields its data unchanged.
    return { ok: true, output: reply.data, ...(await skill.present(membersOf(reply.data), tools, reply)) };
  }
  const message =
    textOf(reply.error) || `${BRAND_NAME} AI access is required to research and prepare the meeting brief.`;
  // Each refusal gets this one reason, whatever its cause; only the message tells them apart, such
  // as "No model." when the service says so.
  return {
    ok: false,
    needsUserInput: true,
    reason: 'ai_setup_required',
    integration: 'orvan_broker',
    message,
  };
}

type Research = ReplyForms['researchPublicEntitiesWithAI']['data'];

/** Logs how long research took and what came of it. */
async function logged<Reply extends SkillReply>(tag: string, asking: Promise<Reply>): Promise<Reply> {
  // Logs counts and not the findings themselves. The reply is returned untouched, and when the
  // request rejects, no end is logged and the rejection goes on.
  const begin = Date.now();
  const reply = await asking;
  const { results, sources } = membersOf(reply.data as Unread<Research>);
  const counts = { results: listOf(results).length, sources: listOf(sources).length };
  runtimeLog.info(tag, {
    ok: reply.ok === true,
    ...counts,
    durationMs: Date.now() - begin,
    error: reply.error,
  });
  return reply;
}
