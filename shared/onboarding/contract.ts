import type { AreaContract } from '../contracts/area-contract.ts';

export interface OnboardingContract extends AreaContract {}
