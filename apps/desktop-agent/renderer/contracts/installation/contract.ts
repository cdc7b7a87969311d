import type { DefaultBrowserRewardsSnapshot } from '#shared/installation/contract.ts';
import type { Observable } from '../observable.ts';

/** Updates and the default browser. */
export interface InstallationContract {
  features: {
    defaultBrowserRewards: DefaultBrowserRewardsFeature;
  };
}

/** The host's view of the default browser and of the credits it earns. Nothing here fails: the snapshot says why not. */
export interface DefaultBrowserRewardsFeature extends Observable<DefaultBrowserRewardsSnapshot> {
  refresh(force?: boolean): Promise<void>;
  makeDefault(): Promise<void>;
  /** False when the host refused: another page may show the notice already. */
  consumeNotice(id: string, action: 'show' | 'dismiss', ownerId: string): Promise<boolean>;
}
