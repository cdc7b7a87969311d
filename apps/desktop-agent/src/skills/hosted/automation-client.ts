/*
 * Speaks to the hosted service for planning, page extraction, workflow reviews, the skill catalog
 * and personal agents. The methods share one request function, and access is looked up anew at
 * each call; without it a method gives null, an empty list or a refusal, or throws. Questions for
 * a model have their secrets hidden on the way out and restored in the reply, whereas agents are
 * sent with their secrets removed for good. A planner's reply passes through backendTaskPlan
 * before a caller sees it.
 */
import { BRAND_NAME } from '#shared/brand-config.ts';
import {
  requireWorkflowApiSchemaVersion,
  WORKFLOW_API_SCHEMA_VERSION,
} from '#shared/catalog/workflow-api.ts';
import { isOneOf, isRecord, type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { HostedReplyAt } from '#shared/contracts/hosted-replies.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { createSecretMask, hideSecrets, isNumber, mapTexts } from '#shared/secrets/hide-secrets.ts';
import { withoutSecrets } from '#shared/secrets/secret-members.ts';
import type { PersonalAgentRevision } from '#shared/skills/contract.ts';
import type { SentAgent, SentPlanRequest, SentSkillSearch } from '#shared/skills/hosted-bodies.ts';
import { SKILL_PACKAGE_SCHEMA_VERSION } from '#shared/skills/package-values.ts';
import { DESKTOP_CAPABILITIES } from '#shared/tasks/desktop-capabilities.ts';
import type { SubmissionReply } from '#shared/workflows/contract.ts';
import type { SubmittedAutomation } from '#shared/workflows/definition.ts';
import { REMOTE_BROWSER_PLAN_ACTIONS } from '../../browser/contract.ts';
import { digest } from '../../hosted/digest.ts';
import { createServiceRequest, hasServiceAccess, type ServiceSession } from '../../hosted/service-request.ts';
import { isTypedHere, notedSecrets, secretsInProfile } from '../../turns/redaction/noted-secrets.ts';
import type { AgentsAndSkills } from '../agents-and-skills.ts';
import { normalizeDomain, validateCandidate, validatePlan } from './backend-plan.ts';

export interface AutomationClientTools {
  readonly env: EnvironmentVariables;
  readonly hostedSession: ServiceSession;
  readonly runtimeVersion: string;
}

/** One saved revision of a personal agent, with the agent's id. */
export type AgentConfiguration = Pick<PersonalAgentRevision, 'revision' | 'profile'> & {
  readonly id: string;
};

export type AutomationClient = ReturnType<typeof createAutomationClient>;

/**
 * Lowercase only and anchored at both ends, so a matching id can go into a request path without
 * escaping.
 */
const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

/** The client of the hosted task planner, the review queues, the skill catalog and the account's agents. */
export function createAutomationClient({ env, hostedSession, runtimeVersion }: AutomationClientTools) {
  const request = createServiceRequest(env, hostedSession);
  // A function and not a stored value, because access can be gained after the client was made.
  const isEnabled = () => hasServiceAccess(env);
  // Null says that there is no access to the service, which a caller can tell apart from a list
  // with nothing in it.
  const listAt = async <Path extends `/${string}`>(path: Path, name: keyof HostedReplyAt<Path>) =>
    isEnabled() ? listOf<unknown>((await request('GET', path))[name]) : null;
  /** Asks the service something that a model thinks about. */
  async function ask(path: `/${string}`, body: JsonRecord, timeoutMs: number): Promise<JsonRecord> {
    // The restore function belongs to this one question: it puts back into the reply what was
    // hidden here, so a planned step can carry the real value again.
    const { question, restore } = hideSecrets(body, notedSecrets(), undefined, isTypedHere);
    return membersOf(restore(await request('POST', path, { body: question, timeoutMs })));
  }
  /**
   * An agent as the service is told of it. It runs from this device: neither the account nor the community
   * needs the passwords in its instructions.
   */
  function described({ id, revision, profile: own }: AgentConfiguration): SentAgent {
    // The Agent Builder may have written a code there in words that don't call it one.
    const profile = mapTexts(
      withoutSecrets(own),
      createSecretMask([...notedSecrets(), ...secretsInProfile(own)], isNumber),
    ) as typeof own;
    // The checksum is taken over the masked profile, the one that is sent. Saving compares it with
    // the service's answer, so a digest of the unmasked profile would not describe what was
    // stored.
    return { localAgentId: id, revision, checksum: digest(profile), profile };
  }

  // Serves the methods whose caller must hear that nothing happened; a quiet null could pass for a
  // saved or deleted agent.
  function requireAccess(otherwise: string): void {
    if (!isEnabled()) throw new Error(otherwise);
  }

  return Object.freeze({
    async planTaskWithBackend(task: Parameters<AgentsAndSkills['planTaskWithBackend']>[0]) {
      if (!isEnabled()) return null;
      // The same address goes to the planner and to the check of its reply, where it may become
      // the page on which the plan begins. Empty text means that no page is known.
      const activeUrl = task.activeUrl ?? '';
      const body = {
        schemaVersion: WORKFLOW_API_SCHEMA_VERSION,
        query: task.query,
        domain: normalizeDomain(task.domain),
        activeUrl,
        context: task.context,
        constraints: {},
        runtimeVersion,
        supportedActions: REMOTE_BROWSER_PLAN_ACTIONS,
        capabilities: DESKTOP_CAPABILITIES,
      } satisfies SentPlanRequest;
      return backendTaskPlan(await ask('/automation/v1/plan', body, 90_000), activeUrl);
    },

    /** Has the service read a page by one of its own definitions. */
    async executeConfiguredExtraction(input: JsonRecord, { timeoutMs = 120_000 } = {}) {
      const source = 'backend_extraction';
      // Missing access is reported as a result, while a missing definition id is thrown as an
      // error of the caller.
      if (!isEnabled()) return { ok: false, source, error: `${BRAND_NAME} AI broker is not configured.` };
      const definitionId = textOf(input.definitionId).trim();
      if (!definitionId) throw new Error('An extraction definition is required');
      const screenshotBase64 = textOf(input.screenshotBase64);
      // A media type is sent only along with a screenshot, and is taken to be JPEG if the caller
      // names none.
      const body = {
        definitionId,
        pageContent: textOf(input.pageContent || input.pageText),
        ...(screenshotBase64 && { screenshotBase64, mimeType: input.mimeType || 'image/jpeg' }),
      };
      const reply = await ask('/automation/v1/extractions/execute', body, timeoutMs);
      const { data, model = null } = reply;
      // The reply must name the definition that was asked for and carry an object or a list. Plain
      // text or null as data is refused, not passed on as an empty success.
      if (reply.definitionId !== definitionId || !(isRecord(data) || Array.isArray(data))) {
        throw new Error('Workflow API returned an invalid extraction result');
      }
      // A definition version that is missing, zero or not a number is given as 1.
      return {
        ok: true,
        source,
        model,
        definitionId,
        definitionVersion: Number(reply.definitionVersion) || 1,
        data,
      };
    },

    async submitWorkflowForReview(input: SubmittedAutomation): Promise<SubmissionReply> {
      if (!isEnabled()) return { submitted: false, reason: 'backend_not_configured' };
      // Schema version and consent stand after the input, so members of the same name in it cannot
      // change them.
      const body = { ...input, schemaVersion: WORKFLOW_API_SCHEMA_VERSION, publishConsent: true };
      const { created, submission } = await request('POST', '/automation/v1/automation-submissions', {
        body,
      });
      // Only a literal true counts as newly created; a missing member reads as false.
      return { submitted: true, created: created === true, submission: membersOf(submission) };
    },
    fetchCommunityWorkflows: () => listAt('/automation/v1/community-automations', 'workflows'),
    fetchMyWorkflowSubmissions: () => listAt('/automation/v1/automation-submissions/mine', 'submissions'),

    async searchSkillCatalog(wanted: { action?: unknown; provider?: unknown; kind?: unknown }) {
      if (!isEnabled()) return [];
      // The names are matched by position, so both lists must keep the same order. Empty text
      // becomes undefined, which leaves that filter unset.
      const [action, provider, kind] = [wanted.action, wanted.provider, wanted.kind].map(
        (value) => textOf(value) || undefined,
      );
      const body: SentSkillSearch = {
        schemaVersion: SKILL_PACKAGE_SCHEMA_VERSION,
        action,
        provider,
        kind,
        runtimeVersion,
      };
      return listOf((await request('POST', '/automation/v1/skill-catalog/search', { body })).packages);
    },

    /** The signed envelope, still to be verified. Null where there is no service. */
    async downloadSkillPackage(packageId: unknown): Promise<unknown> {
      if (!isEnabled()) return null;
      // The id becomes part of the path, so it is tidied first and then tested: " My.Skill " is
      // asked for as "my.skill", while "a/b" and "../x" are refused for their slash or leading
      // dot.
      const id = textOf(packageId).trim().toLowerCase();
      if (!/^[a-z0-9][a-z0-9_.-]*$/.test(id)) throw new Error('Skill package id is invalid.');
      return (await request('GET', `/automation/v1/skill-catalog/packages/${id}`)).envelope ?? null;
    },

    async fetchAdminAgentConfiguration(id: string): Promise<JsonRecord> {
      // Tested before access, since a malformed id is wrong whether or not the user is signed in.
      if (!UUID.test(id)) throw new Error('Invalid agent record ID.');
      requireAccess(`Sign in to ${BRAND_NAME} with your administrator email to test this agent.`);
      const configuration = membersOf(
        (await request('GET', `/agents/v1/configurations/admin/${id}`)).configuration,
      );
      // A reply about another agent, or one without a configuration, counts as unavailable.
      if (configuration.id !== id) throw new Error('The requested agent configuration is unavailable.');
      return configuration;
    },

    async savePersonalAgentConfiguration(agent: AgentConfiguration): Promise<void> {
      requireAccess(`Connect to ${BRAND_NAME} to save this agent. Your draft is kept on this device.`);
      const body = described(agent);
      // A failed request becomes null and so ends in the same error as a reply with the wrong
      // checksum. The agent counts as saved only if the service returns the checksum that was
      // sent.
      const reply = await request('POST', '/agents/v1/configurations', { body }).catch(() => null);
      if (membersOf(reply?.configuration).checksum === body.checksum) return;
      throw new Error(
        'Unable to save this agent to your account. Your draft is kept on this device; try saving again when connected.',
      );
    },

    async removePersonalAgentConfiguration(id: string): Promise<void> {
      requireAccess(`Connect to ${BRAND_NAME} to delete this saved agent.`);
      // The id is not held to the UUID pattern here, so it is escaped for the path.
      await request('DELETE', `/agents/v1/configurations/${encodeURIComponent(id)}`);
    },

    async submitPersonalAgentForReview(agent: AgentConfiguration): Promise<JsonRecord> {
      requireAccess('The community review service is unavailable.');
      // Sends the same masked form as saving does, with the policy and the consent added. Unlike
      // there, a failed request reaches the caller with its own error.
      const body: SentAgent = { ...described(agent), capabilityPolicy: 'all', publishConsent: true };
      return membersOf((await request('POST', '/agents/v1/submissions', { body })).submission);
    },
    // Here missing access and an empty list look the same to the caller.
    fetchMyAgentSubmissions: async () => (await listAt('/agents/v1/submissions/mine', 'submissions')) ?? [],
  });
}

/** What the planner replied, reduced to what may run. A plan or a workflow that is refused refuses it all. */
export function backendTaskPlan(reply: JsonRecord, activeUrl: string) {
  // Comes first, so a reply in another schema version throws before its members are interpreted.
  requireWorkflowApiSchemaVersion(reply);
  const domain = normalizeDomain(reply.domain);
  // Only the exact route 'browser' has its plan looked at. With the route 'other' even a plan of
  // "nonsense" is ignored and given as null.
  const inBrowser = reply.route === 'browser';
  const { startDecision } = reply;
  // A proposed workflow is validated on either route, so a faulty one throws even when the route
  // is 'fallback'. An unknown start decision becomes null instead of a refusal.
  return {
    source: textOf(reply.source),
    route: inBrowser ? 'browser' : 'fallback',
    intent: textOf(reply.intent),
    domain,
    assistantMessage: textOf(reply.assistantMessage),
    startDecision: isOneOf(startDecision, ['execute', 'inspect', 'ask'] as const) ? startDecision : null,
    clarificationQuestion: textOf(reply.clarificationQuestion).trim() || null,
    missingFields: listOf(reply.missingFields).map(textOf),
    workflow: reply.workflow ? validateCandidate(reply.workflow) : null,
    plan: inBrowser ? validatePlan(reply.plan, domain, activeUrl) : null,
    verification: membersOf(reply.verification),
    model: reply.model ?? null,
  };
}
