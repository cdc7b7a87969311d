import type { AreaContract } from '../contracts/area-contract.ts';

export interface TabsContract extends AreaContract {}
