import { listOf, membersOf } from '#shared/checks.ts';
import type { RequireAccess } from '../accounts/require-access.ts';
import { accept } from '../http/replies.ts';
import type { Routes } from '../http/route.ts';

/**
 * The routes by which devices tell their totals and what they owe. Nobody asks for either here, so the
 * service only confirms them.
 */
export function taskUsageRoutes(requireAccess: RequireAccess): Routes {
  return {
    'POST /usage/v1/tasks/authorize-batch': confirm('authorizations'),
    'POST /usage/v1/tasks/monthly': confirm('months'),
  };

  function confirm(field: string) {
    return requireAccess(({ body }) => accept({ accepted: listOf(membersOf(body)[field]).length }));
  }
}
