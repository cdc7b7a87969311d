import { expect, test } from 'vitest';

import type { AIOperation } from './operations.ts';
import { validateAIOperationFacts, validatePersonalAgentProfile } from './validate-operation.ts';

const page = { sourceUrl: 'HTTPS://example.com/a', title: 'A', content: 'x'.repeat(8192), metadata: {} };
const control = { id: 'c1', role: 'button', text: 'Reject all' };
const cookies = {
  enabled: true,
  answer: 'reject',
  blockCookies: false,
  policy: '',
  siteRules: { 'example.com': 'approve' },
  allowedSites: ['example.org'],
};
const trait = { name: '_ga', persistence: 'persistent', lifetimeDays: 400, httpOnly: false, bytes: 30 };
const day = { day: '2026-13-40', ms: 1 };
const browsingTime = {
  range: 'week',
  from: '2026-01-01',
  to: '2026-01-07',
  trackingEnabled: true,
  totalMs: 10,
  previousTotalMs: 0,
  siteCount: 1,
  sites: [{ site: 'example.com', ms: 10, previousMs: 0, spaces: [{ id: 's', ms: 10, previousMs: 0 }] }],
  spaces: [
    { space: 'Home', ms: 5 },
    { space: 'Work', ms: 5 },
  ],
  days: Array(62).fill(day),
};
const question = { message: 'How long?', goal: '', browsingTime };
const candidateProfile = {
  strengths: [{ name: 'TypeScript', context: 'Ten years' }],
  roles: ['Engineer'],
  locations: [],
  preferences: '',
};
const job = { title: 'Engineer', company: 'Acme' };
const listing = { url: 'https://example.com', title: '', visibleText: '' };
const field = { id: 'control-0', index: 0, kind: 'field', label: 'Name', required: true };
const draft = {
  kind: 'jira_issue_draft',
  project: 'A',
  summary: '',
  description: '',
  submit: true,
  projectOpen: true,
  projectNavigationRejected: false,
};
const invitation = { action: 'slack_user_invite', email: 'ada@example.com' };

const accepted: [AIOperation, unknown][] = [
  ['interpretDictationCommand', 'x'.repeat(50_000)],
  ['reviewComputerAction', { whatever: 1, message: null, tools: [] }],
  ['planConversationTurn', { activePageContext: true, activePageSource: page, currentPlayer: null }],
  ['planConversationTurn', { currentPlayer: { service: 'spotify', playback: 'paused' }, message: null }],
  [
    'chooseCookieConsentControl',
    { dialogText: '', controls: [control, { ...control, id: 'c2', state: 'on' }] },
  ],
  ['interpretCookieInstruction', { message: 'Allow all', current: cookies }],
  ['classifyCookieRoles', { site: 'example.com', names: ['_ga', 'sid'], traits: [trait] }],
  ['answerBrowsingTime', question],
  [
    'planSandboxedBrowserSteps',
    { planningContext: { kind: 'approved_continuation' }, allowStateChanges: true },
  ],
  ['planSandboxedBrowserSteps', { employeeWorkflow: null, planningContext: null }],
  ['planSandboxedBrowserSteps', { planningContext: draft, allowStateChanges: true }],
  ['planSandboxedBrowserSteps', { planningContext: { ...draft, submit: false } }],
  ['browserMCPDecision', { context: { taskContext: { employeeWorkflow: invitation } } }],
  ['browserMCPDecision', {}],
  ['researchJobListingsWithAI', { candidateProfile }],
  ['researchJobListingsWithAI', { subjects: [], criteria: 'remote' }],
  ['analyzeJobListingWithAI', { job, page: listing, observedAt: '2026-01-01T10:00:00.000Z' }],
  ['classifyFormWithAI', { title: '', headings: [], fields: [field] }],
  ['generateMarketIntelligenceReportWithAI', { companyWebsite: 'https://example.com', competitors: ['a'] }],
  ['prepareTodoGroundworkWithAI', { researchRequired: false, searchContext: {} }],
  ['prepareTodoGroundworkWithAI', { title: 'Call Ada' }],
  ['selectProviderToolStepWithAI', { context: { plannerFeedback: 'Try again', completionFeedback: null } }],
  ['generateImageWithAI', { document: { instruction: '', title: '', text: '' }, sourceMaterial: {} }],
  ['imageOptions', { prompt: 'A cat', size: '1024' }],
  ['rewriteWritingWithAI', { action: 'custom', text: 'Hello\n', instruction: 'Shorter', tone: 'neutral' }],
];

