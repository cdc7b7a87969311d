import type { DocumentClickRoutingFeature } from '../../contracts/core/document-click-routing.ts';

export const documentClickRouting: DocumentClickRoutingFeature = {
  start({ document, launch, action }) {
    const routing = new AbortController();
    const { signal } = routing;
    // What launches a task is taken before any component's own handler sees the click.
    document.addEventListener(
      'click',
      (event) => {
        if (!launch.dispatch(event.target)) return;
        event.preventDefault();
        event.stopPropagation();
      },
      { capture: true, signal },
    );
    document.addEventListener('click', (event) => action.dispatch(event), { signal });
    return Object.freeze({ dispose: () => routing.abort() });
  },
};
