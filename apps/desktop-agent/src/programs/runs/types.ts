import type { JsonRecord } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { Google } from '../../integrations/contract.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { ProviderAnswer } from '../requests/provider-request.ts';

export interface ProgramTools extends Pick<RuntimeServices, 'rootDir' | 'ai' | 'productPolicy'> {
  readonly credentials: Pick<RuntimeServices['credentials'], 'getCredential'>;
  readonly google: () => Pick<Google, 'account' | 'calendar' | 'gmail'>;
}

/** A read before the first write. Once approved, the program is told the same again, and so decides the same. */
export interface ReadRecord {
  readonly fingerprint: string;
  readonly answer: Promise<ProviderAnswer>;
}

export interface ProgramResult extends TaskExecution {
  readonly retryAfterSeconds?: number | null;
  /** Of the writes that were approved, when not all of them are known to have worked. */
  readonly completedCount?: number;
  readonly attemptedCount?: number;
  readonly partial?: boolean;
  /** Of a failure: how far it had come, and what is known of it. */
  readonly details?: JsonRecord & { readonly stage: string };
  /** What the program has noted. */
  readonly logs?: readonly (readonly unknown[])[];
}

export const PROGRAM_RESULT = { action: 'dynamic_api_code', source: 'openai_dynamic_api' } as const;
