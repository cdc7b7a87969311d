import type { AreaContract } from '../contracts/area-contract.ts';

export interface BrowserImportContract extends AreaContract {}
