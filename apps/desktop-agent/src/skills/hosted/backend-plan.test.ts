/*
 * Checks what is let through from the hosted planner, first on the validators directly and then
 * through a client joined to a test service. The table pairs faulty plans with the wording of
 * their refusal. The later tests cover the schema version, the route and the trimming of accepted
 * steps.
 */
import { expect, test } from 'vitest';

import { openTestClient } from '../../hosted/open-test-client.ts';
import { backendTaskPlan, createAutomationClient } from './automation-client.ts';
import { validatePlan } from './backend-plan.ts';

/**
 * A step that passes, so that a row built on it can fail only for what the row adds.
 */
const click = { op: 'click_text', text: 'Pin orders' };
const planOf = (...steps: object[]) => ({ risk: 'navigation', steps });

test.each([
  [planOf(), 'an invalid step count'],
  [planOf(...Array(9).fill({})), 'an invalid step count'],
  [planOf({}), 'an invalid plan'],
  [{ ...planOf(click), risk: 'financial' }, 'an unsupported risk'],
  [{ ...planOf(click), research_queries: ['Why?'] }, 'an unauthorized iterative research plan'],
  [planOf({ op: 'google_doc_edit' }), 'an unsupported operation'],
  [planOf({ op: 'goto', url: 'https://evilshop.example/' }), 'a step outside its domain'],
  [planOf({ op: 'goto', url: 'ftp://shop.example/' }), 'a step outside its domain'],
  [planOf({ op: 'fill_candidate_field' }), 'a candidate field without a field name'],
  [planOf({ op: 'fill_label', label: 'PassWord', value: 'x' }), 'a sensitive operation'],
])('the plan %j is refused as %s', (plan, refusal) => {
  // Nine empty steps fail on their count before their missing operations matter, while a single
  // one gets past the count and fails as a plan. The ftp row has the right host and fails on its
  // protocol alone.
  expect(() => validatePlan(plan, 'shop.example')).toThrow(`Workflow API returned ${refusal}`);
});

test('a reply counts only in its version, and its plan only on the route through the browser', () => {
  // The plan would be refused if it were read, so a null plan shows that the route kept it from
  // being read.
  const reply = { schemaVersion: 1, route: 'other', plan: 'nonsense', startDecision: 'go' };
  expect(backendTaskPlan(reply, '')).toMatchObject({ route: 'fallback', plan: null, startDecision: null });
  expect(() => backendTaskPlan({ ...reply, schemaVersion: 2 }, '')).toThrow('requires schemaVersion 1');
  expect(() => backendTaskPlan({ ...reply, workflow: planOf(click) }, '')).toThrow('an invalid candidate');
});

test('a verified plan of the service arrives with only what its operations need', async () => {
  const { env, hostedSession, service } = await openTestClient();
  const client = createAutomationClient({ env, hostedSession, runtimeVersion: 'desktop-1.0.0' });
  const task = {
    query: 'Orders',
    domain: 'WWW.Shop.example',
    activeUrl: 'https://eu.shop.example/a',
    context: {},
  };
  // The same client is used before and after access is restored, which shows that access is not
  // fixed at creation.
  expect(await client.planTaskWithBackend(task)).toBeNull();

  await hostedSession.restoreBrokerAccess();
  expect(await client.planTaskWithBackend(task)).toMatchObject({ route: 'fallback', plan: null });
  // Each step tries one reduction: an extra member is dropped, a wait of 60000 is held to 5000,
  // and a missing selector becomes 'body'.
  const plan = planOf(
    { ...click, script: 'steal()' },
    { op: 'wait', milliseconds: 60_000 },
    { op: 'extract_text' },
  );
  service.areas.skills.publishPlan({ query: 'Orders', domain: 'shop.example', plan });
  const planned = await client.planTaskWithBackend(task);
  // No step opens a page, so the plan begins on the active one, whose host lies under
  // shop.example.
  expect(planned?.plan?.page_url).toBe('https://eu.shop.example/a');
  expect(planned?.plan?.steps).toEqual([
    { ...click, effect: 'navigate', purpose: '' },
    { op: 'wait', effect: 'wait', purpose: '', milliseconds: 5000 },
    { op: 'extract_text', effect: 'read', purpose: '', selector: 'body' },
  ]);
});
