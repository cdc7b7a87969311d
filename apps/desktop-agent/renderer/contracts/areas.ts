import type { AskContract } from './ask/contract.ts';
import type { AutofillContract } from './autofill/contract.ts';
import type { BrowserImportContract } from './browser-import/contract.ts';
import type { CastingContract } from './casting/contract.ts';
import type { CoreContract } from './core/contract.ts';
import type { DownloadsContract } from './downloads/contract.ts';
import type { HomeContract } from './home/contract.ts';
import type { InstallationContract } from './installation/contract.ts';
import type { IntegrationsContract } from './integrations/contract.ts';
import type { JobsContract } from './jobs/contract.ts';
import type { MeetingsContract } from './meetings/contract.ts';
import type { OnboardingContract } from './onboarding/contract.ts';
import type { PageToolsContract } from './page-tools/contract.ts';
import type { PasswordsContract } from './passwords/contract.ts';
import type { PermissionsContract } from './permissions/contract.ts';
import type { PrivacyContract } from './privacy/contract.ts';
import type { ProvidersContract } from './providers/contract.ts';
import type { SettingsContract } from './settings/contract.ts';
import type { SkillsContract } from './skills/contract.ts';
import type { TabsContracts } from './tabs/contract.ts';
import type { TasksContracts } from './tasks/contract.ts';
import type { UsageContract } from './usage/contract.ts';
import type { VoiceContract } from './voice/contract.ts';
import type { WindowsContract } from './windows/contract.ts';
import type { WorkflowsContract } from './workflows/contract.ts';
import type { WritingContract } from './writing/contract.ts';

type AreaContract =
  | CoreContract
  | WindowsContract
  | HomeContract
  | TabsContracts
  | TasksContracts
  | PageToolsContract
  | DownloadsContract
  | PermissionsContract
  | SettingsContract
  | ProvidersContract
  | IntegrationsContract
  | SkillsContract
  | WorkflowsContract
  | AskContract
  | PrivacyContract
  | PasswordsContract
  | AutofillContract
  | WritingContract
  | VoiceContract
  | CastingContract
  | MeetingsContract
  | UsageContract
  | BrowserImportContract
  | OnboardingContract
  | JobsContract
  | InstallationContract;

/** One member of every area's contract, as one record. */
export type OfAllAreas<Member extends 'features' | 'surfaces' | 'globals'> = Intersection<
  Extract<AreaContract, Record<Member, unknown>>[Member]
>;

type Intersection<Union> = (Union extends unknown ? (each: Union) => void : never) extends (
  all: infer All,
) => void
  ? All
  : never;
