import type { InstallationContract } from '../../contracts/installation/contract.ts';
import type { BundleArea } from '../core/bundle-area.tsx';

export const installationArea: BundleArea<InstallationContract> = {};
