import { useObservableStore } from '../core/observable-store.ts';
import { BrowsingInsightsPage } from './insights-page.tsx';
import { createBrowsingInsightsController } from './insights-store.ts';

const controller = createBrowsingInsightsController();

export const browsingInsights = Object.freeze({
  activate(route: string): void {
    const isShown = route === 'insights';
    if (isShown || controller.snapshot().active) controller.setActive(isShown);
  },
});

export const useIsActive = () => useObservableStore(controller).active;

export const ShownInsights = () => <BrowsingInsightsPage controller={controller} />;
