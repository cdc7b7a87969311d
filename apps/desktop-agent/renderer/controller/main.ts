// The page controller: composes the page from its features, then shows it.
const isInternalDocument = Boolean(document.documentElement.dataset.orvantaDocument);

if (!isInternalDocument) {
  void window.OrvanShellPresentation.finish().then(() => window.OrvanStartup?.navigationReady?.());
}
