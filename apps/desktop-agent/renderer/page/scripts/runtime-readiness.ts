import { initializeRuntimeReadiness } from '../runtime-readiness.ts';

initializeRuntimeReadiness(window, {
  startup: window.OrvanStartup,
  presentation: window.OrvanShellPresentation,
});
