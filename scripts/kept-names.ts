// People's data lies on their disks under fixed names. One that is changed in the code is looked for in vain.

/**
 * The names under which people's data lies on their disks: files, folders, and what pages keep. A name may leave this
 * list only when whoever has something under it finds it again under another one.
 */
const KEPT_NAMES: ReadonlySet<string> = new Set(
  `account-lifecycle.json action-log.jsonl address-secrets.json agent-catalog-cache.json agent-installations.json
  ai-exchange-log.jsonl analytics.local.json app-folders.local.json billing bookmarks.local.json
  browser-connections.local.json browser-session.json browsing-activity.json
  calendar-invitations.local.json calendar-snapshots.local.json chat-attachments
  chrome-profile-summary.local.json codex-repository.json community-agent-catalog-cache.json
  community-workflows.json cookie-agent-records.json cookie-controls.json credentials.local.json
  credentials.secure.json disconnected-apps.local.json document.json documents
  domain-mcp-discovery.json download-history.json enrollment-debug-first.json evidence-cache
  evidence-cache.local.json execution-outcomes extraction-recipes.local.json form-url-history.json
  generated-assets generic-api-connections.local.json installation-onboarding.json
  installed-skill-packages job-search kept-cookies.json latest-profile.json latest.json left-pages.json
  local-installation.json local-profile-migration.json local-skills meeting-notes.local.json
  navigation-history.json onboarding-discovery-source.local.json onboarding-installation.json
  orvan.browserAssistantBindings.v1 orvan.browserAssistantPaneWidth orvan.browserSplitRatio
  orvan.browserSplitVersion orvan.contextualGuidance.session.v1 orvan.contextualGuidance.v1
  orvan.featureDiscoveryV1 orvan.homeTabEducation.v1 orvan.onboarding.v1 orvan.onboardingTour.v1
  orvan.pending-browser-setup.v1 orvan.pendingAgentLibraryFilter orvan.pendingConnection
  orvan.social-content.repurpose orvan.taskHistory.v1 orvan.taskSwitcherCollapsed
  orvan.voiceAssistantEducation.v1 orvanta.json outcome.json permissions.local.json
  personal-agent-drafts.json personal-agents.json personal-details.json preferences.json proposals
  provider-formats remote-desktop-config.local.json replay-validation resource-diagnostics.jsonl
  safari-folder-consent.json saved-apps.local.json schedule.json service-diagnostics.jsonl
  settlements.json site-insight-window.json site-mcp-connections.json skill.json spaces.local.json
  spelling-words.json tab-assistant-state.json task-history task-usage.local.json todos.local.json
  ui-preferences.json unsent-fields.json unsent-texts.json user-workflows.json wishes.json wordpress.local.json
  workflow-catalog-cache.json workflow-programs.local.json workflow-runs.local.json writing-agent.json`.split(
    /\s+/,
  ),
);

const CODE = /^apps\/desktop-agent\/(?:host|src|common|renderer)\/(?!.*(?:\.test\.tsx?$|testing\/))/;
const STORED = /(?<='data', )'([\w-]+)'|'((?!package\.|release-|fixtures\.)[\w.-]+\.jsonl?)'/g;
/** In the storage of our pages. */
const STORED_BY_PAGE = /'(orvan\.[\w.-]+)'/g;

/** One line for each name that is new, and for each that is gone. */
export function findRenamedStores(
  sources: ReadonlyMap<string, string>,
  kept: ReadonlySet<string> = KEPT_NAMES,
): string[] {
  const stored = [...sources]
    .filter(([file]) => CODE.test(file))
    .flatMap(([file, text]) => {
      const pattern = file.includes('/renderer/') ? STORED_BY_PAGE : STORED;
      return [...text.matchAll(pattern)].map(([, folder, name = folder ?? '']) => ({ file, name }));
    });
  const names = new Set(stored.map(({ name }) => name));
  return [
    ...stored
      .filter(({ name }) => !kept.has(name))
      .map(({ file, name }) => `${file} stores "${name}". If that is new: KEPT_NAMES.`),
    ...[...kept.difference(names)].map(
      (name) => `Nobody reads "${name}" any more: what people have there would be gone.`,
    ),
  ];
}
