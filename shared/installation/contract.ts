import type { AreaContract } from '../contracts/area-contract.ts';

export interface InstallationContract extends AreaContract {}
