// Browser plans of the hosted planner are outside input. What is let through here may run on the user's pages.
import type { BrowserPlanRisk, BrowserPlanStep, SandboxBrowserPlan } from '#shared/browser/plan.ts';
import {
  isFilledText,
  isOneOf,
  type JsonRecord,
  listOf,
  membersOf,
  textOf,
  type Unread,
  type UnreadMembers,
} from '#shared/checks.ts';
import { isBrowserPlanRisk } from '#shared/risk-levels.ts';
import { normalizeDesktopCapabilities } from '#shared/tasks/desktop-capabilities.ts';
import {
  browserStepEffect,
  MAX_BROWSER_PLAN_STEPS,
  REMOTE_BROWSER_PLAN_ACTIONS,
} from '../../browser/contract.ts';

/**
 * FIELDS must have an entry for each of these, so an operation added to the list without a rule
 * here fails the type check.
 */
type Operation = (typeof REMOTE_BROWSER_PLAN_ACTIONS)[number];
type StepFields = Partial<BrowserPlanStep>;
type ReceivedStep = UnreadMembers<BrowserPlanStep>;

/** A step that says one of these is not for a plan from outside. */
const SENSITIVE_TERM = /password|passwd|secret|token|otp|credit|card|cvv|cvc|iban/i;

/**
 * Overlong text is shortened, not refused.
 */
const cut = (value: unknown, longest: number) => textOf(value).slice(0, longest);
const refusal = (what: string) => new Error(`Workflow API returned ${what}`);
const resume = ({ resumeId }: ReceivedStep) => ({ resumeId: cut(resumeId, 80) || 'latest' });
/**
 * Without a selector the member is left out altogether, so no step carries an empty one.
 */
const selected = ({ selector }: ReceivedStep) => (selector ? { selector: cut(selector, 500) } : {});
const target = (step: ReceivedStep) => ({
  ...selected(step),
  ...(Boolean(step.label) && { label: cut(step.label, 200) }),
  ...(Boolean(step.placeholder) && { placeholder: cut(step.placeholder, 200) }),
});

/** What is kept of each operation. Everything else that a step says is dropped. */
const FIELDS: Readonly<Record<Operation, (step: ReceivedStep, domain: string) => StepFields>> = {
  goto(step, domain) {
    // An address that cannot be parsed throws from URL itself, before the domain is compared.
    const url = new URL(textOf(step.url));
    if (!isInside(url, domain)) throw refusal('a step outside its domain');
    return { url: url.href };
  },
  click_text: ({ text }) => ({ text: cut(text, 300) }),
  fill_label: ({ label, value }) => ({ label: cut(label, 200), value: cut(value, 2000) }),
  fill_placeholder: ({ placeholder, value }) => ({
    placeholder: cut(placeholder, 200),
    value: cut(value, 2000),
  }),
  fill_candidate_field(step) {
    if (!step.field) throw refusal('a candidate field without a field name');
    return { field: cut(step.field, 80), ...resume(step), ...target(step) };
  },
  upload_saved_resume: (step) => ({ ...resume(step), ...selected(step) }),
  press: (step) => ({ key: cut(step.key, 40), ...target(step) }),
  // Held between 250 and 5000: 10 becomes 250 and 60000 becomes 5000. Zero, or what is no number,
  // becomes 1000.
  wait: ({ milliseconds }) => ({ milliseconds: Math.min(Math.max(Number(milliseconds) || 1000, 250), 5000) }),
  extract_text: ({ selector }) => ({ selector: cut(selector, 500) || 'body' }),
  bring_ui_to_front: () => ({}),
};

