import { randomUUID } from 'node:crypto';

import type { Feedback } from '#shared/app/contract.ts';
import { isFilledText, membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { RequireAccess } from './accounts/require-access.ts';
import { accept, refuseRequest } from './http/replies.ts';
import type { Routes } from './http/route.ts';

export interface Report {
  readonly id: string;
  /** Named by the sender, who sends it again when no reply came. */
  readonly submissionId: string;
  readonly description: string;
}

/** Keeps what people report, without the files that came along. */
export function supportRoutes(reports: Report[], requireAccess: RequireAccess): Routes {
  return {
    'POST /support/v1/feedback': requireAccess(({ body }) => {
      const { submissionId, description } = membersOf(body as Unread<Feedback>);
      if (!isFilledText(submissionId)) return refuseRequest('A report must name itself.');
      const known = reports.find((report) => report.submissionId === submissionId);
      const report = known ?? { id: randomUUID(), submissionId, description: textOf(description) };
      if (!known) reports.push(report);
      // It stays on this machine, where nobody of support reads it.
      return accept({ id: report.id, submissionId, reachesSupport: false });
    }),
  };
}
