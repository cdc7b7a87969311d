import { expect, test } from 'vitest';
import {
  ACTION_DEFINITIONS,
  type ActionSurface,
  PLANNABLE_ACTION_IDS,
} from '#shared/turns/action-definitions.ts';
import { openTestPolicy } from '../hosted/policy/open-test-policy.ts';
import {
  actionDefinition,
  canonicalActionId,
  controlsCurrentPlayer,
  shouldExecuteBackendPlan,
} from './action-catalog.ts';
import { createActionPrompts } from './action-prompts.ts';
import { connectedDomainRequirementSatisfied, connectionDomainsFromContexts } from './connection-domains.ts';
import { createPlannerCatalog, PLANNER_ACTION_CATALOG } from './planner-catalog.ts';
import { missingRequiredActionFields } from './required-fields.ts';

test('the planner is told the names of what it may choose, and nothing else', () => {
  expect(ACTION_DEFINITIONS.size).toBe(70);
  expect(PLANNABLE_ACTION_IDS).toHaveLength(54);
  expect(PLANNER_ACTION_CATALOG[0]).toEqual({ contractVersion: 1, action: 'direct_answer' });
  expect(PLANNER_ACTION_CATALOG.map(({ action }) => action)).toEqual(PLANNABLE_ACTION_IDS);
  expect(PLANNABLE_ACTION_IDS).not.toContain('connected_app_read');
});

const AUTO_BROWSE = [
  'navigate_home',
  'open_recent_tasks',
  'open_recent_task',
  'handoff_to_ask',
  'activate_open_tab',
  'open_internal_route',
  'switch_space',
];

test.each<[ActionSurface | undefined, string[]]>([
  [undefined, []],
  ['chat', AUTO_BROWSE],
  ['website_ask', ['get_browsing_time', ...AUTO_BROWSE]],
  ['auto_browse', ['get_browsing_time', 'publish_wordpress_document', 'generate_image']],
])('on the surface %s everything is offered but what belongs elsewhere', (surface, missing) => {
  const { plannerActionCatalog } = createPlannerCatalog({ isActionEnabledForRelease: () => true });
  const offered = plannerActionCatalog({ surface }).map(({ action }) => action);
  expect(PLANNABLE_ACTION_IDS.filter((action) => !offered.includes(action))).toEqual(missing);
});

test('what needs a connection is offered to those who have it', () => {
  const { plannerActionCatalog } = createPlannerCatalog({ isActionEnabledForRelease: () => true });
  expect(plannerActionCatalog({ availableDomains: [] })).toHaveLength(54 - 9);
  const offered = plannerActionCatalog({ availableDomains: ['acme.atlassian.net', 'notstripe.com'] });
  expect(offered).toHaveLength(54 - 7);
  expect(offered).toContainEqual({ contractVersion: 1, action: 'get_jira_sprint_progress' });
});

test('what this release does not offer, the planner does not learn of', () => {
  const { plannerActionCatalog } = createPlannerCatalog({
    isActionEnabledForRelease: (_, { effect } = {}) => effect !== 'state_change',
  });
  const offered = plannerActionCatalog().map(({ action }) => action);
  expect(offered).not.toContain('edit_google_doc');
  expect(offered).toContain('send_email');
});

test('actions are found by the names they have had', () => {
  expect(actionDefinition('extract_stripe_balance')).toBe(ACTION_DEFINITIONS.get('get_stripe_balance'));
  expect([actionDefinition('constructor'), actionDefinition(null)]).toEqual([null, null]);
  expect(canonicalActionId(undefined)).toBe('');
  expect([...ACTION_DEFINITIONS.keys()].filter(controlsCurrentPlayer)).toEqual([
    'pause_music',
    'resume_music',
    'next_music_track',
    'previous_music_track',
  ]);
  expect([...ACTION_DEFINITIONS.keys()].filter(shouldExecuteBackendPlan)).toEqual([
    'sandboxed_browser_steps',
  ]);
  expect(shouldExecuteBackendPlan('something_else')).toBe(true);
});

test('a connection counts for its site and whatever lies under it', () => {
  const required = ['https://www.Stripe.com/login'];
  expect(connectedDomainRequirementSatisfied(required, ['dashboard.stripe.com'])).toBe(true);
  expect(connectedDomainRequirementSatisfied(required, ['notstripe.com', 'http://['])).toBe(false);
  expect(connectedDomainRequirementSatisfied([''], undefined)).toBe(true);
  const domains = connectionDomainsFromContexts(
    [{ url: 'https://www.Example.com:8443/a' }, { title: 'nothing' }, 'news.example'],
    { domain: 'EXAMPLE.com', url: 'https://other.example' },
    null,
  );
  expect(domains).toEqual(['example.com', 'news.example']);
});

test.each([
  [undefined, []],
  [{ action: 'direct_answer' }, []],
  [{ action: 'play_music', query: 'jazz' }, []],
  [{ action: 'play_music' }, ['music_query']],
  [{ action: 'send_email', recipient: 'a@b.example', subject: '  ', body: 'Hi' }, ['subject']],
  [{ action: 'transfer_mercury_money', recipient: 'Ada', amount: 0 }, ['amount']],
  [{ action: 'send_calendar_invite', title: 'Lunch', attendees: [] }, ['attendees', 'startsAt']],
  [{ action: 'send_email_batch', messages: [] }, ['messages']],
  [{ action: 'send_email_batch', messages: [{}] }, []],
  [
    { action: 'send_email_batch', subject: 0, requiresEmailColumn: true },
    ['body', 'url_or_query', 'emailColumn'],
  ],
])('%j lacks %j', (task, missing) => {
  expect(missingRequiredActionFields(task)).toEqual(missing);
});

test('the user is asked for what is missing in the words of the policy', () => {
  const { getDesktopProductPolicy, clock } = openTestPolicy({
    actionClarifications: {
      schemaVersion: 1,
      actions: {
        get_stripe_balance: { account: 'Which account?' },
        send_calendar_invite: { title: 'What?' },
      },
      calendarInviteCombined: { fieldLabels: { title: 'its $& title' }, prompt: 'Tell me {{fields}}.' },
    },
  });
  const { promptForActionField, promptForActionFields } = createActionPrompts({ getDesktopProductPolicy });
  expect(promptForActionField('extract_stripe_balance', 'account')).toBe('Which account?');
  expect(promptForActionFields('send_calendar_invite', ['title'])).toBe('What?');
  expect(promptForActionFields('send_calendar_invite', ['title', 'startsAt'])).toBe(
    'Tell me its $& title and startsAt.',
  );
  expect(promptForActionFields('send_calendar_invite', ['title', 'attendees', 'startsAt'])).toBe(
    'Tell me its $& title, attendees, and startsAt.',
  );

  const unavailable = expect.objectContaining({
    code: 'PRODUCT_POLICY_UNAVAILABLE',
    message: 'Action guidance is unavailable. Refresh configuration and try again.',
  });
  expect(() => promptForActionField('send_email', 'subject')).toThrow(unavailable);
  clock.now += 8 * 86_400_000;
  expect(() => promptForActionFields('send_calendar_invite', ['title', 'startsAt'])).toThrow(unavailable);
});
