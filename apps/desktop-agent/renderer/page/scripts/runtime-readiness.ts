import { initializeRuntimeReadiness } from '../start/runtime-readiness.ts';

initializeRuntimeReadiness(window, {
  startup: window.OrvanStartup,
  presentation: window.OrvanShellPresentation,
});
