import type { JsonRecord } from '#shared/checks.ts';
import type { GooglePermission } from '#shared/integrations/google.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { Google } from '../../integrations/contract.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { ProviderAnswer } from '../requests/provider-request.ts';

export interface ProgramTools extends Pick<RuntimeServices, 'rootDir' | 'ai' | 'productPolicy'> {
  readonly credentials: Pick<RuntimeServices['credentials'], 'getCredential'>;
  readonly google: () => Pick<Google, 'account' | 'gmail'>;
}

/** A program with all that it is run with. It holds no secret. */
export type DynamicApiPlan = {
  readonly provider: string;
  readonly oauthPermission?: GooglePermission;
  readonly accountEmail?: string | null;
  readonly goal: string;
  readonly summary: string;
  readonly risk: string;
  readonly requiresNumericOutcome: boolean;
  readonly code: string;
  readonly input: JsonRecord;
  /** What the user is shown, in the program's order, and the host that it goes to. */
  readonly approvedWrites?: readonly WriteRecord[];
  readonly approvedDomain?: string;
};

/** An API that is not built in, or the credential for one that is. */
export interface Connection {
  readonly credential?: unknown;
  readonly providerDefinition?: unknown;
}

export interface WriteRecord {
  readonly method: string;
  readonly path: string;
  /** For an unsubscription: its sender, subject and destination. */
  readonly body: unknown;
  readonly fingerprint: string;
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
  /** What the program has noted. */
  readonly logs?: readonly (readonly unknown[])[];
}

export const PROGRAM_RESULT = { action: 'dynamic_api_code', source: 'openai_dynamic_api' } as const;