/** The plan as it may run. One fault refuses it whole: no step is dropped or repaired. */
export function validatePlan(value: unknown, expectedDomain: string, activeUrl = ''): SandboxBrowserPlan {
  const plan = membersOf(value as Unread<SandboxBrowserPlan>);
  if (!Array.isArray(plan.steps)) throw refusal('an invalid plan');
  const received = listOf(plan.steps).map(membersOf);
  // The count is tested before the steps are looked into, so an oversized plan is refused without
  // further work.
  if (received.length < 1 || received.length > MAX_BROWSER_PLAN_STEPS) throw refusal('an invalid step count');
  if (received.some(({ op }) => typeof op !== 'string')) throw refusal('an invalid plan');
  const { risk } = plan;
  if (!isBrowserPlanRisk(risk)) throw refusal('an unsupported risk');

  // Any truthy value sets a flag, even the text "false", which errs towards asking or blocking.
  const flags = {
    requires_confirmation: Boolean(plan.requires_confirmation),
    final_submit_blocked: Boolean(plan.final_submit_blocked),
  };
  // Blank queries vanish, since flatMap flattens the empty list that stands in for them.
  const queries = listOf(plan.research_queries)
    .flatMap((query) => textOf(query).trim().slice(0, 2000) || [])
    .slice(0, 10);
  // Research queries are accepted only with a state change that neither waits for confirmation nor
  // has its final submit blocked. A plan without queries passes whatever its risk.
  const mayResearch = risk === 'state_change' && !flags.requires_confirmation && !flags.final_submit_blocked;
  if (queries.length > 0 && !mayResearch) throw refusal('an unauthorized iterative research plan');

  const domain = normalizeDomain(expectedDomain);
  const steps = received.map((step) => keptStep(step, risk, domain));
  return {
    goal: cut(plan.goal, 1000),
    risk,
    ...flags,
    mode: modeOf(plan),
    requiredCapabilities: normalizeDesktopCapabilities(plan.requiredCapabilities),
    research_queries: queries,
    page_url: browserPlanDestination(steps, domain, activeUrl),
    steps,
  };
}

function keptStep(step: ReceivedStep, risk: BrowserPlanRisk, domain: string): BrowserPlanStep {
  const { op } = step;
  // Must come before FIELDS is indexed, because the operation is still unchecked text up to here.
  if (!isOneOf(op, REMOTE_BROWSER_PLAN_ACTIONS)) throw refusal('an unsupported operation');
  const effect = browserStepEffect({ op, effect: textOf(step.effect) }, risk);
  const kept = { op, effect, purpose: cut(step.purpose, 300), ...FIELDS[op](step, domain) };
  // Tests what is kept, so a term in a dropped member does no harm. The match also falls inside
  // words: "Discard" contains "card" and is refused. Addresses of goto are exempt; they are held
  // to the domain instead.
  if (op !== 'goto' && SENSITIVE_TERM.test(JSON.stringify(kept))) throw refusal('a sensitive operation');
  return kept;
}

/** The page on which a plan begins. */
function browserPlanDestination(
  steps: readonly BrowserPlanStep[],
  domain: string,
  activeUrl: string,
): string {
  const active = URL.parse(activeUrl);
  // URL.parse gives null for an unreadable address instead of throwing. The active page counts
  // only inside the domain; otherwise it is the domain's front page, or empty text if there is no
  // domain.
  const otherwise = active && isInside(active, domain) ? active.href : domain && `https://${domain}/`;
  // The first goto decides, and its address has already been checked against the domain.
  return steps.find(({ op }) => op === 'goto')?.url ?? otherwise;
}

/** A saved workflow that the planner proposes. Its steps pass the rules of a plan. */
export function validateCandidate(value: unknown) {
  const candidate = membersOf(value);
  const domain = isFilledText(candidate.domain) ? normalizeDomain(candidate.domain) : '';
  if (!domain || listOf(candidate.steps).length === 0) throw refusal('an invalid candidate');
  // Only steps and risk are passed on, so research queries in a candidate are neither read nor
  // returned.
  const { steps, risk } = validatePlan({ steps: candidate.steps, risk: candidate.risk }, domain);
  return {
    id: textOf(candidate.id),
    version: Number(candidate.version) || 1,
    intent: textOf(candidate.intent),
    domain,
    steps,
    requiredInputs: listOf(candidate.requiredInputs).map(textOf),
    risk,
    mode: modeOf(candidate),
    requiredCapabilities: normalizeDesktopCapabilities(candidate.requiredCapabilities),
    verification: membersOf(candidate.verification),
    confidence: Number(candidate.confidence) || 0,
  };
}

function modeOf({ mode }: JsonRecord) {
  // An unknown or missing mode becomes 'discover'.
  return isOneOf(mode, ['fill_draft', 'submit'] as const) ? mode : 'discover';
}

export function normalizeDomain(domain: unknown): string {
  return textOf(domain)
    .trim()
    .toLowerCase()
    .replace(/^www\./, '');
}

/**
 * The leading dots make the match fall on whole labels: ".eu.shop.example" ends with
 * ".shop.example", but ".evilshop.example" does not. With an empty domain nothing is inside.
 */
function isInside({ protocol, hostname }: URL, domain: string): boolean {
  return (
    domain !== '' && /^https?:$/.test(protocol) && `.${normalizeDomain(hostname)}`.endsWith(`.${domain}`)
  );
}
