import { isFilledText, isRecord } from '../checks.ts';

/** The texts that the job search can't do without. */
const REQUIRED_COPY = [
  'assistance',
  'welcome',
  'returning',
  'review',
  'savedBackground',
  'background',
  'missingPreferences',
  'missingBackground',
  'clarify',
  'editPreferences',
  'editBackground',
  'chooseBackground',
  'afterResults',
  'afterEmptyResults',
  'confirmOff',
  'confirmSchedule',
  'scheduleEnabled',
  'scheduleOff',
  'scheduleCancelled',
  'nextAction',
  'scheduleNote',
  'scheduledTitle',
  'scheduledCommand',
  'scheduledCreditsPaused',
  'scheduledFailure',
  'selectedResumeUnavailable',
  'experienceRequired',
  'experienceTooLong',
  'preferencesRequired',
  'runtimePolicyUnavailable',
  'creditAuthorizationFailed',
  'profileAnalysisUnavailable',
  'profileEvidenceUnverified',
  'creditsUnavailable',
  'researchUnavailable',
  'researchResponseInvalid',
  'resumeAdviceRequired',
  'resumeAdviceUnavailable',
  'resumeAdviceHeader',
  'resumeAdviceEmpty',
  'invalidLinkedInUrl',
  'backgroundTooLong',
  'interpretationUnavailable',
  'searchUnavailable',
  'searchFailed',
  'resultTableHeader',
  'notListed',
  'unavailable',
  'applyLabel',
  'matchingJobs',
  'potentialHeadline',
  'noMatchesHeadline',
  'openApplication',
  'unverifiedOnly',
  'noMatches',
  'verifiedSummary',
  'searchedSources',
  'scoreNote',
  'unverifiedHeading',
  'unverifiedTableHeader',
  'unverifiedDescription',
  'unverifiedEmpty',
] as const;

/** May hold texts beside the required ones, such as further headings. */
export type JobSearchCopy = Readonly<Record<(typeof REQUIRED_COPY)[number], string>> &
  Readonly<Record<string, string | undefined>>;

export function requireCopy(value: unknown): asserts value is Record<(typeof REQUIRED_COPY)[number], string> {
  if (!isRecord(value) || !REQUIRED_COPY.every((key) => isFilledText(value[key]))) {
    throw new Error('Incomplete agent presentation copy.');
  }
}
