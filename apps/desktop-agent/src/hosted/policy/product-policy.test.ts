/*
 * Exercises the holder of the signed policy: what it accepts, how long it serves it, and what
 * stays in place after a refusal. Each case opens a holder with its own key and clock, so nothing
 * carries over between cases, and an envelope sealed by one holder fails in another.
 */
import { expect, test } from 'vitest';

import { openTestPolicy } from './open-test-policy.ts';

const DAY_MS = 86_400_000;

test('a signed policy serves until it runs out', () => {
  const policy = openTestPolicy();
  // The example policy is expected to run for one day from the clock it was built with; the checks
  // at the boundary below rest on that.
  const expiresAt = policy.clock.now + DAY_MS;
  expect(policy.getDesktopProductPolicy()?.routing?.preferAuthorizedApiReads).toBe(true);
  expect(policy.requireFeatureProductPolicy('todoGroundwork')).toHaveProperty('researchRequired');
  expect(policy.featureProductPolicySnapshot('todoGroundwork')).toMatchObject({ policy: {}, expiresAt });

  // A policy is served only while the clock is before `expiresAt`, so it is already gone at that
  // exact millisecond.
  policy.clock.now = expiresAt;
  expect(policy.getDesktopProductPolicy()).toBeNull();
  expect(policy.getDesktopProductPolicySnapshot()).toEqual({ policy: null, expiresAt: 0 });
  expect(policy.featureProductPolicySnapshot('todoGroundwork')).toEqual({ policy: null, expiresAt: 0 });
  expect(() => policy.requireFeatureProductPolicy('todoGroundwork')).toThrow(
    expect.objectContaining({
      code: 'PRODUCT_POLICY_UNAVAILABLE',
      message: 'Refresh product settings and try again.',
    }),
  );
});

test('a section that the policy leaves out is unavailable, and so is everything without a policy', () => {
  const policy = openTestPolicy({ extraction: null });
  const { expiresAt } = policy.getDesktopProductPolicySnapshot();
  // A missing section still reports the expiry of the policy that lacks it. An `expiresAt` of 0
  // means that there is no valid policy at all.
  expect(policy.featureProductPolicySnapshot('extraction')).toEqual({ policy: null, expiresAt });
  expect(() => policy.requireFeatureProductPolicy('extraction')).toThrow('Refresh product settings');
  // A null envelope skips verification and clears the holder, so this does not throw.
  policy.applyDesktopProductPolicy(null);
  expect(policy.getDesktopProductPolicy()).toBeNull();
});

test('nobody can change the policy for the others', () => {
  const policy = openTestPolicy();
  const envelope = policy.seal({ siteUrls: { stripeHome: 'https://dashboard.stripe.com/' } });
  policy.applyDesktopProductPolicy(envelope);
  // The holder keeps a clone of the document, so changing the envelope after it was applied does
  // not reach the held policy.
  envelope.policy.siteUrls = null;
  const { siteUrls } = policy.getDesktopProductPolicy()!;
  // The held policy is deeply frozen, and `Object.assign` throws a TypeError when it writes to a
  // frozen object.
  expect(() => Object.assign(siteUrls!, { stripeHome: 'https://evil.example/' })).toThrow(TypeError);
  expect(siteUrls).toEqual({ stripeHome: 'https://dashboard.stripe.com/' });
});

const INVALID_DATES = 'Desktop product policy has expired or has invalid dates.';
const at = (ms: number) => new Date(ms).toISOString();

// Offsets are milliseconds from the holder's clock. The 60,000 ms of tolerance and the seven days
// of lifetime are both inclusive, while the expiry must be strictly later than now. In the last
// row both dates pass the checks against the clock, and only the lifetime of 20,000 - 30,000 =
// -10,000 ms causes the refusal.
test.each([
  ['issued a minute ahead of this clock', { issued: 60_000, expires: DAY_MS }, null],
  ['issued later than that', { issued: 60_001, expires: DAY_MS }, INVALID_DATES],
  ['for a week', { issued: 0, expires: 7 * DAY_MS }, null],
  ['for longer', { issued: 0, expires: 7 * DAY_MS + 1 }, INVALID_DATES],
  ['that runs out now', { issued: -DAY_MS, expires: 0 }, INVALID_DATES],
  ['that ran out before it was issued', { issued: 30_000, expires: 20_000 }, INVALID_DATES],
])('dates: a policy %s', (_, { issued, expires }, refusal) => {
  const policy = openTestPolicy();
  const { now } = policy.clock;
  const envelope = policy.seal({ issuedAt: at(now + issued), expiresAt: at(now + expires) });
  if (refusal) expect(() => policy.applyDesktopProductPolicy(envelope)).toThrow(refusal);
  else expect(policy.applyDesktopProductPolicy(envelope)).toHaveProperty('routing');
});

type Opened = ReturnType<typeof openTestPolicy>;
const MISSING = 'Desktop product policy signature is missing.';
const INVALID = 'Invalid desktop product policy signature.';

// The rows follow the order of the checks: form of the signature, signature, dates, bounds. `seal`
// signs the changed document, so the last two rows get past the signature and fail at the check
// they are meant for.
test.each<[string, (policy: Opened) => unknown, string]>([
  ['without a signature', ({ seal }) => ({ policy: seal().policy }), MISSING],
  ['with a shorter one', ({ seal }) => ({ ...seal(), signature: `${'a'.repeat(87)}=` }), MISSING],
  ['signed for another', ({ seal }) => ({ ...seal(), policy: seal({ homeCards: [] }).policy }), INVALID],
  ['signed by another', () => openTestPolicy().seal(), INVALID],
  ['without a policy', ({ seal }) => ({ signature: seal().signature }), INVALID],
  ['without readable dates', ({ seal }) => seal({ expiresAt: 'soon' }), INVALID_DATES],
  ['out of bounds', ({ seal }) => seal({ schemaVersion: 2 }), 'Invalid desktop product policy.'],
])('an envelope %s is refused and the earlier policy stays', (_, envelopeOf, refusal) => {
  const policy = openTestPolicy();
  const before = policy.getDesktopProductPolicy();
  expect(() => policy.applyDesktopProductPolicy(envelopeOf(policy))).toThrow(refusal);
  // `toBe` compares identity: verification throws before the holder assigns anything, so the very
  // same object is still held.
  expect(policy.getDesktopProductPolicy()).toBe(before);
});

test('without the key of the service no policy is accepted', () => {
  const { env, seal, verifyDesktopProductPolicy } = openTestPolicy();
  const envelope = seal();
  expect(verifyDesktopProductPolicy(envelope)).toHaveProperty('routing');
  // The key is read from `env` at each verification. Without it the envelope is refused with the
  // message for a missing signature, although this envelope has one.
  delete env.ORVAN_CONFIG_SIGNING_PUBLIC_KEY;
  expect(() => verifyDesktopProductPolicy(envelope)).toThrow(MISSING);
});
