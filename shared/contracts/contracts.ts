import type { AppContract } from '../app/contract.ts';
import type { AskContract } from '../ask/contract.ts';
import type { AutofillContract } from '../autofill/contract.ts';
import type { BrowserContract } from '../browser/contract.ts';
import type { BrowserImportContract } from '../browser-import/contract.ts';
import type { CastingContract } from '../casting/contract.ts';
import type { DocumentsContract } from '../documents/contract.ts';
import type { DownloadsContract } from '../downloads/contract.ts';
import type { HomeContract } from '../home/contract.ts';
import type { InstallationContract } from '../installation/contract.ts';
import type { IntegrationsContract } from '../integrations/contract.ts';
import type { JobsContract } from '../jobs/contract.ts';
import type { MeetingsContract } from '../meetings/contract.ts';
import type { OnboardingContract } from '../onboarding/contract.ts';
import type { PageToolsContract } from '../page-tools/contract.ts';
import type { PasswordsContract } from '../passwords/contract.ts';
import type { PermissionsContract } from '../permissions/contract.ts';
import type { PrivacyContract } from '../privacy/contract.ts';
import type { ProgramsContract } from '../programs/contract.ts';
import type { ProvidersContract } from '../providers/contract.ts';
import type { PublishingContract } from '../publishing/contract.ts';
import type { SettingsContract } from '../settings/contract.ts';
import type { SkillsContract } from '../skills/contract.ts';
import type { TabsContract } from '../tabs/contract.ts';
import type { TasksContract } from '../tasks/contract.ts';
import type { TurnsContract } from '../turns/contract.ts';
import type { UsageContract } from '../usage/contract.ts';
import type { VoiceContract } from '../voice/contract.ts';
import type { WindowsContract } from '../windows/contract.ts';
import type { WorkflowsContract } from '../workflows/contract.ts';
import type { WorkspaceContract } from '../workspace/contract.ts';
import type { WritingContract } from '../writing/contract.ts';
import type { AreaContract } from './area-contract.ts';

/** The contract of every area. `app` and `turns` are those of the ground. */
interface Contracts {
  app: AppContract;
  turns: TurnsContract;
  windows: WindowsContract;
  tabs: TabsContract;
  browser: BrowserContract;
  tasks: TasksContract;
  'page-tools': PageToolsContract;
  downloads: DownloadsContract;
  permissions: PermissionsContract;
  settings: SettingsContract;
  documents: DocumentsContract;
  home: HomeContract;
  providers: ProvidersContract;
  integrations: IntegrationsContract;
  skills: SkillsContract;
  programs: ProgramsContract;
  workspace: WorkspaceContract;
  workflows: WorkflowsContract;
  ask: AskContract;
  privacy: PrivacyContract;
  passwords: PasswordsContract;
  autofill: AutofillContract;
  writing: WritingContract;
  voice: VoiceContract;
  casting: CastingContract;
  meetings: MeetingsContract;
  usage: UsageContract;
  'browser-import': BrowserImportContract;
  onboarding: OnboardingContract;
  jobs: JobsContract;
  publishing: PublishingContract;
  installation: InstallationContract;
}

type Area = keyof Contracts;
type Section = keyof AreaContract;

type SectionOf<Of extends Area, Name extends Section> =
  Contracts[Of] extends Record<Name, infer Members> ? Members : unknown;

/** One section of all contracts together. */
export type Declared<Name extends Section> = {
  [Of in Area]: (members: SectionOf<Of, Name>) => void;
}[Area] extends (members: infer All) => void
  ? NonNullable<All>
  : never;

type NamesOf<Of extends Area, Name extends Section> = Of extends Area ? keyof SectionOf<Of, Name> : never;

type DeclaredTwice<Name extends Section> = {
  [Of in Area]: NamesOf<Of, Name> & NamesOf<Exclude<Area, Of>, Name>;
}[Area];

/** Compiles only while there are no such names; the compiler's message says which there are. */
export type None<Names extends never> = Names;

/** A name belongs to one area. */
export type OneOwnerEach = None<{ [Name in Section]: DeclaredTwice<Name> }[Section]>;
