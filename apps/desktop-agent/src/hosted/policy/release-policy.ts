/*
 * Decides whether this build offers an action, from the release channel, the Google client, the
 * service's list of disabled actions and the signed policy. Skills and workflows pass through the
 * same check as plain actions. The inputs are read again at each question, so an answer can change
 * when the policy is replaced or runs out.
 */
import { BRAND_NAME } from '#shared/brand-config.ts';
import { isOneOf, textOf } from '#shared/checks.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { RiskLevel } from '#shared/risk-levels.ts';
import type { ActionId } from '#shared/turns/action-definitions.ts';
import { googleClient, hasGoogleApi } from './google-client.ts';
import type { ProductPolicy } from './product-policy.ts';

/** What is known of an action's harm: the one or the other. */
export interface PolicyFacts {
  readonly risk?: unknown;
  readonly effect?: unknown;
}

type RiskyAction = Pick<PolicyFacts, 'risk'> & { readonly action?: unknown };

/** Which actions this build offers. */
export interface ReleasePolicy {
  isRestrictedRelease(): boolean;
  isActionEnabledForRelease(action: unknown, facts?: PolicyFacts): boolean;
  isSkillEnabledForRelease(skill: RiskyAction): boolean;
  isWorkflowEnabledForRelease(workflow: RiskyAction): boolean;
}

/**
 * Keep these in lower case, since the setting is lowercased before it is compared. A channel that
 * is not listed here counts as unrestricted.
 */
const RESTRICTED_CHANNELS = ['public_beta', 'app_store_testflight', 'app_store', 'windows_store'];
const GOOGLE_WORKSPACE_API_ACTIONS: readonly ActionId[] = ['send_email_batch'];
const RISKS_TO_APPROVE: readonly RiskLevel[] = ['state_change', 'financial'];
/**
 * Consulted only where no risk is given. An effect that is not listed, such as `read` or
 * `reversible_write`, yields undefined and so needs no approval.
 */
const RISK_BY_EFFECT = new Map<unknown, RiskLevel>([
  ['financial', 'financial'],
  ['state_change', 'state_change'],
  ['sensitive_state_change', 'state_change'],
]);

export function createReleasePolicy(
  env: EnvironmentVariables,
  { getDesktopProductPolicy }: Pick<ProductPolicy, 'getDesktopProductPolicy'>,
  /** What the service has switched off for this build. */
  remotelyDisabledActions: () => readonly string[],
): ReleasePolicy {
  const isRestrictedRelease = () =>
    isOneOf(setting(env.ORVAN_RELEASE_CHANNEL, 'development'), RESTRICTED_CHANNELS);

  function isActionEnabledForRelease(action: unknown, { risk, effect }: PolicyFacts = {}): boolean {
    const name = textOf(action);
    // This check and the next hold in every channel, so they must stay ahead of the early return
    // for unrestricted builds.
    if (isOneOf(name, GOOGLE_WORKSPACE_API_ACTIONS) && !hasGoogleApi(googleClient(env))) return false;
    if (remotelyDisabledActions().includes(name)) return false;
    if (!isRestrictedRelease()) return true;

    const availability = getDesktopProductPolicy()?.releaseAvailability;
    // Without a policy, an action of unknown harm is refused. With one, it goes on and is offered
    // unless the policy disables it.
    if (!availability && !risk && !effect) return false;
    // This must come before the reviewed list, so that an action in both lists stays off.
    if (availability?.disabledActions.includes(name)) return false;
    if (availability?.reviewedActions.includes(name)) return true;
    // A given risk takes precedence over the effect. With only `sensitive_state_change` as effect,
    // the map gives `state_change`, which needs approval, so the action is refused.
    return !isOneOf(risk || RISK_BY_EFFECT.get(effect), RISKS_TO_APPROVE);
  }

  // Only `risk` is passed on, so an `effect` on a skill or workflow has no influence here.
  const isEnabled = ({ action, risk }: RiskyAction) => isActionEnabledForRelease(action, { risk });

  return Object.freeze({
    isRestrictedRelease,
    isActionEnabledForRelease,
    isSkillEnabledForRelease: isEnabled,
    isWorkflowEnabledForRelease: isEnabled,
  } satisfies ReleasePolicy);
}

/** What a skill answers that this build does not offer. */
export function releaseDisabledResult(action: unknown) {
  return {
    ok: false,
    action: textOf(action ?? 'unsupported'),
    reason: 'not_available_in_this_release',
    message: `This workflow is not available in this release. ${BRAND_NAME} kept the external service unchanged.`,
  } as const;
}

function setting(value: string | undefined, unset: string): string {
  // `||` makes a blank value count as unset: a channel of two spaces becomes `development`.
  return value?.trim().toLowerCase() || unset;
}
