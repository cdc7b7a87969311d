import type { AreaContract } from '../contracts/area-contract.ts';

export interface PrivacyContract extends AreaContract {}
