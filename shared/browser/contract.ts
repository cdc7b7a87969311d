import type { AreaContract } from '../contracts/area-contract.ts';

export interface BrowserContract extends AreaContract {}
