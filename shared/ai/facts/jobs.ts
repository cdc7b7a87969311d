import { matches, membersOf } from '../../checks.ts';
import { both, having, jsonWithin, list, optional, record, type Shape, text } from '../../shapes.ts';
import type { AnyFacts } from '../operations.ts';

const isTimestamp: Shape = (value) =>
  matches(value, /^\d{4}-\d{2}-\d{2}T.{0,29}$/) && !Number.isNaN(Date.parse(value));

export const isJobListingAnalysis = having({
  job: record({ title: text(500), company: text(500) }),
  page: record({ url: text(2000), title: text(500), visibleText: text(30_000) }),
  observedAt: isTimestamp,
});

const isCandidateProfile = both(
  record({
    strengths: list(record({ name: text(30_000), context: text(30_000) }), 50),
    roles: list(text(500), 100),
    locations: list(text(500), 100),
    preferences: text(1800),
  }),
  jsonWithin(100_000),
);

/** A search starts either from the candidate or from subjects and criteria. */
export const isJobListingSearch = both(
  having({ candidateProfile: optional(isCandidateProfile) }),
  (facts) => {
    const { candidateProfile, subjects, maxResults, criteria }: AnyFacts = membersOf(facts);
    return (
      candidateProfile === undefined || [subjects, maxResults, criteria].every((other) => other === undefined)
    );
  },
);
