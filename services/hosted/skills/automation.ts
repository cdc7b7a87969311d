import { WORKFLOW_API_SCHEMA_VERSION } from '#shared/catalog/workflow-api.ts';
import { type JsonRecord, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { providerIdentity } from '#shared/policy/execution-policy.ts';
import type { SentPlanRequest, SentSkillSearch } from '#shared/skills/hosted-bodies.ts';
import { runtimeIsCompatible } from '#shared/skills/runtime-version.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { Hosted } from '../area.ts';
import { accept, refuse } from '../http/replies.ts';
import type { Routes } from '../http/route.ts';

/** Browser steps that a reviewer has seen work for one request on one site. */
export interface VerifiedPlan {
  readonly query: string;
  readonly domain: string;
  readonly plan: JsonRecord;
}

const NO_PACKAGE = {
  status: 404,
  code: 'SKILL_PACKAGE_NOT_FOUND',
  message: 'The catalog has no such package.',
};
const NO_EXTRACTION = {
  status: 404,
  code: 'EXTRACTION_NOT_FOUND',
  message: 'The service has no such extraction.',
};

/** The task planner and the catalog of signed packages. */
export function createAutomation({ requireAccess, signer }: Hosted) {
  const plans: VerifiedPlan[] = [];
  const published: object[] = [];

  /**
   * The reviewed packages, loaded when they are needed. Their format brings a YAML reader with it, which the
   * start need not wait for.
   */
  async function packages() {
    const format = await import('#shared/skills/skill-package.ts');
    const { reviewedPackages } = await import('./packages.ts');
    return [...published, ...reviewedPackages].map((source) => ({
      content: format.validateSkillPackage(source),
      signedText: format.canonicalSkillPackage(source),
    }));
  }

  const routes: Routes = {
    // Steps that are written without a look at the page do worse than the desktop's own agent, so none are made up.
    'POST /automation/v1/plan': requireAccess(({ body }) => {
      const { query, domain } = membersOf(body as Unread<SentPlanRequest>);
      const plan = plans.find((known) => known.query === query && known.domain === domain)?.plan;
      const answer = plan
        ? {
            source: 'verified_workflow',
            route: 'browser',
            intent: 'sandboxed_browser_steps' satisfies ActionName,
            startDecision: 'execute',
            plan,
          }
        : { source: 'none', route: 'fallback', intent: 'unsupported' };
      return accept({ schemaVersion: WORKFLOW_API_SCHEMA_VERSION, domain, ...answer });
    }),
    'POST /automation/v1/extractions/execute': requireAccess(() => refuse(NO_EXTRACTION)),

    'POST /automation/v1/skill-catalog/search': requireAccess(async ({ body }) => {
      const wanted = membersOf(body as Unread<SentSkillSearch>);
      const isAmong = (name: unknown, names: readonly string[]) =>
        !name || names.map(providerIdentity).includes(providerIdentity(textOf(name)));
      const offers = (await packages())
        .map(({ content }) => content)
        .filter(({ kind }) => isAmong(wanted.kind, [kind]))
        .filter(({ discovery }) => isAmong(wanted.action, discovery.actions))
        .filter(({ discovery }) => isAmong(wanted.provider, [...discovery.providers, ...discovery.aliases]))
        .map(({ id, version, kind, name, runtimeCompatibility }) => ({
          id,
          version,
          kind,
          name,
          installable: runtimeIsCompatible(wanted.runtimeVersion, runtimeCompatibility.min),
        }));
      return accept({ packages: offers });
    }),
    'GET /automation/v1/skill-catalog/packages/*': requireAccess(async ({ path }) => {
      const found = (await packages()).find(({ content }) => path.endsWith(`/${content.id}`));
      if (!found) return refuse(NO_PACKAGE);
      const signature = { algorithm: 'Ed25519', value: signer.signText(found.signedText) };
      return accept({
        envelope: { schemaVersion: found.content.schemaVersion, package: found.content, signature },
      });
    }),
  };

  return {
    routes,
    publishPlan: (plan: VerifiedPlan) => void plans.push(plan),
    /** Takes the place of an earlier one with its id. */
    publishPackage: (source: object) => void published.unshift(source),
  };
}