const refused: [string, unknown][] = [
  ['', {}],
  ['toString', {}],
  ['interpretDictationCommand', 'x'.repeat(50_001)],
  ['interpretDictationCommand', { text: 'stop' }],
  ['computerTurn', []],
  ['computerTurn', { mode: 'a', prompt: null }],
  ['reviewComputerAction', { message: 1 }],
  ['interpretJobSearchTurnWithAI', { tools: {} }],
  ['researchMeetingParticipantsWithAI', { subjects: null }],
  ['researchMeetingParticipantsWithAI', { subjects: Array(1001).fill('') }],
  ['planConversationTurn', { activePageSource: page }],
  [
    'planConversationTurn',
    { activePageContext: true, activePageSource: { ...page, sourceUrl: 'http://a.b' } },
  ],
  [
    'planConversationTurn',
    { activePageContext: true, activePageSource: { ...page, title: 'x'.repeat(9000) } },
  ],
  ['planConversationTurn', { currentPlayer: { playback: 'paused', service: 'spotify' } }],
  ['planConversationTurn', { availableAttachments: [{ filename: 'a.pdf' }] }],
  ['chooseCookieConsentControl', { dialogText: '', controls: [] }],
  ['chooseCookieConsentControl', { dialogText: '', controls: [control, control] }],
  ['interpretCookieInstruction', { message: ' ', current: cookies }],
  ['interpretCookieInstruction', { message: 'Hi', current: { ...cookies, siteRules: { 'a.b': 'ask' } } }],
  ['classifyCookieRoles', { site: 'example.com', names: ['sid'], traits: [trait] }],
  ['classifyCookieRoles', { site: 'example.com', names: ['sid', 'sid'] }],
  ['answerBrowsingTime', { ...question, browsingTime: { ...browsingTime, days: Array(63).fill(day) } }],
  [
    'answerBrowsingTime',
    { ...question, browsingTime: { ...browsingTime, sites: [...browsingTime.sites, ...browsingTime.sites] } },
  ],
  ['planSandboxedBrowserSteps', { planningContext: { kind: 'approved_continuation' } }],
  [
    'planSandboxedBrowserSteps',
    { planningContext: { kind: 'recorded_replay', failure: '' }, allowStateChanges: true },
  ],
  ['planSandboxedBrowserSteps', { planningContext: { kind: 'application_draft' } }],
  ['planSandboxedBrowserSteps', { planningContext: draft }],
  ['browserMCPDecision', { context: { taskContext: { employeeWorkflow: { ...invitation, extra: 1 } } } }],
  ['verifyTaskEvidenceWithAI', { verificationHistory: { resultReadCount: 1001 } }],
  ['researchJobListingsWithAI', { candidateProfile, subjects: [] }],
  ['analyzeJobListingWithAI', { job, page: listing, observedAt: 'yesterday' }],
  ['analyzeJobListingWithAI', { job, page: listing, observedAt: '2026-13-01T10:00:00Z' }],
  ['classifyFormWithAI', { title: '', headings: [], fields: [{ ...field, label: null }] }],
  ['prepareTodoGroundworkWithAI', { researchRequired: true, searchContext: {} }],
  ['selectProviderToolStepWithAI', { context: null }],
  ['generateImageWithAI', { document: { instruction: '', title: '', text: '' }, prompt: 'A cat' }],
  ['extractCalendarBrowserMeetings', { date: '2026-02-30', timeZone: 'UTC', events: [] }],
  ['classifyCookieSites', { policy: 'Reject all', sites: [] }],
  ['interpretVoiceApproval', { message: 'Yes', proposal: ' ' }],
  ['selectMediaResult', { query: 'Jazz', candidates: Array(51).fill('a') }],
  ['summarizeJiraSprint', { date: '2026-01-01', issues: [{ key: 'A-1' }, { key: 'A-1' }] }],
  ['extractCalendarInviteInputs', { conversationMessages: [{ role: 'user', text: 'Invite Ada' }] }],
  ['normalizeCalendarQuery', { scope: 'week' }],
  ['answerFromEvidenceCache', { completionContext: 'anything' }],
  ['answerWithOpenAI', { hasDependentSteps: null }],
  ['planDynamicApiCode', { generationFeedback: { kind: 'anything' } }],
  ['suggestResumeImprovementsWithAI', { resumeText: ' ' }],
  ['generateMarketIntelligenceReportWithAI', { competitors: [] }],
  ['rewriteWritingWithAI', { action: 'fix_grammar', text: 'Hello', tone: 'neutral' }],
  ['rewriteWritingWithAI', { action: 'translate', text: 'Hello', language: 'EN' }],
  ['rewriteWritingWithAI', { action: 'clarity', text: 'Hello\u202e' }],
];

test.each(accepted)('%s accepts facts %#', (operation, facts) => {
  expect(validateAIOperationFacts(operation, facts)).toBe(true);
});

test.each(refused)('%s refuses facts %#', (operation, facts) => {
  expect(validateAIOperationFacts(operation, facts)).toBe(false);
});

test('a personal agent goes along whole or not at all', () => {
  const profile = { name: 'Ada', description: '', instructions: '', boundaries: '' };
  const { boundaries, ...unbound } = profile;
  const profiles = [null, profile, unbound, { ...profile, extra: '' }, { ...profile, name: 'x'.repeat(161) }];
  expect(profiles.map(validatePersonalAgentProfile)).toEqual([true, true, false, false, false]);
});
