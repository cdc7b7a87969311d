// The page controller: composes the page from its features, then shows it.
void window.OrvanShellPresentation.finish().then(() => window.OrvanStartup?.navigationReady?.());
