// The names that servers give themselves or are listed under. Anybody may give any name, so none stands for itself.
import type { SiteMcpConnection } from '#shared/providers/connection.ts';
import { isConnectionOf } from '../../planner/connections/match-connection.ts';
import { providerDisplayLabel } from '../display-label.ts';

/** The name with its server's domain beside it, or the empty text for one that itself may hold an address. */
export function nameWithDomain(name: string, domain: string): string {
  return /^[\p{L}\p{N}][\p{L}\p{M}\p{N} &'+-]{0,39}$/u.test(name) ? `${name} (${domain})` : '';
}

/**
 * Whether it is another app's own. Two that were listed under the same one both answer to it, so that neither is meant
 * by it alone.
 */
export function isNameOfAnother(name: string, others: readonly SiteMcpConnection[]): boolean {
  return others.some(({ id, label, domain }) =>
    isConnectionOf({ id, label, domain, aliases: [providerDisplayLabel({ label: domain })] }, name),
  );
}
