// Builds the UI pages; everything else runs from its sources.
await import('../apps/desktop-agent/renderer/scripts/build.ts');
