import type { AreaContract } from '../contracts/area-contract.ts';

export interface PermissionsContract extends AreaContract {}
